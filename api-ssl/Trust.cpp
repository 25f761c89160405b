// Certificates and their authorities in a folder.

#include "api-ssl/cordelapissl.h"
#include "crypto-ssl/CertInfoSSL.h"
#include "flat/Border.h"

using api::view;
using CordelCryptoSSL::CCertInfo;

// AddCertToSSLStore and sslCleanUpCAStore name no folder, since they work on the one store of
// CCertInfo.
int sslInitCAStore(const char* folder) {
    return api::guarded("sslInitCAStore", 0, [&] { return CCertInfo::InitSSL_CAStore(api::textOf(folder)); });
}

int sslCountCAStoreCerts(const char* folder) {
    return api::guarded("sslCountCAStoreCerts", 0,
                        [&] { return CCertInfo::CountSSL_CAStore(api::textOf(folder)); });
}

void sslCleanUpCAStore() {
    // The function returns nothing; the lambda gives 0 only because guarded deals in results.
    api::guarded(__func__, 0, [] {
        CCertInfo::CleanUpSSL_CAStore();
        return 0;
    });
}

bool AddCertToSSLStore(const unsigned char* der, uint32_t length) {
    return api::guarded(__func__, false, [&] { return CCertInfo::AddCertToSSL_CAStore(view(der, length)); });
}

int sslCERT_getChainSize(const unsigned char* der, uint32_t length, const char* caFolder) {
    return api::guarded("sslCERT_getChainSize", 0,
                        [&] { return CCertInfo::sslGetChainSize(view(der, length), api::textOf(caFolder)); });
}

int sslCERT_getNextChainCert(const unsigned char* der, uint32_t length, unsigned char** issuer,
                             uint32_t* issuerLength, const char* caFolder) {
    // The clock is read here, so the answer for the same certificate can change with the day of
    // the call.
    return sslCERT_getNextChainCertAt(der, length, time(nullptr), issuer, issuerLength, caFolder);
}

// Goes up one step. To walk a chain, the issuer found is passed in as der of the next call.
int sslCERT_getNextChainCertAt(const unsigned char* der, uint32_t length, int64_t time,
                               unsigned char** issuer, uint32_t* issuerLength, const char* caFolder) {
    // As an int this is -2147418112, so a test for 0 is enough to recognise success.
    constexpr auto notFound = static_cast<int>(0x80010000);
    return api::guarded("sslCERT_getNextChainCertAt", notFound, [&] {
        const auto found = CCertInfo::sslGetNextChainCert(view(der, length), api::textOf(caFolder),
                                                          platform::toFileTime(time));
        // A null issuer gives the same code as an authority that wasn't found.
        return found && issuer && api::copyBytes(*found, *issuer, issuerLength, cordelapi_room::certificate)
                   ? 0
                   : notFound;
    });
}

int sslCERT_checkCertSignature(const unsigned char* der, uint32_t length, const unsigned char* issuer,
                               uint32_t issuerLength, const char*) {
    return api::guarded(__func__, 1, [&] {
        // Turns the bool round, so 0 is the good answer. The folder is ignored: this compares two
        // certificates and says nothing about whether the issuer is trusted.
        return CCertInfo::CheckCertSignature(view(der, length), view(issuer, issuerLength)) ? 0 : 1;
    });
}
