#include "crypto/OCSPClient.h"

#include <openssl/ocsp.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <array>

#include "crypto/CertInfo.h"
#include "crypto/Http.h"
#include "platform/Chain.h"
#include "platform/Http.h"
#include "platform/Log.h"
#include "platform/Ssl.h"

namespace CordelCrypto {

namespace {

using platform::Bytes;
using platform::ByteView;
using platform::ssl::encode;
using platform::ssl::Owned;

const platform::Logger logger("CordelCrypto.COCSPClient");

// Clocks of responders may be a little ahead.
constexpr long clockTolerance = 300;

// The nonce stands in its extension without a header of its own, as responders have always got it from here.
bool addNonce(OCSP_REQUEST* request) {
    std::array<unsigned char, 16> nonce;
    if (RAND_bytes(nonce.data(), nonce.size()) != 1) return false;
    Owned<ASN1_OCTET_STRING, ASN1_OCTET_STRING_free> value(ASN1_OCTET_STRING_new());
    ASN1_OCTET_STRING_set(value.get(), nonce.data(), nonce.size());
    Owned<X509_EXTENSION, X509_EXTENSION_free> extension(
        X509_EXTENSION_create_by_NID(nullptr, NID_id_pkix_OCSP_Nonce, 0, value.get()));
    return OCSP_REQUEST_add_ext(request, extension.get(), -1) == 1;
}

// Who may answer: the issuer itself, or somebody with a certificate for answering, from the issuer or from an
// authority that leads to a trusted root.
bool mayAnswer(X509* signer, ByteView issuer) {
    const Bytes der = encode<i2d_X509>(signer);
    if (std::ranges::equal(der, issuer)) return true;
    if (!(X509_get_extension_flags(signer) & EXFLAG_XKUSAGE) ||
        !(X509_get_extended_key_usage(signer) & XKU_OCSP_SIGN) ||
        X509_cmp_current_time(X509_get0_notBefore(signer)) > 0 ||
        X509_cmp_current_time(X509_get0_notAfter(signer)) < 0)
        return false;
    if (CCertInfo::CheckCertSignature(der, issuer)) return true;
    const auto status = platform::chainStatus(der, platform::fileTimeNow());
    return status && !(*status & ~unsigned{platform::chainRevocationUnknown});
}

}

int COCSPClient::Check(ByteView certificate, ByteView issuer, std::optional<platform::FileTime> signingTime) {
    platform::LogScope scope(logger, "COCSPClient::Check");
    m_response.clear();
    m_responder.clear();
    m_revocationTime = 0;
    if (m_url.empty()) return scope.result(noResponder);

    const auto subject = platform::ssl::cert(certificate), authority = platform::ssl::cert(issuer);
    const Owned<OCSP_REQUEST, OCSP_REQUEST_free> request(OCSP_REQUEST_new());
    if (!subject || !authority || !request) return scope.result(wrongAnswer);
    OCSP_CERTID* id = OCSP_cert_to_id(nullptr, subject.get(), authority.get());
    if (!id || !OCSP_request_add0_id(request.get(), id) || !addNonce(request.get()))
        return scope.result(wrongAnswer);

    platform::HttpRequest query{.url = m_url, .verb = "POST"};
    query.headers = {"Content-Type: application/ocsp-request"};
    query.body = encode<i2d_OCSP_REQUEST>(request.get());
    query.proxy = m_proxy;
    query.connectTimeout = query.stallTimeout = m_timeout;
    query.accept = CHttp::IsAnswer;
    m_response = platform::http(query).body;
    if (m_response.empty()) return scope.result(noAnswer);

    const unsigned char* at = m_response.data();
    const Owned<OCSP_RESPONSE, OCSP_RESPONSE_free> answer(
        d2i_OCSP_RESPONSE(nullptr, &at, static_cast<long>(m_response.size())));
    if (!answer || OCSP_response_status(answer.get()) != OCSP_RESPONSE_STATUS_SUCCESSFUL)
        return scope.result(wrongAnswer);
    const Owned<OCSP_BASICRESP, OCSP_BASICRESP_free> basic(OCSP_response_get1_basic(answer.get()));
    const int nonce = basic ? OCSP_check_nonce(request.get(), basic.get()) : 0;  // -1: not in the answer
    if (nonce == 0 || (signingTime && nonce < 0)) return scope.result(wrongAnswer);

    // The issuer's certificate need not be in the answer.
    const Owned<STACK_OF(X509), [](STACK_OF(X509) * stack) { sk_X509_free(stack); }> known(
        sk_X509_new_null());
    sk_X509_push(known.get(), authority.get());
    X509* signer = nullptr;
    if (OCSP_basic_verify(basic.get(), known.get(), nullptr, OCSP_NOVERIFY) != 1 ||
        OCSP_resp_get0_signer(basic.get(), &signer, known.get()) != 1 || !mayAnswer(signer, issuer)) {
        logger.error("the answer of ", m_url, " is not signed by somebody who may answer");
        return scope.result(wrongAnswer);
    }

    int status = 0;
    ASN1_GENERALIZEDTIME *revokedAt = nullptr, *thisUpdate = nullptr, *nextUpdate = nullptr;
    if (!OCSP_resp_find_status(basic.get(), id, &status, nullptr, &revokedAt, &thisUpdate, &nextUpdate) ||
        !OCSP_check_validity(thisUpdate, nextUpdate, clockTolerance, -1))
        return scope.result(wrongAnswer);
    m_responder = encode<i2d_X509>(signer);
    if (status == V_OCSP_CERTSTATUS_GOOD) return scope.result(0);
    if (status != V_OCSP_CERTSTATUS_REVOKED) return scope.result(unknown);
    m_revocationTime = platform::toSeconds(platform::ssl::fileTime(revokedAt));
    const bool later = signingTime && platform::toFileTime(m_revocationTime) >= *signingTime;
    return scope.result(later ? revokedLater : revoked);
}

}
