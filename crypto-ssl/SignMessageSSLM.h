#pragma once

#include "crypto/SignMessage.h"

namespace CordelCryptoSSL {

// Opens keys on smart cards and in PKCS#12 files for signing. What is signed with them, and the settings of
// the process, are as for the keys of the certificate store.
class CSignMessage : public CordelCrypto::CSignMessage {
public:
    static constexpr int noKey = -37;
    static constexpr int noReader = -1415;
    static constexpr int noPACE = -1416;  // the card didn't accept its access number
    static constexpr int noPIN = -1417;   // or a wrong one
    static constexpr int noCard = -1418;  // or none that is known
    static constexpr int noFileName = -1419;
    static constexpr int notPkcs12 = -1420;  // or the file can't be read
    static constexpr int wrongPassword = -1421;
    static constexpr int notByCard = 255;

    // An opened key, until it is closed. Null, and why, if it can't be opened. A PIN that is not given is
    // asked for, if somebody is there.
    static unsigned long* OpenSSLKey(int reader, int slot, const std::string& pin,
                                     const std::string& accessNumber, int& error);
    static unsigned long* OpenSSLKey_P12(const char* file, const char* password, int& error);
    static bool CloseSSLKey(unsigned long* key);  // false for anything but an open key

    // To sign with an open key for this certificate. Any other handle makes a signer without a key.
    static platform::Signer GetSigner(platform::ByteView certificate, unsigned long* key);

    // The bare signature value, as the key has it: PKCS#1, PSS or ECDSA, which is a sequence from files and r
    // and s side by side from cards. 0, noKey, notSigned or notByCard
    static int SignBlobSSLRaw(platform::ByteView data, bool isDigest, int hashAlgorithm, unsigned long* key,
                              platform::Bytes& signature);
    // Only cards decrypt; a key from a file gives notSigned.
    static int RSADecryptBlobSSL(platform::ByteView data, unsigned long* key, platform::Bytes& plain);
};

}
