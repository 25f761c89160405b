// De-Mail messages, alone in a file or in a mailbox.

#include <algorithm>

#include "api/Border.h"
#include "crypto/PKCS7.h"
#include "crypto/VerifyMsg.h"
#include "demail/CordelDemail.h"
#include "demail/DeMailVerifier.h"
#include "der/TokHelp.h"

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

// Stores the length when there is no buffer, else fills the buffer unless its length is 0. False when a
// required value is missing or too long.
bool deliver(std::string_view value, bool required, unsigned char* buffer, uint32_t* length) {
    if (!length) return true;
    if (!buffer) {
        *length = static_cast<uint32_t>(value.size());
    } else if (*length) {
        std::fill_n(buffer, *length, 0);
        // Without a value the length stays as it is.
        if (!value.empty() && !api::copyBytes(bytesOf(value), buffer, length, *length)) return false;
    }
    return !required || !value.empty();
}

}

int checkDeMailWithInfos(const char* path, int unused1, int unused2, const char* unused3, char* version,
                         bool* mustBeSigned, char* date, char* hashAlgorithm, unsigned char* bodyHash,
                         unsigned char* calculatedBodyHash, unsigned char* headerHash,
                         unsigned char* calculatedHeaderHash, uint32_t* hashLength, char* unused4,
                         int* certificateResult) {
    return checkDeMailInBoxWithInfos(path, -1, -1, unused1, unused2, unused3, version, mustBeSigned, date,
                                     hashAlgorithm, bodyHash, calculatedBodyHash, headerHash,
                                     calculatedHeaderHash, hashLength, unused4, certificateResult);
}

int checkDeMailInBoxWithInfos(const char* path, int64_t begin, int64_t end, int, int, const char*,
                              char* version, bool* mustBeSigned, char* date, char* hashAlgorithm,
                              unsigned char* bodyHash, unsigned char* calculatedBodyHash,
                              unsigned char* headerHash, unsigned char* calculatedHeaderHash,
                              uint32_t* hashLength, char*, int* certificateResult) {
    const auto [loadResult, loaded] = CCordelDemail::LoadDeMail(api::textOf(path), begin, end);
    if (!loaded) return loadResult;
    const DeMail& message = *loaded;
    const Hashes hashes(message);
    const int result = loadResult | check(message, hashes, certificateResult);
    if (result) logger.warn("De-Mail ", path, ": findings ", std::hex, result);

    api::copyText(message.getDeMailVersion(), version, cordelapi_room::deMailVersion);
    if (mustBeSigned) *mustBeSigned = message.getIsSigned() || DeMailVerifier::shouldBeSigned(message);
    api::copyText(message.getDeMailDate(), date, cordelapi_room::deMailText);
    api::copyText(message.getHashAlgorithm(), hashAlgorithm, cordelapi_room::deMailText);
    // The one length is that of the last hash, and the calculated ones are always there for a known
    // algorithm.
    constexpr size_t room = cordelapi_room::deMailHash;
    api::copyBytes(bytesOf(hashes.givenBody), bodyHash, hashLength, room);
    api::copyBytes(hashes.givenHeaders, headerHash, hashLength, room);
    if (!hashes.headers.empty()) {
        api::copyBytes(hashes.body, calculatedBodyHash, hashLength, room);
        api::copyBytes(hashes.headers, calculatedHeaderHash, hashLength, room);
    }
    return result;
}

DeMailTexts* getDeMailHeaderMap(const char* path) {
    return getDeMailInBoxHeaderMap(path, -1, -1);
}

DeMailTexts* getDeMailInBoxHeaderMap(const char* path, int64_t begin, int64_t end) {
    const auto message = CCordelDemail::LoadDeMail(api::textOf(path), begin, end).message;
    return message ? new DeMailTexts(message->getHeaderMap()) : new DeMailTexts;
}

int getDeMailSignatureData(const char* path, unsigned char* signature, uint32_t* signatureLength,
                           unsigned char* certificate, uint32_t* certificateLength, unsigned char* headerData,
                           uint32_t* headerDataLength) {
    return getDeMailInBoxSignatureData(path, -1, -1, signature, signatureLength, certificate,
                                       certificateLength, headerData, headerDataLength);
}

int getDeMailInBoxSignatureData(const char* path, int64_t begin, int64_t end, unsigned char* signature,
                                uint32_t* signatureLength, unsigned char* certificate,
                                uint32_t* certificateLength, unsigned char* headerData,
                                uint32_t* headerDataLength) {
    const auto [loadResult, message] = CCordelDemail::LoadDeMail(api::textOf(path), begin, end);
    if (!message) return loadResult;
    const bool isSigned = message->getIsSigned();
    const auto ofSigned = [&](std::string value) { return isSigned ? value : std::string(); };
    bool complete =
        deliver(ofSigned(message->getSignatureOrHeaderHash()), isSigned, signature, signatureLength);
    complete &= deliver(ofSigned(message->getSignerCertificate()), isSigned, certificate, certificateLength);
    complete &= deliver(message->getHeaderDataToHash(), false, headerData, headerDataLength);
    return complete ? 0 : DeMailVerifier::noDeMail;
}

int getDeMailVersion(const char* path, char* version) {
    const auto [loadResult, message] = CCordelDemail::LoadDeMail(api::textOf(path));
    if (!message) return loadResult;
    api::copyText(message->getDeMailVersion(), version, cordelapi_room::deMailVersion);
    return DeMailVerifier::isVersionSupported(*message) ? loadResult
                                                        : loadResult | DeMailVerifier::badVersion;
}

int getMailBoxItemCount(const char* path) {
    return CCordelDemail::getMailBoxItemCount(api::textOf(path));
}

DeMailTexts* getMailBoxItems(const char* path) {
    return new DeMailTexts(CCordelDemail::getMailBoxItems(api::textOf(path)));
}

int saveDeMailFromMailBox(const char* mailboxPath, const char* outputPath, int64_t begin, int64_t end) {
    return CCordelDemail::saveDeMailFromMailBox(api::textOf(mailboxPath), api::textOf(outputPath), begin,
                                                end);
}
