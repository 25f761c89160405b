#pragma once

#include "crypto/SignMessage.h"

namespace CordelCryptoSSL {

// Opens keys in PKCS#12 files for signing. What is signed with them, and the settings of the process, are as
// for the keys of the certificate store.
class CSignMessage : public CordelCrypto::CSignMessage {
public:
    static constexpr int noKey = -37;
    static constexpr int noReader = -1415;
    static constexpr int noCard = -1418;  // or none that is known
    static constexpr int noFileName = -1419;
    static constexpr int notPkcs12 = -1420;  // or the file can't be read
    static constexpr int wrongPassword = -1421;

    // An opened key, until it is closed. Null, and why, if it can't be opened. With a file the reader doesn't
    // matter.
    static unsigned long* OpenSSLKey(const char* p12File, const char* p12Password, int reader, int& error);
    static unsigned long* OpenSSLKey_P12(const char* file, const char* password, int& error);
    static bool CloseSSLKey(unsigned long* key);  // false for anything but an open key

    // To sign with an open key for this certificate. Any other handle makes a signer without a key.
    static platform::Signer GetSigner(platform::ByteView certificate, unsigned long* key);

    // The bare signature value: PKCS#1, PSS or an ECDSA sequence, as the key has it. 0, noKey or notSigned
    static int SignBlobSSLRaw(platform::ByteView data, bool isDigest, int hashAlgorithm, unsigned long* key,
                              platform::Bytes& signature);
    // Only cards decrypt; a key from a file gives notSigned.
    static int RSADecryptBlobSSL(platform::ByteView data, unsigned long* key, platform::Bytes& plain);
};

}
