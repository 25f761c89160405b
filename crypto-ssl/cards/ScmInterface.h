#pragma once

#include <functional>
#include <memory>
#include <string>

#include "crypto-ssl/cards/CardPin.h"
#include "crypto-ssl/cards/CardSigning.h"
#include "crypto-ssl/cards/Profile.h"

namespace CordelCryptoSSL {

// A card with one of its keys. Knows whether the card still has the key's PIN.
class CSCM_Interface {
public:
    using ReadCard = std::function<std::shared_ptr<CSC_Profile>()>;

    // `readAgain`: while somebody types a PIN, another program may end the connection by resetting the card.
    CSCM_Interface(std::shared_ptr<CSC_Profile>, int slot, ReadCard readAgain = {});

    const CSC_Profile& GetProfile() const { return *m_pProfile; }
    bool IsPACECard() const { return m_pProfile->paceType != CSC_Profile::noPace; }
    bool IsReaderPACECapable() const;
    // False: there is no such key, or only a certificate.
    bool HasKey() const { return m_pin; }
    Bytes GetCertificate() const;  // DER; empty when it can't be read

    // PINs that are not given are asked for, while others may use the card. A given one is tried once: few
    // wrong ones block a card. `prepare` comes before each attempt, in the same turn; without its consent
    // there is none.
    bool VerifyPIN(std::string_view pin, const std::function<bool()>& prepare = {});
    bool ChangePIN(std::string_view oldPin, std::string_view newPin);
    // Whether the card was gone when it should have judged the PIN.
    bool wasGone() const { return m_wasGone; }
    // Whether it got the PIN and didn't say what it thinks of it: it may have counted a wrong one.
    bool isPinInDoubt() const { return m_isPinInDoubt; }

    // Who calls the others has the card for himself (CardUse).
    // Before anything else. True for cards that don't need it.
    bool InitPACE(const std::string& accessNumber);
    // Whether a signature or decryption would fail for want of the PIN.
    bool NeedsPIN() const;
    // Whether the card may forget the PIN when another folder is selected.
    bool IsPINLocal() const { return m_pin && m_pin->isLocal; }
    // As in CardSigning.
    CardResult SignData(platform::HashAlg, ByteView digest, bool asPkcs1, Bytes& signature);
    CardResult RSADecrypt(ByteView cryptogram, Bytes& plain);

private:
    void take(std::shared_ptr<CSC_Profile>);
    void connectAgain(const Bytes& certificate);
    bool hasPinPad() const;
    CardPin cardPin(const std::string& name) const;
    template <class Work>
    CardResult use(Work);

    const int m_slot;
    const ReadCard m_readAgain;
    std::shared_ptr<CSC_Profile> m_pProfile;
    const FCardKeyEntry* m_key = nullptr;  // null: there is no such one
    CPinObj* m_pin = nullptr;              // null: the key has none
    std::optional<CardSigning> m_signing;
    bool m_wasGone = false, m_isPinInDoubt = false;
};

}
