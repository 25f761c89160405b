#pragma once

#include "crypto-ssl/cards/Profile.h"
#include "platform/Certificates.h"

namespace CordelCryptoSSL {

// Has a card use one of its keys. The card must know the PIN already.
class CardSigning {
public:
    CardSigning(CSC_Profile_Base&, const FCardKeyEntry&);

    // Signs a digest. Cards that know both kinds of RSA padding take the one asked for, others their own. An
    // ECDSA value is r and s side by side.
    CardResult SCSignData(platform::HashAlg, ByteView digest, bool asPkcs1, Bytes& signature);
    CardResult SCDecipher(ByteView cryptogram, Bytes& plain);

private:
    struct Step {
        Apdu apdu;
        enum Rule {
            required,
            tried,        // whatever the card says to it
            protectedOne  // required, and through the channel if there is one
        } rule = required;
    };
    using Steps = std::vector<Step>;

    // None: the card can't, with this key or digest.
    Steps signingSteps(platform::HashAlg, ByteView digest, bool asPkcs1) const;
    Steps decipheringSteps(ByteView cryptogram) const;
    Step fileOfKey(uint8_t purpose) const;  // names the key by its file
    CardResult run(Steps, Bytes& result);

    bool prepare();
    bool PreSigning();
    void PostSigning();

    CSC_Profile_Base& m_card;
    const FCardKeyEntry m_key;
    const std::string m_keyPath;  // as normalisePath has it
};

}
