#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "crypto-ssl/cards/Pkcs15.h"
#include "crypto-ssl/cards/ProfileBase.h"

namespace CordelCryptoSSL {

// A certificate on a card, and how to reach its key.
struct FCardKeyEntry {
    static constexpr uint8_t noKey = 0xFF;  // as pinRef and keyRef: the card has only the certificate

    std::string label;
    int profileNumber = 0;  // by which signing knows the kind of key
    std::string certPath;
    int certOffset = 0, certLength = 0;  // both 0: a whole DER element
    std::string keyPath, pinPath;        // a path, or the name of an application
    uint8_t pinRef = noKey, keyRef = noKey;
    int keyBits = 0;
    std::string pinName;
    bool singleSign = false;  // the PIN is good for one signature
    uint8_t decipherOption = 0;
    std::string appAid = {};  // to select before the certificate is read
};

struct CPinObj {
    enum Role { other = 0, signature = 1, iCode = 2 };

    std::string pinLabel;
    Role role = other;
    std::string pathText;  // as normalisePath has it
    uint8_t pinReference = 0;
    bool isLocal = false;  // belongs to its folder, else to the whole card
    bool verified = false;
};

// Upper case, without separators.
std::string normalisePath(std::string_view path);

// The certificate that a card's file holds, alone or wrapped; empty if there is none.
Bytes certificateIn(ByteView file);
// By the first ten octets.
bool startsCertificate(ByteView file);

struct CCertInfoSC {
    std::string label;
    Bytes data;  // DER
};

// What lies on a card: its kind, certificates, keys and PINs. Read once, when it is made.
class CSC_Profile {
public:
    enum SignAlgo { RSA = 0, RSASSA_PSS = 1, ECDSA = 2 };
    enum PaceType { noPace = 0, CAN = 2 };

    explicit CSC_Profile(std::unique_ptr<CSC_Profile_Base>);
    ~CSC_Profile();

    CSC_Profile_Base& card() const { return *m_card; }
    mutable std::mutex mutex;  // for those that use a key or PIN: a card does one thing after the other
    int cardSubType = 0;       // 0: a card of this kind is not known
    SignAlgo signAlgo = RSA;
    PaceType paceType = noPace;
    std::string cardNum;
    std::vector<FCardKeyEntry> entries;  // the first with the number 0
    std::vector<CPinObj> pins;

    const FCardKeyEntry* FindKeyEntry(int index) const;
    int FindSignatureKey();  // the first whose PIN is for signatures; on cards without such a PIN the first
    CPinObj* FindPinObject(std::string_view pinPath, uint8_t pinReference);
    std::optional<CCertInfoSC> readCert(int index);
    void readCerts();  // all, so that the card isn't asked for one again
    std::string GetCardLabel() const;
    bool IsHashAlgoSupported(int digest) const;  // 0 SHA-1, 1 to 3 SHA-256 to SHA-512, 4 RIPEMD-160, 5 MD5

private:
    friend class CardProbe;

    const std::unique_ptr<CSC_Profile_Base> m_card;
    std::vector<std::optional<CCertInfoSC>> m_certificates;  // none: not read yet
    std::unique_ptr<CPkcs15> m_pkcs15;                       // null: not asked
};

// While it lives, no other thread or program gets at the card. Nobody is asked for a PIN meanwhile: people
// take their time, and the window that asks them may need a thread that waits here.
class CardUse {
public:
    explicit CardUse(const CSC_Profile& profile) : m_lock(profile.mutex), m_turn(profile.card().link()) {}

private:
    const std::lock_guard<std::mutex> m_lock;
    const CardTurn m_turn;
};

}
