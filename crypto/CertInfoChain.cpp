/*
 * Climbs from a certificate to its issuers in the stores, checks single certificates, and hands
 * them to a receiver or to the desktop's viewer. The checks that rest on certFacts answer false
 * for a certificate it cannot read.
 */
#include "crypto/CertInfo.h"
#include "der/Asn1.h"
#include "platform/Chain.h"
#include "platform/Files.h"

namespace CordelCrypto {

namespace {

using platform::Bytes;
using platform::ByteView;
using platform::CertStore;

// Cross-certified authorities can form circles.
constexpr int maxChain = 32;

}

std::optional<Bytes> CCertInfo::GetNextChainCert(ByteView certificate, platform::FileTime when) {
    auto issuer = platform::findIssuer(certificate, when);
    return issuer ? std::optional(std::move(issuer->cert)) : std::nullopt;
}

// The list begins with the certificate itself, hence the minus one: a certificate, its authority
// and the root make 3 entries and the answer 2. The loop ends at 33 entries, so the answer is at
// most 32.
int CCertInfo::GetChainSize(ByteView certificate) {
    std::vector<Bytes> chain = {{certificate.begin(), certificate.end()}};
    while (std::ssize(chain) <= maxChain) {
        auto issuer = platform::findIssuer(chain.back(), platform::fileTimeNow(), {"ROOT", "CA"}, chain);
        if (!issuer) break;
        chain.push_back(std::move(issuer->cert));
    }
    return static_cast<int>(chain.size()) - 1;
}

bool CCertInfo::isSelfsigned(ByteView certificate) {
    const auto facts = platform::certFacts(certificate);
    return facts && facts->selfSigned;
}

// Both limits belong to the validity.
bool CCertInfo::isTimeNested(ByteView certificate, platform::FileTime time) {
    const auto facts = platform::certFacts(certificate);
    return facts && facts->notBefore <= time && time <= facts->notAfter;
}

bool CCertInfo::CheckCertSignature(ByteView certificate, ByteView issuer) {
    return platform::isSignedBy(certificate, issuer);
}

int CCertInfo::AddCertStoreCertsToSSLStore(CertStore::Place place,
                                           const std::function<bool(ByteView)>& receiver) {
    int taken = 0;
    for (const char* name : {"ROOT", "CA"}) {
        auto store = CertStore::open(name, place);
        // A store that does not open is passed over, and a refusal by the receiver does not end
        // the loop. A certificate that is in both stores is handed over twice.
        for (size_t i = 0; store && i < store->size(); ++i)
            if (auto certificate = store->cert(i); certificate && receiver(*certificate)) ++taken;
    }
    return taken;
}

bool CCertInfo::DisplayCert(ByteView certificate) {
    const platform::Path folder = platform::privateTempFolder();
    if (certificate.empty() || folder.empty()) return false;
    // It stays there: the viewer may read it long after it was started.
    const platform::Path file =
        folder / (CASN1::toHex(platform::digest(platform::HashAlg::sha1, certificate)) + ".cer");
    // The viewer is started only after the file has been written.
    return platform::writeFile(file, certificate) && platform::openWithViewer(file);
}

}
