#include "api/Settings.h"
#include "crypto/Crl.h"
#include "flat/Border.h"
#include "flat/OcspCheck.h"

using api::textOf;
using api::view;
using CordelCrypto::CCrl;

int CRL_getCRL(const unsigned char* der, uint32_t length, unsigned char* crl, uint32_t* crlLength) {
    return api::guarded("CRL_getCRL", CCrl::notLoaded, [&]() -> int {
        platform::Bytes found;
        int result = CCrl::GetCrl(view(der, length), found);
        if (result || !crlLength) return result;
        const size_t room = *crlLength ? *crlLength : cordelapi_room::crl;
        if (crl) return api::copyBytes(found, crl, crlLength, room) ? 0 : CCrl::notLoaded;
        *crlLength = static_cast<uint32_t>(found.size());
        return 0;
    });
}

int CRL_loadCRL(const char* url, unsigned char** crl, uint32_t* crlLength, const char* user,
                const char* password, const char* domain, const char* proxy) {
    return api::guarded("CRL_loadCRL", CCrl::notLoaded, [&]() -> int {
        platform::Bytes loaded;
        if (int result =
                CCrl::LoadCrl(textOf(url),
                              {.user = textOf(user),
                               .password = textOf(password),
                               .domain = textOf(domain),
                               .proxy = textOf(proxy),
                               .timeout = std::chrono::milliseconds(api::settings().revocationTimeout)},
                              loaded))
            return result;
        const bool fits = crl && api::copyBytes(loaded, *crl, crlLength, cordelapi_room::crl);
        return fits ? 0 : CCrl::notLoaded;
    });
}

int CRL_FindCertInCrl(const unsigned char* der, uint32_t length, const unsigned char* crl, uint32_t crlLength,
                      int64_t* revocationTime) {
    return api::guarded("CRL_FindCertInCrl", -1, [&]() -> int {
        int64_t time = 0;
        int result = CCrl::FindCertInCrl(view(der, length), view(crl, crlLength), time);
        if (result == 1 && revocationTime) *revocationTime = time;
        return result;
    });
}

int CRL_CheckOCSP(const char* url, const unsigned char* der, uint32_t length, const unsigned char* issuer,
                  uint32_t issuerLength, unsigned char** response, uint32_t* responseLength,
                  int64_t* revocationTime, const char* proxy, unsigned char** responderCertificate,
                  uint32_t* responderCertificateLength) {
    return api::checkOcsp(
        [&] {
            return CordelCrypto::COCSPClient(
                textOf(url), std::chrono::milliseconds(api::settings().revocationTimeout), textOf(proxy));
        },
        view(der, length), view(issuer, issuerLength),
        {response, responseLength, revocationTime, responderCertificate, responderCertificateLength});
}
