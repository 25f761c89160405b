#include <algorithm>

#include "crypto/CertInfo.h"

namespace CordelCrypto {

namespace {

using platform::Bytes;
using platform::ByteView;
using platform::CertStore;
using platform::Issuer;

// Cross-certified authorities can form circles.
constexpr int maxChain = 32;

bool isSelfSigned(ByteView certificate) {
    auto facts = platform::certFacts(certificate);
    return facts && facts->selfSigned;
}

}

std::optional<Bytes> CCertInfo::GetNextChainCert(ByteView certificate) {
    const auto wantedKey = GetCertAuthorityKeyIndentifier(certificate);
    for (const char* name : {"ROOT", "CA"}) {
        auto store = CertStore::open(name);
        if (!store) continue;
        for (size_t from = 0;;) {
            auto issuer = store->issuerOf(certificate, from);
            if (issuer.how == Issuer::selfSigned) return {};
            if (issuer.how == Issuer::none) break;
            from = issuer.position + 1;
            auto candidate = store->cert(issuer.position);
            if (!candidate) continue;
            // Certificates without key identifiers match by their names alone.
            auto key = GetCertSubjectKeyIndentifier(*candidate);
            if (!key.empty() && !wantedKey.empty() && key != wantedKey) continue;
            if (std::string_view(name) == "CA" && isSelfSigned(*candidate)) continue;
            return candidate;
        }
    }
    return {};
}

int CCertInfo::GetChainSize(ByteView certificate) {
    std::vector<Bytes> chain;
    auto issuer = GetNextChainCert(certificate);
    while (issuer && std::ssize(chain) < maxChain &&
           std::find(chain.begin(), chain.end(), *issuer) == chain.end()) {
        chain.push_back(std::move(*issuer));
        issuer = GetNextChainCert(chain.back());
    }
    return static_cast<int>(chain.size());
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

}
