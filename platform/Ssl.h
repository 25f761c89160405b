#pragma once
// Owners for OpenSSL's objects, and its view of a certificate. For this folder, and for the two libraries
// above that speak OCSP and judge by folders of authorities.

#include <openssl/evp.h>
#include <openssl/x509.h>
#include <openssl/x509v3.h>

#include <memory>

#include "platform/Certificates.h"

namespace platform::ssl {

template <auto Free>
struct Deleter {
    template <class T>
    void operator()(T* object) const {
        Free(object);
    }
};
template <class T, auto Free>
using Owned = std::unique_ptr<T, Deleter<Free>>;

using Cert = Owned<X509, X509_free>;
using Name = Owned<X509_NAME, X509_NAME_free>;
using Key = Owned<EVP_PKEY, EVP_PKEY_free>;
using KeyContext = Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;
using Io = Owned<BIO, BIO_free_all>;

// Decodes all of the data or nothing.
template <class T, auto Free, auto Decode>
Owned<T, Free> decode(ByteView der) {
    const unsigned char* at = der.data();
    Owned<T, Free> object(Decode(nullptr, &at, static_cast<long>(der.size())));
    if (object && at != der.data() + der.size()) object.reset();
    return object;
}
template <auto Encode, class T>
Bytes encode(const T* object) {
    int size = Encode(object, nullptr);
    Bytes der(size > 0 ? static_cast<size_t>(size) : 0);
    unsigned char* at = der.data();
    if (size > 0) Encode(object, &at);
    return der;
}

inline Name name(ByteView der) {
    return decode<X509_NAME, X509_NAME_free, d2i_X509_NAME>(der);
}

// Whether it may sign documents, as far as it says anything about its use.
inline bool isForSignatures(X509* cert) {
    return X509_get_key_usage(cert) & (KU_DIGITAL_SIGNATURE | KU_NON_REPUDIATION);
}

// Whether it is for time stamps and for nothing else. Not all authorities mark that as critical, as OpenSSL
// wants it, or keep their keys from enciphering.
inline bool isForTimeStamps(X509* cert) {
    return isForSignatures(cert) && X509_get_extended_key_usage(cert) == XKU_TIMESTAMP;
}

// The certificates of a running server are few and come again with every document, so the decoded ones are
// kept. Null if it cannot be decoded.
std::shared_ptr<X509> cert(ByteView der);

// Whether the issuer's key verifies the certificate's signature. The same few are asked about with every
// document, so those that passed are remembered.
bool hasSigned(X509* issuer, X509* cert);

FileTime fileTime(const ASN1_TIME*);
std::string oidText(const ASN1_OBJECT*);  // dotted

const EVP_MD* method(HashAlg);

// Numbers of a DER ECDSA value as two halves of a plain one, and back. `half`: octets of the curve's order.
std::optional<Bytes> plainEcdsa(ByteView der, size_t half);
std::optional<Bytes> derEcdsa(ByteView plain);

KeyType keyType(const EVP_PKEY*);
size_t signatureSize(const EVP_PKEY*);

}
