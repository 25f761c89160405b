// Certificates of the user's stores, and messages encrypted with them.

#include "platform/Certificates.h"
#include "crypto/CertHandler.h"
#include "crypto/CertInfo.h"
#include "crypto/CertStore.h"
#include "flat/Border.h"

#include <span>

using api::view;
using CordelCrypto::CCertHandler;
using CordelCrypto::CCertInfo;
using CordelCrypto::CCertStore;

int GetNumCert() {
    return api::guarded(__func__, 0, [] { return CCertInfo::GetNumCerts(); });
}
API_ALIAS(GetNumCert);

int GetCertField(int certIndex, const char* field, char* text, int* length) {
    return api::guarded("GetCertField", -1, [&]() -> int {
        auto certificate = CCertHandler::GetEntry("MY", certIndex);
        if (!certificate) return -1;
        api::copyField(certificate->GetCertField(api::textOf(field)), text, length);
        return 0;  // an unknown field is no error
    });
}
API_ALIAS(GetCertField);

int GetCertKeyUsage(int certIndex) {
    return api::guarded(__func__, 0, [&] {
        auto certificate = CCertHandler::GetEntry("MY", certIndex);
        return certificate ? static_cast<int>(certificate->GetKeyUsage()) : 0;
    });
}
API_ALIAS(GetCertKeyUsage);

const unsigned char* GetCertRaw(int certIndex) {
    thread_local platform::Bytes der;
    return api::guarded(__func__, nullptr, [&]() -> const unsigned char* {
        auto certificate = CCertInfo::GetCertRaw(certIndex);
        if (!certificate) return nullptr;
        der = std::move(*certificate);
        return der.data();
    });
}

int GetCertRawLength(int certIndex) {
    return api::guarded(__func__, 0, [&] {
        auto certificate = CCertInfo::GetCertRaw(certIndex);
        return certificate ? static_cast<int>(certificate->size()) : 0;
    });
}

// Keys lie in files here; there are no providers to name.
const char* GetCspName(int) {
    return "";
}

void* GetCertByIndex(void* pointer) {
    return pointer;
}
API_ALIAS(GetCertByIndex);

int CertStore_GetCertNum(const char* store) {
    return api::guarded(__func__, 0, [&] { return CCertStore::GetCertNum(api::textOf(store)); });
}

int CertStore_GetCert(const char* store, int index, unsigned char** buffer, uint32_t* length) {
    return api::guarded("CertStore_GetCert", CCertStore::noCertificate, [&]() -> int {
        if (!store || !buffer || !*buffer || !length) return CCertStore::noCertificate;
        platform::Bytes certificate;
        if (int result = CCertStore::GetCert(store, index, certificate)) return result;
        return api::copyBytes(certificate, *buffer, length, cordelapi_room::certificate)
                   ? 0
                   : CCertStore::noCertificate;
    });
}

namespace {

platform::CertStore::Place place(bool systemStore, bool localMachine) {
    return !systemStore && localMachine ? platform::CertStore::Place::machine
                                        : platform::CertStore::Place::user;
}

int encrypt(std::span<const platform::ByteView> certificates, platform::ByteView data, unsigned char* message,
            uint32_t* messageLength, size_t room) {
    return api::guarded("encrypt", CCertStore::notDone, [&]() -> int {
        std::vector<platform::Bytes> recipients;
        for (auto certificate : certificates) recipients.emplace_back(certificate.begin(), certificate.end());
        platform::Bytes sealed;
        int result = CCertStore::EncryptMsgMulti(recipients, data, sealed);
        if (result == CCertStore::noRecipient || result == CCertStore::noData) return result;
        if (!message || !messageLength) return CCertStore::noBuffer;
        if (result) return result;
        return api::copyBytes(sealed, message, messageLength, room) ? 0 : CCertStore::notDone;
    });
}

}

int AddCertStoreCertsToSSLStore(bool systemStore, bool localMachine, CertificateReceiver receiver) {
    if (!receiver) return 0;
    return api::guarded(__func__, 0, [&] {
        return CCertInfo::AddCertStoreCertsToSSLStore(
            place(systemStore, localMachine), [&](auto certificate) {
                return receiver(certificate.data(), static_cast<uint32_t>(certificate.size()));
            });
    });
}

int CountCertStoreCertsToSSLStore(bool systemStore, bool localMachine) {
    return AddCertStoreCertsToSSLStore(systemStore, localMachine,
                                       [](const unsigned char*, uint32_t) { return true; });
}

int CertStore_EncryptMsg(const unsigned char* certificate, uint32_t certificateLength,
                         const unsigned char* data, uint32_t dataLength, unsigned char* message,
                         uint32_t* messageLength) {
    const auto recipient = view(certificate, certificateLength);
    return encrypt({&recipient, 1}, view(data, dataLength), message, messageLength,
                   size_t(certificateLength) + dataLength + cordelapi_room::encryptionOverhead);
}

int CertStore_EncryptMsgMulti(unsigned char** certificates, uint32_t* certificateLengths, int count,
                              const unsigned char* data, uint32_t dataLength, unsigned char* message,
                              uint32_t* messageLength) {
    return api::guarded(__func__, CCertStore::notDone, [&] {
        std::vector<platform::ByteView> recipients;
        for (int i = 0; certificates && certificateLengths && i < count; ++i)
            recipients.push_back(view(certificates[i], certificateLengths[i]));
        // Callers allow for as many certificates of the last one's length.
        const size_t each =
            (recipients.empty() ? 0 : recipients.back().size()) + cordelapi_room::encryptionOverheadMulti;
        return encrypt(recipients, view(data, dataLength), message, messageLength,
                       recipients.size() * each + dataLength);
    });
}

int CertStore_DecryptMsg(const unsigned char* message, uint32_t messageLength, unsigned char* data,
                         uint32_t* dataLength) {
    return api::guarded("CertStore_DecryptMsg", CCertStore::notDone, [&]() -> int {
        if (!message || !data || !dataLength) return CCertStore::noMessage;
        platform::Bytes content;
        if (int result = CCertStore::DecryptMsg({message, messageLength}, content)) return result;
        return api::copyBytes(content, data, dataLength, messageLength) ? 0 : CCertStore::notDone;
    });
}

int CERT_getChainSize(const unsigned char* der, uint32_t length) {
    return api::guarded(__func__, 0, [&] { return CCertInfo::GetChainSize(view(der, length)); });
}

int CERT_getNextChainCert(const unsigned char* der, uint32_t length, unsigned char** issuer,
                          uint32_t* issuerLength) {
    return CERT_getNextChainCertAt(der, length, time(nullptr), issuer, issuerLength);
}

int CERT_getNextChainCertAt(const unsigned char* der, uint32_t length, int64_t time, unsigned char** issuer,
                            uint32_t* issuerLength) {
    constexpr auto notFound = static_cast<int>(0x80092004);
    return api::guarded(__func__, notFound, [&] {
        auto next = CCertInfo::GetNextChainCert(view(der, length), platform::toFileTime(time));
        bool delivered =
            next && issuer && api::copyBytes(*next, *issuer, issuerLength, cordelapi_room::certificate);
        return delivered ? 0 : notFound;
    });
}

int CERT_checkCertSignature(const unsigned char* der, uint32_t length, const unsigned char* issuer,
                            uint32_t issuerLength) {
    return api::guarded(__func__, -1, [&] {
        return CCertInfo::CheckCertSignature(view(der, length), view(issuer, issuerLength)) ? 0 : -1;
    });
}
