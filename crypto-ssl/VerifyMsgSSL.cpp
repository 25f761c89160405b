/*
 * Reads a signed message, checks its content against the signatures and then judges the signers by
 * the authorities in a TrustStore. CheckSignDetached gathers findings as bits, returns early when
 * no more than integrity was asked, and otherwise gives JudgeSigners a callback that leads to
 * CheckSigner. That one adds the bits for chain, validity and revocation, the last through
 * Check_CRL, which picks one source for its answer.
 */
#include "crypto-ssl/VerifyMsgSSL.h"

#include <algorithm>

#include "crypto-ssl/CertInfoSSL.h"
#include "crypto-ssl/CrlSSL.h"
#include "crypto-ssl/PKCS7SSL.h"
#include "crypto/Crl.h"
#include "platform/Chain.h"
#include "platform/Cms.h"
#include "platform/RevocationList.h"

namespace CordelCryptoSSL {

namespace {

using platform::Bytes;
using platform::ByteView;
using platform::FileTime;

// A revocation counts if it came before `when`; one at that very moment gives 0.
uint32_t judge(ByteView certificate, const platform::Authorities& authorities, FileTime when) {
    const auto revoked = platform::revocationOf(certificate, authorities).since;
    return revoked && *revoked < when ? uint32_t{CVerifyMsg::revoked} : 0;
}

uint32_t askResponder(ByteView certificate, ByteView issuer, const platform::Authorities& authorities,
                      std::string url, FileTime when) {
    // The address in the certificate is a fallback: a given url wins, and of several in the
    // certificate the first is taken.
    if (const auto own = CordelCrypto::CCrl::GetOcspPoints(certificate); url.empty() && !own.empty())
        url = own[0];
    auto responder = CCrlSSL::responder(url);
    responder.setAuthorities(authorities);
    // A revocation after `when` gives no finding. Answers other than these two go on unchanged as
    // finding bits.
    switch (const int answer = responder.Check(certificate, issuer, when)) {
        case CordelCrypto::COCSPClient::revokedLater:
            return 0;
        case CordelCrypto::COCSPClient::wrongAnswer:
            return CVerifyMsg::noOcspAnswer;
        default:
            return static_cast<uint32_t>(answer);
    }
}

}

int CVerifyMsg::CheckSignDetached(ByteView message, std::optional<ByteView> content, const Options& options) {
    const auto read = platform::readCms(message);
    if (!read || read->signers.empty()) return resultOf(badSignature);
    // If the message carries no content either, the integrity check below fails.
    if (!content) content = read->content;
    uint32_t found = 0;
    if (options.checks & integrity &&
        !(content && CPKCS7SSL::VerifyContent(*read, [&](platform::HashAlg algorithm) {
              return platform::digest(algorithm, *content);
          })))
        found = badSignature;
    if (!(options.checks & (chain | validity | revocation))) return resultOf(found);

    const auto trusted = TrustStore::open(options.caFile, options.caFolder);
    if (!trusted) return resultOf(found | issuerMissing);
    return resultOf(found) | JudgeSigners(*read, options.when, [&](ByteView signer, FileTime when) {
               return signer.empty() ? resultOf(badSignature)
                                     : resultOf(CheckSigner(signer, when, found != 0, *trusted, options));
           });
}

uint32_t CVerifyMsg::CheckSigner(ByteView signer, FileTime when, bool isBad, const TrustStore& trusted,
                                 const Options& options) {
    uint32_t found = 0;
    if (options.checks & chain) {
        const auto certificates =
            platform::trustedChain(signer, when, trusted.authorities(), options.chainModel);
        const auto facts = platform::certFacts(signer);
        if (!certificates || !facts)
            found |= issuerMissing;
        else if (!facts->signer)
            found |= unfitSigner;
        else if (!isBad && !Check_TimeNested_CA(*certificates, when, options.chainModel))
            found |= issuerNotValid;
    }
    // Without a time set in the options this check is skipped, though `when` has a value here.
    if (options.checks & validity && options.when && !CCertInfo::isTimeNested(signer, when))
        found |= signerNotValid;
    if (options.checks & revocation) found |= Check_CRL(signer, when, trusted, options);
    return found;
}

bool CVerifyMsg::Check_TimeNested_CA(const std::vector<Bytes>& chain, FileTime when, bool chainModel) {
    return std::ranges::all_of(chain, [&](const Bytes& certificate) {
        const bool nested = CCertInfo::isTimeNested(certificate, when);
        // In the chain model the next certificate must have been valid when this one was issued:
        // if this one dates from 2018, the next is checked for 2018, even for a signature of 2020.
        // So the chain must run from the signer's side upwards.
        if (chainModel) when = CCertInfo::getIssued(certificate);
        return nested;
    });
}

uint32_t CVerifyMsg::Check_CRL(ByteView certificate, FileTime when, const TrustStore& trusted,
                               const Options& options) {
    platform::Authorities authorities = trusted.authorities();
    // The order of these tests is the precedence: with sources 9, storedLists and ocsp, the
    // responder is never asked.
    if (options.sources & storedLists) return judge(certificate, authorities, when);
    if (options.sources & distributionPoints) return 0;
    if (options.sources & listFolder) {
        // Just the lists are replaced; issuers still come from the store. The name and the result
        // of take are ignored, so take gets every list in the folder.
        authorities.visitLists = [lists = CordelCrypto::CCrl::LoadFolder(options.location)](
                                     ByteView, const std::function<bool(ByteView)>& take) {
            std::ranges::for_each(lists, take);
        };
        return judge(certificate, authorities, when);
    }
    if (!(options.sources & ocsp)) return 0;
    const auto issuer = platform::chooseIssuer(certificate, platform::fileTimeNow(), authorities);
    return issuer ? askResponder(certificate, issuer->cert, authorities, options.location, when)
                  : uint32_t{issuerMissing};
}

}
