/*
 * Asks a responder about one certificate and believes the answer only after a series of checks.
 * Check builds the request, posts it and keeps the raw reply; then it tests status and nonce, the
 * signature and the signer's right to answer, the age of the answer and whether the responder has
 * itself been revoked. The first test that fails decides the result code. The responder's
 * certificate and the revocation time are stored only once these tests are passed, while the raw
 * reply stays available after a failure.
 */
#include "crypto/OCSPClient.h"

#include <openssl/ocsp.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <array>

#include "crypto/CertInfo.h"
#include "crypto/Http.h"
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
constexpr long longestLife = 86'400;  // seconds, of an answer that names no end

using Request = Owned<OCSP_REQUEST, OCSP_REQUEST_free>;
using Answer = Owned<OCSP_BASICRESP, OCSP_BASICRESP_free>;

// Adds a random nonce in one of two encodings. Wrapped, OpenSSL makes it, with -1 for its default
// length, and puts an OCTET STRING inside the extension. Otherwise 16 random octets become the
// extension's content directly.
bool addNonce(OCSP_REQUEST* request, bool isWrapped) {
    if (isWrapped) return OCSP_request_add1_nonce(request, nullptr, -1) == 1;
    std::array<unsigned char, 16> nonce;
    if (RAND_bytes(nonce.data(), nonce.size()) != 1) return false;
    Owned<ASN1_OCTET_STRING, ASN1_OCTET_STRING_free> value(ASN1_OCTET_STRING_new());
    ASN1_OCTET_STRING_set(value.get(), nonce.data(), nonce.size());
    Owned<X509_EXTENSION, X509_EXTENSION_free> extension(
        X509_EXTENSION_create_by_NID(nullptr, NID_id_pkix_OCSP_Nonce, 0, value.get()));
    // The request takes a copy, so the local extension is still freed here.
    return OCSP_REQUEST_add_ext(request, extension.get(), -1) == 1;
}

// Null if one of the certificates can't be read.
Request makeRequest(X509* subject, X509* issuer, bool isNonceWrapped) {
    Request request(subject && issuer ? OCSP_REQUEST_new() : nullptr);
    if (!request) return {};
    // Null for the digest means SHA-1 for the hashes of the issuer's name and key.
    OCSP_CERTID* id = OCSP_cert_to_id(nullptr, subject, issuer);
    // Once added, id belongs to the request and is freed with it.
    if (!id || !OCSP_request_add0_id(request.get(), id) || !addNonce(request.get(), isNonceWrapped))
        return {};
    return request;
}

// What stands in a response to this request; null if it brings no answer, or an old one.
Answer readAnswer(OCSP_RESPONSE* response, OCSP_REQUEST* request, bool mustRepeatNonce) {
    if (OCSP_response_status(response) != OCSP_RESPONSE_STATUS_SUCCESSFUL) return {};
    Answer answer(OCSP_response_get1_basic(response));
    // The request carries a nonce, so 1 means that it was repeated, 0 that another came back, and
    // -1 that there is none. A missing basic response is treated like a wrong nonce.
    const int nonce = answer ? OCSP_check_nonce(request, answer.get()) : 0;  // -1: not in the answer
    if (nonce == 0 || (mustRepeatNonce && nonce < 0)) return {};
    return answer;
}

using Trusted = std::function<bool(ByteView)>;

// Who may answer: the issuer itself, or somebody with a certificate for answering, from the issuer or trusted
// otherwise.
bool mayAnswer(X509* signer, ByteView issuer, const Trusted& trusted) {
    const Bytes der = encode<i2d_X509>(signer);
    // The issuer is recognised by identical octets and needs neither the extended key usage nor
    // the date checks below.
    if (std::ranges::equal(der, issuer)) return true;
    // The flag has to be tested first: without the extension OpenSSL reports all usages as set,
    // and any certificate would pass for a responder's. The time comparison returns 0 for a date
    // it can't read, which fails both < 0 and > 0.
    return X509_get_extension_flags(signer) & EXFLAG_XKUSAGE &&
           X509_get_extended_key_usage(signer) & XKU_OCSP_SIGN &&
           X509_cmp_current_time(X509_get0_notBefore(signer)) < 0 &&
           X509_cmp_current_time(X509_get0_notAfter(signer)) > 0 &&
           (CCertInfo::CheckCertSignature(der, issuer) || trusted(der));
}

// Null if the answer is not signed by somebody who may answer.
X509* findSigner(OCSP_BASICRESP* answer, X509* issuer, const Trusted& trusted) {
    // The issuer's certificate need not be in the answer.
    const Owned<STACK_OF(X509), [](STACK_OF(X509) * stack) { sk_X509_free(stack); }> known(
        sk_X509_new_null());
    // The stack only borrows the issuer, and its deleter frees the stack alone. The signer found
    // is likewise borrowed, from the answer or from the caller's issuer, so both must outlive its
    // use.
    sk_X509_push(known.get(), issuer);
    X509* signer = nullptr;
    // OCSP_NOVERIFY limits OpenSSL to finding the signer and checking the signature; whether that
    // signer may answer is decided by mayAnswer.
    const bool found = OCSP_basic_verify(answer, known.get(), nullptr, OCSP_NOVERIFY) == 1 &&
                       OCSP_resp_get0_signer(answer, &signer, known.get()) == 1;
    return found && mayAnswer(signer, encode<i2d_X509>(issuer), trusted) ? signer : nullptr;
}

}

