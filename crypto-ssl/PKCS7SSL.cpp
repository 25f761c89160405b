/*
 * Verifies the signatures of a message over its content and finds out when it was signed. Verify
 * is VerifyCMS with the message's own content; the signature check itself is inherited.
 * GetSigningTime doesn't verify the message's signature, but judges the authority behind a time
 * stamp.
 */
#include "crypto-ssl/PKCS7SSL.h"

#include "crypto-ssl/CertInfoSSL.h"
#include "platform/Chain.h"
#include "platform/Cms.h"
#include "platform/Log.h"
#include "platform/RevocationList.h"

namespace CordelCryptoSSL {

namespace {

using platform::ByteView;

const platform::Logger logger("CordelCryptoSSL.CPKCS7SSL");

int failed(const char* reason) {
    logger.error("error on CMS_verify: ", reason);
    return CPKCS7SSL::notVerified;
}

}

int CPKCS7SSL::Verify(ByteView message) {
    return VerifyCMS(message, {}, false);
}

int CPKCS7SSL::VerifyCMS(ByteView message, ByteView content, bool orContentAlone) {
    platform::LogScope scope(logger, "VerifyCMS");
    auto read = platform::readCms(message);
    if (!read) return scope.result(failed("cms is NULL"));
    if (read->signers.empty()) return scope.result(failed("sinfos is NULL or sinfos num <= 0"));
    if (platform::signerCertificate(*read, 0).empty()) return scope.result(failed("signer is NULL"));
    // The pointer decides, not the length: empty content with a pointer is verified as given.
    if (content.data() == nullptr) {
        if (!read->content) return scope.result(failed("no content"));
        content = *read->content;
    }
    // Refers to `content`, so it must come after the message's own has been put in.
    const auto digestOf = [&](platform::HashAlg algorithm) { return platform::digest(algorithm, content); };
    if (VerifyContent(*read, digestOf)) return scope.result(0);
    failed("bad signature");
    if (!orContentAlone) return scope.result(notVerified);

    logger.warn("try to verify signature without signed attribute checking!");
    // Attributes go from all signers at once, so the second pass holds each of them to the content
    // alone.
    for (auto& signer : read->signers) {
        signer.signedAttributesElement = {};
        signer.signedAttributes.clear();
    }
    if (!VerifyContent(*read, digestOf)) return scope.result(failed("bad signature"));
    logger.info("successfully verified signature without signed attribute checking!");
    return scope.result(0);
}

int64_t CPKCS7SSL::GetSigningTime(ByteView message, bool& fromTimestamp) {
    fromTimestamp = false;
    const auto read = platform::readCms(message);
    if (!read || read->signers.empty()) return 0;
    const auto isTrusted = [](ByteView token, platform::FileTime when) {
        const auto authorities = CCertInfo::authorities();
        const platform::Bytes authority = GetSignerCertEx(token, 0);
        // The authority is judged for `when`, not for today, so a certificate that has expired
        // since can still vouch.
        if (!platform::isTrusted(authority, when, authorities, true)) return false;
        const auto revoked = platform::revocationOf(authority, authorities).since;
        // Only a revocation before `when` counts: revoked at 100, a stamp of 100 holds and one of
        // 101 doesn't. Without a date it holds.
        return !revoked || *revoked >= when;
    };
    const int64_t stamped = GetStampedTime(read->signers[0], isTrusted);
    fromTimestamp = stamped != 0;
    return fromTimestamp ? stamped : CordelCrypto::CPKCS7::GetSigningTime(read->signers[0]);
}

}
