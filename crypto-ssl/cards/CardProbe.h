#pragma once
// Finds out what lies on a card: which kind it is, and which of the files are there that its kind may have.

#include <span>

#include "crypto-ssl/cards/Profile.h"

namespace CordelCryptoSSL {

// Where a card may have a certificate, and how its key is used.
struct CertRow {
    enum Single { no, yes, asCard };  // whether a PIN is good for one signature only

    const char *certPath, *label, *keyPath, *pinPath;
    uint8_t pinRef, keyRef;
    int keyBits;  // 0: as the card
    int pinName;  // a module text
    Single single;
    uint8_t decipherOption = 0;
    const char* appAid = "";
};

struct PinRow {
    int name;  // a module text
    CPinObj::Role role;
    const char* path;
    uint8_t reference;
    bool isLocal;
};

struct LabelRow {
    std::string_view label;  // begins with this
    int cardSubType;
    bool singleSign;
    CSC_Profile::SignAlgo signAlgo;
};

// Which the tables are written with.
namespace words {
using enum CertRow::Single;
inline constexpr uint8_t noKey = FCardKeyEntry::noKey;
inline constexpr auto other = CPinObj::other, sign = CPinObj::signature, iCode = CPinObj::iCode;
inline constexpr bool local = true, global = false;
// Names of applications
inline constexpr const char *qualified = "D27600006601", *eSign = "A000000167455349474E";
}

class CardProbe {
public:
    explicit CardProbe(CSC_Profile& found) : m_found(found), m_card(found.card()) {}
    void run();

private:
    using Card = CSC_Profile_Base;

    void findFiles();
    // One for each operating system, in the files Probe*.cpp.
    void tcos2();
    void tcos3();
    void tcos3v2();
    void tcos3v3();
    void starCos30();
    void starCos32();
    void starCos34();
    void starCos35();
    void starCos37();
    void starCos37DTrust();
    void cardOS43();
    void cardOS44();
    void cardOS50();
    void cardOS54();
    void cardOS60();
    void micardo21();
    void setCos();
    void secCos5();

    // The kinds of TCOS 2.0 cards. False: it isn't one.
    bool signTrust();
    bool datev();
    bool medisign();
    bool quoVadis();
    bool telesec();

    bool exists(const char* path) { return m_card.SelectPath(path, Card::force | Card::reselect); }
    bool hasCert(std::string_view path, bool inApplication = false);
    // Whether a card says of its signature key that its PIN is good for one signature.
    bool isSingleInRecord(const char* path, int record);

    // What the card's directory says of it, read anew. Null: it has none.
    const CPkcs15DfTi* readToken();
    // The kind of card by its label, and what else that tells.
    void recogniseLabel(std::span<const LabelRow>);

    void add(const CertRow&, int profileNumber);
    // Those whose certificate is there, each with its PIN if such are given.
    void addFound(std::span<const CertRow>, int profileNumber, std::span<const PinRow> = {});
    void add(std::span<const PinRow>);
    void addListed();       // from the card's directories
    void addMissingPins();  // of keys for which no table has one

    CSC_Profile& m_found;
    CSC_Profile_Base& m_card;
    bool m_singleSign = true;
    int m_keySize = 2048;
};

}
