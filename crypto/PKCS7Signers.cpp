/*
 * Finds out who signed a message and which certificates go with him, from the message itself and
 * from the system's stores. GetSignerCertEx fetches the signer's certificate, on which his key and
 * its size build. GetCertChainSize starts from the issuer's name instead, which FindCert looks up
 * in the stores.
 */
#include <algorithm>
#include <map>

#include "crypto/CertInfo.h"
#include "crypto/Extension.h"
#include "crypto/PKCS7.h"
#include "platform/Certificates.h"
#include "platform/Cms.h"

namespace CordelCrypto {

using platform::Bytes;
using platform::ByteView;

std::vector<CPKCS7::SignedBy> CPKCS7::GetSigners(
    const platform::CmsMessage& message,
    const std::function<platform::FileTime(const platform::CmsSigner&)>& timeOf) {
    std::vector<SignedBy> signers;
    std::map<const uint8_t*, size_t> known;
    const auto certificates = platform::signerCertificates(message);
    for (size_t i = 0; i < certificates.size(); ++i) {
        const auto time = timeOf(message.signers[i]);
        // The address of the certificate's octets is the key: signers are one person when their
        // views start at the same octets. size() is the index that a new entry will get.
        const auto [at, isNew] = known.try_emplace(certificates[i].data(), signers.size());
        if (isNew) signers.push_back({certificates[i], time, time});
        // Taken only now, as push_back may move the entries. One person's times 500, 300 and 400
        // end as first 300 and last 500.
        SignedBy& signer = signers[at->second];
        signer.first = std::min(signer.first, time);
        signer.last = std::max(signer.last, time);
    }
    return signers;
}

Bytes CPKCS7::GetSignerCertEx(ByteView message, int signer) {
    const auto read = platform::readCms(message);
    if (!read || signer < 0) return {};
    const ByteView certificate = platform::signerCertificate(*read, static_cast<size_t>(signer));
    return {certificate.begin(), certificate.end()};
}

Bytes CPKCS7::GetSignerRSAKey(ByteView message, int signer) {
    const Bytes certificate = GetSignerCertEx(message, signer);
    const ByteView key = CCertInfo::getPublicKey(certificate);
    return {key.begin(), key.end()};
}

int CPKCS7::GetSignerRSAKeySize(ByteView message, int signer) {
    const auto facts = platform::certFacts(GetSignerCertEx(message, signer));
    return facts ? static_cast<int>(facts->signatureSize) : -1;
}

std::optional<Bytes> CPKCS7::FindCert(ByteView subject) {
    for (const char* name : {"ROOT", "CA"}) {
        const auto store = platform::CertStore::open(name);
        const auto at = store ? store->findSubject(subject) : std::nullopt;
        // A store that doesn't open or has no match passes the search on; a name in both is taken
        // from "ROOT".
        if (auto found = at ? store->cert(*at) : std::nullopt) return found;
    }
    return {};
}

int CPKCS7::GetCertChainSize(ByteView message) {
    const auto read = platform::readCms(message);
    const auto issuer = read && !read->signers.empty() ? FindCert(read->signers[0].id.issuer) : std::nullopt;
    // The issuer itself is the 1: if GetChainSize gives 2 for it, the result is 3.
    return issuer ? 1 + CCertInfo::GetChainSize(*issuer) : 0;
}

bool CPKCS7::FindQualifiedSC(ByteView message) {
    const auto read = platform::readCms(message);
    if (!read || read->certificates.empty()) return false;
    return bool(CExtension::find(read->certificates[0], "1.3.6.1.5.5.7.1.3"));
}

}
