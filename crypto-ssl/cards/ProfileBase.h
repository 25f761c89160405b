#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "crypto-ssl/cards/Apdu.h"
#include "crypto-ssl/cards/CardResult.h"
#include "crypto-ssl/cards/CardService.h"
#include "crypto-ssl/cards/CardTypes.h"
#include "crypto-ssl/cards/ReaderFeatures.h"

namespace CordelCryptoSSL {

// Protects commands once card and terminal have agreed on keys.
class SecureChannel {
public:
    virtual ~SecureChannel() = default;
    virtual bool protects(const Apdu&) const = 0;  // others go as they are
    virtual Apdu protect(const Apdu&) = 0;
    // Nothing when the answer is damaged or not from this card.
    virtual std::optional<Answer> open(const Answer&) = 0;
};

// A card as its operating system wants to be spoken to: commands, and its files by their paths. A path is
// written as hex identifiers from the master file on, "3F00/DF01/C000", with or without separators.
class CSC_Profile_Base {
public:
    // Without a link every command fails.
    CSC_Profile_Base(CardType, std::unique_ptr<CardLink>);

    CardType GetCardType() const { return m_cardType; }
    const char* GetCardTypeName() const { return cardTypeName(m_cardType); }
    int cardSubType = 0;  // the kind of card, as the probe numbers them

    // Transport. Nothing when no answer comes.
    std::optional<Answer> SendToCard(const Apdu&);
    // Through the channel if there is one; for the commands that a card wants protected.
    std::optional<Answer> SendProtected(const Apdu&);
    // A request to the reader that ends in an answer of the card. `isSecret`: not for the log.
    std::optional<Answer> TransmitControl(uint32_t code, ByteView input, bool isSecret = false);
    CardLink* link() const { return m_link.get(); }
    CSC_Pcsc readerFeatures() const;
    std::string GetReaderSystemName() const;
    // Whether the last command got no answer: the card, its reader or the service is gone.
    bool isSilent() const { return !m_status; }
    uint16_t lastStatus() const { return m_status; }  // 0: no answer
    bool wasEverSilent() const { return m_wasEverSilent; }

    std::unique_ptr<SecureChannel> channel;  // null: commands go as they are
    bool isProtectedByReader = false;        // which has a channel of its own
    // Cards that can be listened to get no PIN in the clear.
    bool takesPins() const { return m_cardType != CardType::CardOS60 || channel || isProtectedByReader; }
    struct {
        Bytes modulus, exponent;
    } authenticationKey;  // of the card, if it wants to know who speaks to it

    // The command that told the card how to sign, as long as it keeps to it: until another one, or until
    // another folder is selected. For all keys of the card.
    Bytes environment;

    // Selection. What is selected already is not selected again, unless told so.
    enum Select : unsigned {
        force = 1,     // from the master file on
        reselect = 2,  // at least the last step
        lastIsDF = 4,  // the path ends in a folder
        byAID = 8      // the path is the name of an application
    };
    bool SelectPath(std::string_view path, unsigned how = 0);
    unsigned pathEnd() const;  // how to select where the path to a key or a PIN leads
    bool SCSelectMF();
    // Back to the root: others may have selected something since the last turn.
    void startAnew();
    std::string GetCurrFilePath() const;

    // The selected file. Nothing when it can't be read.
    int GetFileLen() const;
    std::optional<Bytes> ReadFile() { return ReadFileOffset(0, SIZE_MAX); }
    // Of a file with records all of them, without their headers.
    std::optional<Bytes> ReadFileOffset(size_t offset, size_t length);
    std::optional<Bytes> ReadRecord(int number);
    // From its beginning. False also when the file is too small, and has only the first part then.
    bool UpdateFile(ByteView content);

    std::optional<Bytes> GetData(uint8_t p1, uint8_t p2);
    std::optional<Bytes> GetChallange(size_t length);

    // Of the card, in hex; empty if it tells none.
    std::string GetCardNum();
    const Bytes& cardNumBytes() const { return m_cardNum; }

    struct PinLength {
        uint8_t min, max;
    };
    PinLength GetPinLength() const;

private:
    std::optional<Answer> answerOf(std::optional<Bytes> received, bool isSecret);
    std::optional<Bytes> readCardNum();

    bool select(const Apdu&, int tries);
    bool selectFolder(ByteView identifier);
    bool selectFile(ByteView identifier);
    bool selectApplication(const Bytes& name);
    ByteView toSelect(ByteView target, unsigned how);
    Answer readBinary(size_t offset, size_t length);
    std::optional<Bytes> readRecords();

    const CardType m_cardType;
    const std::unique_ptr<CardLink> m_link;
    Bytes m_path{0x3F, 0x00}, m_file;  // selected now
    Bytes m_selected;                  // what the card told of it
    Bytes m_cardNum;
    uint16_t m_status = 0x9000;
    bool m_wasEverSilent = false;
};

}
