#pragma once

#include <memory>

#include "platform/Bytes.h"

struct evp_pkey_st;

namespace CordelCryptoSSL {

// Bare RSA with keys of 1024 bits: a block of 128 octets becomes another one, without any padding. Copies
// share the keys. Results are 0 or -1; an output is touched on success only.
class CRsa {
public:
    // The blob holds the modulus from octet 7 on and the exponent, four octets, from octet 137 on.
    int SetPublicKey(platform::ByteView blob);
    // From the PEM file that the settings name, [rsa] privatekey.
    int SetPrivateKey();

    int PublicKeyEncrypt(platform::ByteView input, platform::Bytes& output) const;
    int PublicKeyDecrypt(platform::ByteView input, platform::Bytes& output) const;
    int PrivateKeyEncrypt(platform::ByteView input, platform::Bytes& output) const;
    int PrivateKeyDecrypt(platform::ByteView input, platform::Bytes& output) const;
    int RsaDP(platform::ByteView input, platform::Bytes& output) const;

private:
    std::shared_ptr<evp_pkey_st> m_public, m_private;
};

}
