#include "crypto/CertInfo.h"
#include "crypto/Extension.h"
#include "crypto/PKCS7.h"
#include "platform/Certificates.h"
#include "platform/Cms.h"

namespace CordelCrypto {

using platform::Bytes;
using platform::ByteView;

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
        if (auto found = at ? store->cert(*at) : std::nullopt) return found;
    }
    return {};
}

int CPKCS7::GetCertChainSize(ByteView message) {
    const auto read = platform::readCms(message);
    const auto issuer = read && !read->signers.empty() ? FindCert(read->signers[0].id.issuer) : std::nullopt;
    return issuer ? 1 + CCertInfo::GetChainSize(*issuer) : 0;
}

bool CPKCS7::FindQualifiedSC(ByteView message) {
    const auto read = platform::readCms(message);
    if (!read || read->certificates.empty()) return false;
    return bool(CExtension::find(read->certificates[0], "1.3.6.1.5.5.7.1.3"));
}

}
