/*
 * Checks a De-Mail against the hashes and integrity tokens it carries. Once the message is loaded,
 * its body and header hashes are calculated anew and the rules are checked in order. A broken rule
 * of form ends the check with that one finding, while mismatches of the content are collected as
 * bits. The texts and hashes are then copied to the caller even when there were findings, but not
 * when no message could be loaded.
 */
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
            // The header hash of a signed message is the one that the signer's certificate opens
            // from the signature. If that fails it stays empty, and so can't equal a calculated
            // hash later.
            auto opened = CPKCS7::GetHashFromPKCS1Signature(bytesOf(seal), bytesOf(certificate));
            if (opened) givenHeaders = std::move(opened->hash);
        } else {
            givenHeaders.assign(seal.begin(), seal.end());
        }
        // Both calculated hashes stay empty for another algorithm, which the check then reports as
        // badHashAlgorithm.
        if (message.getHashAlgorithm() != "sha256") return;
        CSHA sha256(1);
        // The same object takes the headers after the body, so finish() has to come between them.
        message.populateBodyHash(sha256);
        body = sha256.finish();
        message.populateHeaderHash(sha256);
        headers = sha256.finish();
    }
};

// Text of a message as it may stand in the log.
std::string shown(std::string text) {
    constexpr size_t longest = 100;
    text.resize(std::min(text.size(), longest));
    // Control characters such as line feeds become spaces, so that text from a message can't start
    // a log line of its own. The parameter is unsigned because octets from 128 up could otherwise
    // count as negative and be replaced too.
    std::ranges::replace_if(
        text, [](unsigned char c) { return c < ' '; }, ' ');
    return text;
}

// Logs the reason and gives the finding as an int, so that a check can return it at once or join
// it to others.
template <class... Parts>
int found(DeMailVerifier::Finding finding, const Parts&... text) {
    logger.error(text...);
    return finding;
}

// The first broken rule, or else all that doesn't fit the content.
int CheckDeMailSignature(const DeMail& message, const Hashes& hashes, int* certificateResult) {
    using enum DeMailVerifier::Finding;
    if (!DeMailVerifier::isVersionSupported(message))
        return found(badVersion, "unsupported de-mail version found: ", shown(message.getDeMailVersion()));
    if (!DeMailVerifier::validateHeadersForType(message)) return found(badHeaders, "invalid headers");
    if (message.getIntegrityToken("v") != "1") return found(badIntegrityVersion, "invalid v integrity tag");
    if (message.getIntegrityToken("c") != "simple/simple")
        return found(badCanonicalisation, "invalid c integrity tag");
    if (!DeMailVerifier::validateIntegrityTokens(message))
        return found(badHashedHeaders, "invalid integrity header tokens");
    // This has to come before the comparisons: an empty calculated hash would match a given one
    // that is empty as well.
    if (hashes.headers.empty())
        return found(badHashAlgorithm,
                     "hash algorithm from integrity header: ", shown(message.getHashAlgorithm()),
                     " is unsupported");

    // From here on findings are joined instead of returned at once. A wrong body in an unsigned
    // message that should be signed gives at least otherBody and notSigned together.
    int result = 0;
    const std::string body = base64_encode(hashes.body), givenBody = message.getIntegrityToken("bh");
    if (givenBody != body)
        result |=
            found(otherBody, "body hash invalid: from header: ", shown(givenBody), "  calculated: ", body);
    const std::string headers = base64_encode(hashes.headers);
    // An unsigned message carries its header hash as base64 in the token "b", so texts are
    // compared. For a signed one the octets from the signature are compared further down.
    if (!message.getIsSigned()) {
        if (DeMailVerifier::shouldBeSigned(message))
            result |= found(notSigned, "unsigned message found while signature is mandatory.");
        const std::string given = message.getIntegrityToken("b");
        if (given != headers)
            result |= found(otherHeaders, "calculated header hash(", headers,
                            ") does not math the provided one (", shown(given), ")");
        return result;
    }
    if (hashes.givenHeaders != hashes.headers)
        result |= found(otherSignedHeaders, "calculated header hash(", headers,
                        ") does not math the signed one (", base64_encode(hashes.givenHeaders), ")");
    // This result goes to the caller on its own and isn't part of the returned bits. It is written
    // only for a signed message that passed the rules of form; in other cases the caller's value
    // stays as it was.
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
        // A message can be loaded and still bring findings from the loading, so both sets of bits
        // are joined.
        const int result = loadResult | CheckDeMailSignature(message, hashes, findings.certificateResult);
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
        // These copies must come after those of the given hashes, because each successful copy
        // overwrites the same length. A given hash of 20 octets sets 20, and the calculated
        // SHA-256 then sets 32.
        if (!hashes.headers.empty()) {
            api::copyBytes(hashes.body, findings.calculatedBodyHash, findings.hashLength, room);
            api::copyBytes(hashes.headers, findings.calculatedHeaderHash, findings.hashLength, room);
        }
        return result;
    });
}
