#include <algorithm>

#include "crypto/CertInfo.h"
#include "der/Asn1.h"
#include "platform/Files.h"

namespace CordelCrypto {

namespace {

using platform::Bytes;
using platform::ByteView;
using platform::CertStore;
using platform::Issuer;

// Cross-certified authorities can form circles.
constexpr int maxChain = 32;

}

std::optional<Bytes> CCertInfo::GetIssuerCertificate(ByteView certificate,
                                                     std::initializer_list<const char*> stores,
                                                     const std::vector<Bytes>& except) {
    const auto wantedKey = GetCertAuthorityKeyIndentifier(certificate);
    for (const char* name : stores) {
        auto store = CertStore::open(name);
        for (size_t from = 0; store;) {
            auto issuer = store->issuerOf(certificate, from);
            if (issuer.how == Issuer::selfSigned) return {};
            if (issuer.how == Issuer::none) break;
            from = issuer.position + 1;
            auto candidate = store->cert(issuer.position);
            if (!candidate || std::ranges::find(except, *candidate) != except.end()) continue;
            // A signer who is trusted is no authority for others.
            if (const auto facts = platform::certFacts(*candidate); !facts || !facts->authority) continue;
            // Certificates without key identifiers match by their names alone.
            auto key = GetCertSubjectKeyIndentifier(*candidate);
            if (key.empty() || wantedKey.empty() || key == wantedKey) return candidate;
        }
    }
    return {};
}

std::optional<Bytes> CCertInfo::GetNextChainCert(ByteView certificate) {
    return GetIssuerCertificate(certificate, {"ROOT", "CA"});
}

int CCertInfo::GetChainSize(ByteView certificate) {
    std::vector<Bytes> chain = {{certificate.begin(), certificate.end()}};
    while (std::ssize(chain) <= maxChain) {
        auto issuer = GetIssuerCertificate(chain.back(), {"ROOT", "CA"}, chain);
        if (!issuer) break;
        chain.push_back(std::move(*issuer));
    }
    return static_cast<int>(chain.size()) - 1;
}

bool CCertInfo::isSelfsigned(ByteView certificate) {
    const auto facts = platform::certFacts(certificate);
    return facts && facts->selfSigned;
}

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
    return platform::writeFile(file, certificate) && platform::openWithViewer(file);
}

}
