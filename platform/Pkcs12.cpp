/*
 * Opens a password-protected PKCS#12 file and turns it into a signer whose certificate, key and
 * padding fit together. A missing or undecodable file ends early with the default result, before
 * the password is tried.
 */
#include "platform/Pkcs12.h"

#include <openssl/pkcs12.h>

#include "platform/PrivateKey.h"

namespace platform {

namespace {

using File = ssl::Owned<PKCS12, PKCS12_free>;

}

Pkcs12 openPkcs12(const Path& path, const std::string& password) {
    std::optional<Bytes> data = readFile(path);
    File file = data ? ssl::decode<PKCS12, PKCS12_free, d2i_PKCS12>(*data) : nullptr;
    if (!file) return {};
    allowOldCiphers();
    EVP_PKEY* key = nullptr;
    X509* certificate = nullptr;
    const int parsed = PKCS12_parse(file.get(), password.c_str(), &key, &certificate, nullptr);
    // Owned before the result is looked at, so an early return frees whatever was handed out.
    ssl::Key ownedKey(key);
    ssl::Cert ownedCertificate(certificate);
    if (!parsed || !key) return {Pkcs12::locked};
    Signer signer;
    if (certificate) signer.certificate = ssl::encode<i2d_X509>(certificate);
    signer.key = softwareKey(std::move(ownedKey));
    signer.padding = signer.key->padding();
    return {Pkcs12::opened, std::move(signer)};
}

}
