#include "flat/DeMailCheck.h"

#include <algorithm>

#include "crypto/PKCS7.h"
#include "crypto/VerifyMsg.h"
#include "demail/CordelDemail.h"
#include "demail/DeMailVerifier.h"
#include "der/TokHelp.h"
#include "flat/Border.h"

using CordelCrypto::CPKCS7;
using platform::Bytes;
using platform::bytesOf;

namespace {

const platform::Logger logger("CordelAPI_DEMAIL");

// What the provider has put into the message about it, and what it comes to now.
struct Hashes {
    std::string givenBody;
    Bytes givenHeaders;   // taken out of the signature if there is one
    Bytes body, headers;  // empty for an unknown algorithm

    explicit Hashes(const DeMail& message) : givenBody(message.getBodyHash()) {
        const std::string seal = message.getSignatureOrHeaderHash();
        if (message.getIsSigned()) {
            const std::string certificate = message.getSignerCertificate();
            auto opened = CPKCS7::GetHashFromPKCS1Signature(bytesOf(seal), bytesOf(certificate));
            if (opened) givenHeaders = std::move(opened->hash);
        } else {
            givenHeaders.assign(seal.begin(), seal.end());
        }
        if (message.getHashAlgorithm() != "sha256") return;
        CSHA sha256(1);
        message.populateBodyHash(sha256);
        body = sha256.finish();
        message.populateHeaderHash(sha256);
        headers = sha256.finish();
    }
};

// The first broken rule, or else all that doesn't fit the content.
int check(const DeMail& message, const Hashes& hashes, int* certificateResult) {
    if (!DeMailVerifier::isVersionSupported(message)) return DeMailVerifier::badVersion;
    if (!DeMailVerifier::validateHeadersForType(message)) return DeMailVerifier::badHeaders;
    if (message.getIntegrityToken("v") != "1") return DeMailVerifier::badIntegrityVersion;
    if (message.getIntegrityToken("c") != "simple/simple") return DeMailVerifier::badCanonicalisation;
    if (!DeMailVerifier::validateIntegrityTokens(message)) return DeMailVerifier::badHashedHeaders;
    if (hashes.headers.empty()) return DeMailVerifier::badHashAlgorithm;

    int result = 0;
    if (message.getIntegrityToken("bh") != base64_encode(hashes.body)) result |= DeMailVerifier::otherBody;
    if (!message.getIsSigned()) {
        if (DeMailVerifier::shouldBeSigned(message)) result |= DeMailVerifier::notSigned;
        if (message.getIntegrityToken("b") != base64_encode(hashes.headers))
            result |= DeMailVerifier::otherHeaders;
        return result;
    }
    if (hashes.givenHeaders != hashes.headers) result |= DeMailVerifier::otherSignedHeaders;
    if (certificateResult) {
        const std::string certificate = message.getSignerCertificate();
        const std::string signature = message.getSignatureOrHeaderHash();
        *certificateResult = CordelCrypto::CVerifyMsg::CheckSignPKCS1Detached(
            bytesOf(certificate), bytesOf(signature), bytesOf(message.getHeaderDataToHash()), {});
    }
    return result;
}

}

int api::checkDeMail(const char* path, int64_t begin, int64_t end, const DeMailFindings& findings) {
    return guarded("checkDeMail", DeMailVerifier::noDeMail, [&]() -> int {
        const auto [loadResult, loaded] = CCordelDemail::LoadDeMail(api::textOf(path), begin, end);
        if (!loaded) return loadResult;
        const DeMail& message = *loaded;
        const Hashes hashes(message);
        const int result = loadResult | check(message, hashes, findings.certificateResult);
        if (result) logger.warn("De-Mail ", path, ": findings ", std::hex, result);

        api::copyText(message.getDeMailVersion(), findings.version, cordelapi_room::deMailVersion);
        if (findings.mustBeSigned)
            *findings.mustBeSigned = message.getIsSigned() || DeMailVerifier::shouldBeSigned(message);
        api::copyText(message.getDeMailDate(), findings.date, cordelapi_room::deMailText);
        api::copyText(message.getHashAlgorithm(), findings.hashAlgorithm, cordelapi_room::deMailText);
        // The one length is that of the last hash, and the calculated ones are always there for a known
        // algorithm.
        constexpr size_t room = cordelapi_room::deMailHash;
        api::copyBytes(bytesOf(hashes.givenBody), findings.bodyHash, findings.hashLength, room);
        api::copyBytes(hashes.givenHeaders, findings.headerHash, findings.hashLength, room);
        if (!hashes.headers.empty()) {
            api::copyBytes(hashes.body, findings.calculatedBodyHash, findings.hashLength, room);
            api::copyBytes(hashes.headers, findings.calculatedHeaderHash, findings.hashLength, room);
        }
        return result;
    });
}