int COCSPClient::Check(ByteView certificate, ByteView issuer, std::optional<platform::FileTime> signingTime) {
    platform::LogScope scope(logger, "COCSPClient::Check");
    // Cleared first, so that after an early return the getters don't show the results of an
    // earlier check.
    m_response.clear();
    m_responder.clear();
    m_revocationTime = 0;
    if (m_url.empty() || m_url.ends_with("://")) return scope.result(noResponder);

    const auto subject = platform::ssl::cert(certificate), authority = platform::ssl::cert(issuer);
    const Request request = makeRequest(subject.get(), authority.get(), m_isNonceWrapped);
    // A certificate that can't be read also ends here, before anything is sent.
    if (!request) return scope.result(wrongAnswer);

    platform::HttpRequest query{.url = m_url, .verb = "POST"};
    query.headers = {"Content-Type: application/ocsp-request"};
    query.body = encode<i2d_OCSP_REQUEST>(request.get());
    query.proxy = m_proxy;
    if (m_tunnelFor) {
        query.tunnel = true;
        query.userAgent = *m_tunnelFor;
    }
    // One limit serves both connecting and stalling; a configured 0 becomes ten seconds.
    query.connectTimeout = query.stallTimeout = CHttp::patience(m_timeout);
    query.followRedirects = true;
    query.maxBody = CHttp::largestAnswer;
    query.accept = CHttp::IsAnswer;
    // Only the body is looked at: if it is empty, the result is noAnswer whatever the cause.
    m_response = platform::http(query).body;
    if (m_response.empty()) return scope.result(noAnswer);

    // The decoder advances the pointer it is given, hence a separate one.
    const unsigned char* at = m_response.data();
    const Owned<OCSP_RESPONSE, OCSP_RESPONSE_free> response(
        d2i_OCSP_RESPONSE(nullptr, &at, static_cast<long>(m_response.size())));
    if (!response) return scope.result(wrongAnswer);
    // Has to come before readAnswer, which would turn a busy responder into wrongAnswer, although
    // asking again may help.
    if (OCSP_response_status(response.get()) == OCSP_RESPONSE_STATUS_TRYLATER) return scope.result(noAnswer);
    const Answer answer = readAnswer(response.get(), request.get(), signingTime.has_value());
    if (!answer) return scope.result(wrongAnswer);
    X509* const signer = findSigner(answer.get(), authority.get(), m_trusted);
    if (!signer) {
        logger.error("the answer of ", m_url, " is not signed by somebody who may answer");
        return scope.result(wrongAnswer);
    }

    // The request holds one identifier, at index 0. An answer may cover several certificates, so
    // ours is looked up by it.
    OCSP_CERTID* const id = OCSP_onereq_get0_id(OCSP_request_onereq_get0(request.get(), 0));
    int status = 0;
    ASN1_GENERALIZEDTIME *revokedAt = nullptr, *thisUpdate = nullptr, *nextUpdate = nullptr;
    if (!OCSP_resp_find_status(answer.get(), id, &status, nullptr, &revokedAt, &thisUpdate, &nextUpdate))
        return scope.result(wrongAnswer);
    // Without both, an answer from before the revocation could be played for ever.
    const bool mayBeOld = nextUpdate || OCSP_check_nonce(request.get(), answer.get()) > 0;
    // The dates may be off by 300 seconds. With a nextUpdate or a repeated nonce, -1 switches the
    // age limit off; with neither, thisUpdate may be at most 86400 seconds, one day, old.
    if (!OCSP_check_validity(thisUpdate, nextUpdate, clockTolerance, mayBeOld ? -1 : longestLife))
        return scope.result(wrongAnswer);
    // Then a thief may have answered: he clears nobody, and since when somebody is revoked isn't known.
    const Bytes responder = encode<i2d_X509>(signer);
    // Only a delegated responder is looked up; an issuer that answers for itself is not.
    const bool isRevoked =
        !std::ranges::equal(responder, issuer) && platform::revocationOf(responder, m_authorities).since;
    // A revoked responder can't vouch for a good or unknown status, but its report of a revocation
    // still counts.
    if (isRevoked && status != V_OCSP_CERTSTATUS_REVOKED) {
        logger.error("the responder ", m_url, " has been revoked itself");
        return scope.result(wrongAnswer);
    }
    m_responder = responder;
    if (status == V_OCSP_CERTSTATUS_GOOD) return scope.result(0);
    if (status != V_OCSP_CERTSTATUS_REVOKED) return scope.result(unknown);
    // With a revoked responder the time stays 0, the start of 1970, so any later signing time
    // gives revoked and not revokedLater.
    m_revocationTime = isRevoked ? 0 : platform::toSeconds(platform::ssl::fileTime(revokedAt));
    // Signed at second 900 and revoked at 1000 gives revokedLater; signed at 1100 gives revoked.
    // Equal times count as later, and without a signing time the result is revoked.
    const bool later = signingTime && platform::toFileTime(m_revocationTime) >= *signingTime;
    return scope.result(later ? revokedLater : revoked);
}

}
