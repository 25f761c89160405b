/*
 * Turns a signature or a time-stamp token into one set of finding bits. The checking functions
 * first settle whether the signature fits its message and content, then let Judge look at the
 * signer's certificate, directly or through JudgeSigners for a message with its own signers. Judge
 * builds the chain, collects findings and reports just those that the chosen checks cover.
 * Findings about several signers or times are joined by OR, so none gets lost. `unreadable` is
 * returned before any joining, because its bits would mix with the findings.
 */
#include "crypto/VerifyMsg.h"

#include <algorithm>

#include "crypto/CertInfo.h"
#include "crypto/Hash.h"
#include "crypto/PKCS7.h"
#include "der/TextEncoding.h"
#include "der/TstInfo.h"
#include "platform/Certificates.h"
#include "platform/Chain.h"
#include "platform/Cms.h"
#include "platform/Log.h"

namespace CordelCrypto {

namespace {

using platform::Bytes;
using platform::ByteView;
using platform::FileTime;

const platform::Logger logger("CordelCrypto.CVerifyMsg");

constexpr size_t maxChain = 32;

// Zero stands for "no time stated", so that callers can fall back to another time with value_or.
std::optional<FileTime> timeOf(int64_t seconds) {
    return seconds ? std::optional(platform::toFileTime(seconds)) : std::nullopt;
}

// A self-signed certificate is its own issuer, but only the store "ROOT" can vouch for it: anybody can make
// one.
bool isTrustedRoot(ByteView certificate) {
    const auto status = platform::chainStatus(certificate, platform::fileTimeNow());
    return status && !(*status & (platform::chainUntrustedRoot | platform::chainBadSignature));
}

// Adds the issuers of the signer to the chain, from one to the next up to a self-signed one. They come from
// the stores only.
uint32_t followIssuers(std::vector<Bytes>& chain, std::optional<FileTime> when, bool chainModel) {
    uint32_t found = 0;
    if (CCertInfo::isSelfsigned(chain[0])) {
        if (!isTrustedRoot(chain[0])) found |= CVerifyMsg::issuerMissing;
        return found;
    }
    do {
        const auto facts = platform::certFacts(chain.back());
        // In the chain model an issuer is measured at the start of the certificate below it. With
        // a signer's certificate from 2019, a signature from 2022 and an issuer that ended in
        // 2021, the model asks about 2019 and finds nothing; otherwise 2022 is asked about and
        // gives issuerNotValid.
        const FileTime needed =
            chainModel && facts ? facts->notBefore : when.value_or(platform::fileTimeNow());
        auto issuer = chain.size() == 1
                          ? platform::findIssuer(chain.back(), needed)
                          : platform::findIssuer(chain.back(), needed, {"ROOT", "CA", "MY"}, chain);
        // The chain holds at most 32 certificates, the signer's included. This bound also ends the
        // loop when issuers certify each other in a circle. What was found further down is kept in
        // the result.
        if (!issuer || chain.size() == maxChain) return found | CVerifyMsg::issuerMissing;
        if (when && !CCertInfo::isTimeNested(issuer->cert, needed)) found |= CVerifyMsg::issuerNotValid;
        // What stands above is about somebody else.
        if (!issuer->hasSigned) return found | CVerifyMsg::badCertificateSignature;
        // Only an issuer with hasSigned set gets this far, so each certificate in the chain
        // vouches for the one before it. CheckRevocation relies on that when it takes chain[1] as
        // the signer's issuer.
        chain.push_back(std::move(issuer->cert));
    } while (!CCertInfo::isSelfsigned(chain.back()));
    // A complete chain that is refused as a whole counts like one without an end, which also keeps
    // Judge from adding unfitSigner.
    return platform::isPermitted(chain) ? found : found | CVerifyMsg::issuerMissing;
}

}

int CVerifyMsg::Judge(bool fits, ByteView signer, std::optional<FileTime> when, const Options& options,
                      bool isTimeStamp) {
    if (!fits || (signer.empty() && options.checks != integrity))
        return resultOf(options.checks & integrity ? badSignature : Finding());
    if (options.checks == integrity) return 0;

    std::vector<Bytes> certificates = {{signer.begin(), signer.end()}};
    uint32_t found = followIssuers(certificates, when, options.chainModel);
    // Any other key of a trusted authority could make time stamps for the past.
    if (const auto facts = platform::certFacts(signer);
        facts && !(found & issuerMissing) && !(isTimeStamp ? facts->timeStamper : facts->signer))
        found |= unfitSigner;
    if (when && !CCertInfo::isTimeNested(signer, *when)) found |= signerNotValid;

    // Findings are collected in full and masked at the end. With integrity and validity chosen, an
    // expired signer without an issuer gives found = 0x14000, but reported is 0x4000, so the
    // result is 0x80004000.
    uint32_t reported = 0;
    if (options.checks & validity) reported |= signerNotValid;
    if (options.checks & chain) reported |= unfitSigner | issuerMissing | badCertificateSignature;
    if (options.checks & chain && options.checks & validity) reported |= issuerNotValid;
    // Revocation is looked up only on request, over the chain that followIssuers has filled, which
    // may be the signer's certificate alone. Without a signing time the present one decides
    // between revoked and revokedLater.
    if (options.checks & revocation) {
        found |= CheckRevocation(certificates, when.value_or(platform::fileTimeNow()), options);
        reported |= revoked | revokedLater | undetermined | issuerNotValid | noResponder | noOcspAnswer |
                    badOcspAnswer | unknownToOcsp;
    }
    return resultOf(found & reported);
}

int CVerifyMsg::JudgeSigners(const platform::CmsMessage& message, std::optional<FileTime> given,
                             const Verdict& judge) {
    const FileTime now = platform::fileTimeNow();
    int result = 0;
    // The callback supplies the time for each signer: the given one, else what his signature
    // states, else `now`, which is read once so that all signers without a time are judged at the
    // same moment.
    for (const auto& signer : CPKCS7::GetSigners(message, [&](const platform::CmsSigner& each) {
             return given ? *given : timeOf(CPKCS7::GetSigningTime(each)).value_or(now);
         })) {
        // A signer whose two times differ is judged at both, and the bits add up: 0x80004000 and
        // 0x80000004 become 0x80004004.
        result |= judge(signer.certificate, signer.last);
        if (signer.first != signer.last) result |= judge(signer.certificate, signer.first);
    }
    return result;
}

int CVerifyMsg::CheckSignDetached(ByteView message, std::optional<ByteView> content, const Options& options) {
    CPKCS7::Digests digestOf;
    // The function refers to `content` and must not outlive this call. Without content it stays
    // null, which tells CheckSignHash to use what the message carries.
    if (content) digestOf = [&](platform::HashAlg hash) { return platform::digest(hash, *content); };
    return CheckSignHash(message, digestOf, options);
}

int CVerifyMsg::CheckSignHash(ByteView message, const CPKCS7::Digests& digestOf, const Options& options) {
    const platform::LogScope scope(logger, "CVerifyMsg::CheckSignHash");
    const auto read = platform::readCms(message);
    // Two failures are kept apart: a message that is broken in itself is unreadable, while a sound
    // one over other content, or without any content to compare, goes to Judge as not fitting.
    if (!read || CPKCS7::Verify(*read) != 0) return unreadable;
    const bool fits = digestOf ? CPKCS7::FitsContent(*read, digestOf)
                               : read->content && CPKCS7::FitsContent(*read, *read->content);
    if (!fits) return Judge(false, {}, {}, options);
    return JudgeSigners(*read, options.signingTime,
                        [&](ByteView signer, FileTime when) { return Judge(true, signer, when, options); });
}

int CVerifyMsg::CheckSignPKCS1Detached(ByteView certificate, ByteView signature, ByteView content,
                                       const Options& options) {
    const auto digestOf = [&](platform::HashAlg hash) { return platform::digest(hash, content); };
    return CheckSignPKCS1Hash(certificate, signature, digestOf, options);
}

int CVerifyMsg::CheckSignPKCS1Hash(ByteView certificate, ByteView signature, const CPKCS7::Digests& digestOf,
                                   const Options& options) {
    const platform::LogScope scope(logger, "CVerifyMsg::CheckSignPKCS1Hash");
    const auto stated = CPKCS7::GetHashFromPKCS1Signature(signature, certificate);
    // The hash algorithm is the one the signature states, not a choice of the caller. A signature
    // that yields no hash, or an unknown algorithm number, ends as not fitting, and digestOf is
    // not called.
    const auto algorithm = stated ? platform::hashAlgByNumber(stated->algorithm) : std::nullopt;
    const bool fits = algorithm && digestOf(*algorithm) == stated->hash;
    return Judge(fits, certificate, options.signingTime, options);
}

int CVerifyMsg::CheckTSR(ByteView token, const CPKCS7::Digests& digestOf, const Options& options) {
    const platform::LogScope scope(logger, "CVerifyMsg::CheckTSR");
    const auto read = platform::readCms(token);
    if (!read) return unreadable;
    // This comes before Verify, so a readable message that is no time stamp gives noImprint
    // whether or not its signature holds.
    if (!IsTimeStamp(token) || !read->content) return resultOf(noImprint);
    if (CPKCS7::Verify(*read) != 0) return unreadable;

    auto when = options.signingTime;
    // If the token states no time either, JudgeSigners still falls back to the signing time of
    // each signer, then to now.
    if (!when) when = ExtractSigningTimeFromTS(token);
    const int judged = CPKCS7::FitsContent(*read, *read->content)
                           ? JudgeSigners(*read, when,
                                          [&](ByteView signer, FileTime time) {
                                              return Judge(true, signer, time, options, true);
                                          })
                           : Judge(false, {}, {}, options);
    // Judge and JudgeSigners give finding bits here, never `unreadable`, so more can be joined to
    // them: 0x80004000 with otherData becomes 0x80204000.
    const auto result = static_cast<uint32_t>(judged);

    const CAsn1_TSTInfo info(*read->content);
    const CAsn1_MessageImprint* imprint = info.getMessageImprint();
    if (!imprint) return resultOf(result | noImprint);
    const auto algorithm = CHash::toHashAlg(imprint->getHashAlgorithmOID());
    const Bytes digest = algorithm ? digestOf(*algorithm) : Bytes();
    // An unknown algorithm leaves the digest empty. The test for that keeps it from matching an
    // empty imprint.
    const bool same = !digest.empty() && std::ranges::equal(digest, imprint->getHashedMessage());
    return resultOf(same ? result : result | otherData);
}

std::optional<FileTime> CVerifyMsg::ExtractSigningTimeFromTS(ByteView token) {
    Bytes tstInfo;
    CPKCS7::GetTimestampBlob(token, tstInfo);
    return timeOf(CPKCS7::GetTimestampDateTime(tstInfo));
}

bool CVerifyMsg::IsTimeStamp(ByteView message) {
    return CPKCS7::IsTimestamp(message);
}

bool CVerifyMsg::IsNameEqualToCN(ByteView certificate, std::string_view name) {
    const auto facts = platform::certFacts(certificate);
    if (!facts) return false;
    const auto value = [parts = platform::nameParts(facts->subject)](std::string_view oid) {
        const auto found = std::ranges::find(parts, oid, &platform::NamePart::oid);
        return found == parts.end() ? std::string() : found->value;
    };
    const std::string person = value("2.5.4.42") + " " + value("2.5.4.4");
    // The name is compared octet by octet, so the subject is tried in three encodings: "ü" is C3
    // BC in UTF-8 but FC in Windows-1252. Upper and lower case differ.
    return std::ranges::any_of(std::initializer_list{person, platform::x500Text(facts->subject)},
                               [&](const std::string& known) {
                                   return known.find(name) != std::string::npos ||
                                          utf8ToWindows1252(known).find(name) != std::string::npos ||
                                          utf8ToPdfDocEncoding(known).find(name) != std::string::npos;
                               });
}

}
