// Certificates with a key that this library can sign with.

#include "api-ssl/CertificateHandle.h"
#include "crypto-ssl/CertHandlerSSL.h"
#include "crypto-ssl/cards/SCUtils.h"
#include "flat/Border.h"
#include "platform/Pkcs12.h"

#include <algorithm>
#include <new>

using CordelCryptoSSL::CSCUtils;
using platform::Bytes;

int GetNumCertSSL(int reader) {
    return api::guarded("GetNumCertSSL", 0, [&] { return CSCUtils(reader).GetNumCerts(); });
}

// The handle is made last, so a missing certificate gives null and leaves certId as it was. For
// index 2 certId holds the text "2".
X509Handle GetCertX509(int reader, int index, char* certId) {
    X509Handle handle = nullptr;
    api::guarded("GetCertX509", -1, [&] {
        Bytes certificate = CSCUtils(reader).GetX509(index);
        if (certificate.empty()) return -1;
        if (certId) api::copyText(std::to_string(index), certId, cordelapissl_room::certificateField);
        handle = new Bytes(std::move(certificate));
        return 0;
    });
    return handle;
}

// Keeps only the certificate; the rest of the opened file goes when the lambda ends.
X509Handle GetCertX509_P12(const char* path, const char* password) {
    X509Handle handle = nullptr;
    api::guarded("GetCertX509_P12", -1, [&] {
        auto file = platform::openPkcs12(api::textOf(path), api::textOf(password));
        if (file.signer.certificate.empty()) return -1;
        handle = new Bytes(std::move(file.signer.certificate));
        return 0;
    });
    return handle;
}

// Copies the bytes, so the two handles can be released in either order. Null gives null.
X509Handle GetCertX509Dup(X509Handle certificate) {
    return api::guarded(__func__, nullptr, [&]() -> X509Handle {
        return certificate ? new Bytes(*static_cast<const Bytes*>(certificate)) : nullptr;
    });
}

int GetCertFieldX509(X509Handle certificate, const char* field, char* text, int* length) {
    return api::guarded("GetCertFieldX509", -1, [&] {
        const auto value =
            CordelCryptoSSL::CCertHandler::GetCertFieldX509(api::der(certificate), api::textOf(field));
        // Without a value or a text buffer both outputs stay untouched. A null handle has reached
        // the lookup as an empty view.
        if (!value || !text) return -1;
        const int copied = api::copyText(*value, text, cordelapissl_room::certificateField);
        if (length) *length = copied;
        return 0;
    });
}

unsigned char* GetCertX509Raw(X509Handle certificate) {
    const auto der = api::der(certificate);
    if (der.empty()) return nullptr;
    // This runs outside guarded, hence the new that returns null instead of throwing through the C
    // interface. The array form has to match the delete[] in FreeOpenSSL.
    auto* copy = new (std::nothrow) unsigned char[der.size()];
    if (copy) std::ranges::copy(der, copy);
    return copy;
}

int GetCertX509RawLength(X509Handle certificate) {
    return static_cast<int>(api::der(certificate).size());
}

void FreeCertX509(X509Handle certificate) {
    // The cast restores the type the handle was created with, which delete needs to run the
    // destructor. Null does nothing.
    delete static_cast<Bytes*>(certificate);
}

void FreeOpenSSL(void* block) {
    // Fits the arrays of GetCertX509Raw, not certificate handles, which are single objects.
    delete[] static_cast<unsigned char*>(block);
}
