#pragma once

#include <memory>
#include <string>

#include "crypto-ssl/cards/CardSigning.h"
#include "crypto-ssl/cards/Profile.h"

namespace CordelCryptoSSL {

// A card in use, with one of its keys. Knows whether the card still has the key's PIN. Who uses it holds the
// profile's mutex.
class CSCM_Interface {
public:
    CSCM_Interface(std::shared_ptr<CSC_Profile>, int slot);

    const CSC_Profile& GetProfile() const { return *m_pProfile; }
    bool IsPACECard() const { return m_pProfile->paceType != CSC_Profile::noPace; }
    bool IsReaderPACECapable() const;

    // Before anything else. True for cards that don't need it.
    bool InitPACE(const std::string& accessNumber);
    // PINs that are not given are asked for. A given one is tried once: few wrong ones block a card.
    bool VerifyPIN(std::string_view pin);
    bool ChangePIN(std::string_view oldPin, std::string_view newPin);

    // Whether a signature or decryption would fail for want of the PIN.
    bool NeedsPIN() const;
    // As in CardSigning.
    CardResult SignData(platform::HashAlg, ByteView digest, bool asPkcs1, Bytes& signature);
    CardResult RSADecrypt(ByteView cryptogram, Bytes& plain);

private:
    bool hasPinPad() const;
    template <class Work>
    CardResult use(Work);

    const std::shared_ptr<CSC_Profile> m_pProfile;
    const FCardKeyEntry* const m_key;  // null: there is no such one
    CPinObj* const m_pin;              // null: the key has none
    std::optional<CardSigning> m_signing;
};

}
