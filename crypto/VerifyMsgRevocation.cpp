/*
 * Gathers what the chosen sources say about the revocation of a chain that begins with the
 * signer's certificate. Lists from distribution points, a folder or a given address are reduced to
 * those for the chain and then handed to platform::chainStatus, while a responder is asked about
 * the signer alone. Each source adds its findings by OR, so none can take back what another has
 * found.
 */
#include <algorithm>

#include "crypto/CertInfo.h"
#include "crypto/Crl.h"
#include "crypto/OCSPClient.h"
#include "crypto/VerifyMsg.h"
#include "platform/Certificates.h"
#include "platform/Chain.h"
#include "platform/RevocationList.h"

namespace CordelCrypto {

namespace {

using platform::Bytes;
using platform::ByteView;
using platform::FileTime;

// The chain as it is now tells whether a certificate was revoked, the chain at the signing time whether that
// came too late to matter.
uint32_t judgeChain(ByteView signer, FileTime when, const std::vector<Bytes>& lists) {
    const auto now = platform::chainStatus(signer, platform::fileTimeNow(), lists);
    const auto then = platform::chainStatus(signer, when, lists);
    if (!now || !then) return CVerifyMsg::undetermined;
    uint32_t found = 0;
    if (*now & (platform::chainCyclic | platform::chainForgedList)) found |= CVerifyMsg::undetermined;
    // For a signature from March, a revocation in February shows at both times and gives revoked;
    // one in May shows only now and gives revokedLater.
    if (*now & platform::chainRevoked)
        found |= *then & platform::chainRevoked ? CVerifyMsg::revoked : CVerifyMsg::revokedLater;
    return found;
}

std::optional<Bytes> load(const std::string& url) {
    Bytes list;
    return CCrl::LoadCrl(url, {}, list) == 0 ? std::optional(std::move(list)) : std::nullopt;
}

// The lists of all certificates whose issuer is known, from the first address of each that gives one that
// counts.
std::vector<Bytes> fromDistributionPoints(const std::vector<Bytes>& chain, FileTime when) {
    constexpr size_t mostAddresses = 10;
    std::vector<Bytes> lists;
    // The last certificate is left out, as its issuer is not in the chain: of three, the first two
    // are looked up, of a single one none.
    for (size_t i = 0; i + 1 < chain.size(); ++i) {
        auto addresses = CCrl::GetCrlPoints(chain[i]);
        addresses.resize(std::min(addresses.size(), mostAddresses));
        for (const std::string& address : addresses) {
            if (address.starts_with("file:") || address.starts_with("FILE:")) continue;
            auto list = load(address);
            if (!list) continue;
            int64_t revoked = 0;
            const int found = CCrl::FindCertInCrl(chain[i], *list, revoked);
            if (found == 0 && !platform::RevocationList::read(*list)->clearsAt(when)) continue;
            // A negative result keeps the list but goes on to the next address; `judge` later
            // drops lists that are for nobody in the chain.
            const bool counts = found >= 0;
            lists.push_back(std::move(*list));
            if (counts) break;
        }
    }
    return lists;
}

uint32_t askResponder(const std::vector<Bytes>& chain, FileTime when, std::string address) {
    if (const auto own = CCrl::GetOcspPoints(chain[0]); address.empty() && !own.empty()) address = own[0];
    // This is asked first, so even a self-signed certificate gives noResponder when there is no
    // address.
    if (address.empty()) return CVerifyMsg::noResponder;
    if (CCertInfo::isSelfsigned(chain[0])) return 0;        // nobody could revoke it
    if (chain.size() < 2) return CVerifyMsg::undetermined;  // nobody to check the answer by
    constexpr std::chrono::seconds patience(10);
    // The answer is used as findings without translation, so the client must return bits of
    // CVerifyMsg::Finding.
    return static_cast<uint32_t>(COCSPClient(address, patience).Check(chain[0], chain[1], when));
}

}

uint32_t CVerifyMsg::CheckRevocation(const std::vector<Bytes>& chain, FileTime when, const Options& options) {
    uint32_t found = 0;
    const auto judge = [&](std::vector<Bytes> lists) {
        std::erase_if(lists, [&](const Bytes& list) {
            return std::ranges::none_of(
                chain, [&](const Bytes& certificate) { return CCrl::IsFor(certificate, list); });
        });
        // An empty set is what the call for storedLists passes, so without this test that source
        // would be asked even when it is not chosen.
        if (!lists.empty()) found |= judgeChain(chain[0], when, lists);
    };
    if (options.sources & storedLists) found |= judgeChain(chain[0], when, {});
    if (options.sources & ocsp)
        found |= askResponder(chain, when, options.location);
    else if (options.sources & distributionPoints)
        judge(fromDistributionPoints(chain, when));
    if (options.sources & listFolder) judge(CCrl::LoadFolder(options.location));
    const std::string scheme = options.location.substr(0, 7);
    const bool isLdap = scheme == "ldap://" || scheme == "LDAP://";
    const bool isHttp = scheme == "http://" || scheme == "HTTP://";
    if ((options.sources & listFromLdap && isLdap) || (options.sources & listFromHttp && isHttp))
        if (auto list = load(options.location)) judge({std::move(*list)});
    return found;
}

}
