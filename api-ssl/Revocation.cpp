/*
 * Finds out whether a certificate is revoked, from a revocation list or by asking an OCSP
 * responder. A caller gets the list with sslCRL_getCRL and passes its bytes to
 * sslCRL_FindCertInCrl, or asks sslCRL_CheckOCSP, which needs no list. The list functions take
 * their authorities from the folder given with the call.
 */
#include "api-ssl/cordelapissl.h"
#include "crypto-ssl/CertInfoSSL.h"
#include "crypto-ssl/CrlSSL.h"
#include "crypto/Crl.h"
#include "flat/Border.h"
#include "flat/OcspCheck.h"

using api::textOf;
using api::view;
using CordelCryptoSSL::CCrlSSL;

int CRL_SetTimeOutSSL(int milliseconds) {
    CCrlSSL::setTimeout(std::chrono::milliseconds(milliseconds));
    return milliseconds;
}

int sslCRL_getCRL(const unsigned char* der, uint32_t length, unsigned char** crl, uint32_t* crlLength,
                  const char* caFolder) {
    // As an int this is -2147483520, well apart from the 0 of success.
    constexpr auto noList = static_cast<int>(0x80000080);
    return api::guarded("sslCRL_getCRL", noList, [&] {
        const auto list = CCrlSSL::sslGetCrl(view(der, length), textOf(caFolder));
        if (!list || !crlLength) return noList;
        // The length is read before it is overwritten: 0 on entry stands for the default room,
        // 5000 for 5000 bytes.
        const size_t room = *crlLength ? *crlLength : cordelapi_room::crl;
        // Without a buffer only the size goes back, for a second call that brings one.
        if (crl && *crl) return api::copyBytes(*list, *crl, crlLength, room) ? 0 : noList;
        *crlLength = static_cast<uint32_t>(list->size());
        return 0;
    });
}

int sslCRL_FindCertInCrl(const unsigned char* der, uint32_t length, const unsigned char* crl,
                         uint32_t crlLength, int64_t* revocationTime, const char* caFolder) {
    return api::guarded("sslCRL_FindCertInCrl", -1, [&] {
        int64_t time = 0;
        const int result =
            CordelCrypto::CCrl::FindCertInCrl(view(der, length), view(crl, crlLength), time,
                                              CordelCryptoSSL::CCertInfo::authorities(textOf(caFolder)));
        // With another result the caller's time stays as it was.
        if (result == 1 && revocationTime) *revocationTime = time;
        return result;
    });
}

int sslCRL_CheckOCSP(const char* url, const unsigned char* der, uint32_t length, const unsigned char* issuer,
                     uint32_t issuerLength, unsigned char** response, uint32_t* responseLength,
                     int64_t* revocationTime, unsigned char** responderCertificate,
                     uint32_t* responderCertificateLength) {
    // The responder comes as a lambda, so it is made inside checkOcsp and not while the arguments
    // are built.
    return api::checkOcsp(
        [&] { return CCrlSSL::responder(textOf(url)); }, view(der, length), view(issuer, issuerLength),
        {response, responseLength, revocationTime, responderCertificate, responderCertificateLength});
}
