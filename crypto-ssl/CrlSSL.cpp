/*
 * Sets up responders from the settings of the process, and looks certificates up in revocation
 * lists. The authorities come from CCertInfo, whose store is shared, so what was taken in there
 * decides what a responder gets.
 */
#include "crypto-ssl/CrlSSL.h"

#include <atomic>

#include "crypto-ssl/CertInfoSSL.h"
#include "crypto-ssl/Proxy.h"
#include "platform/RevocationList.h"
#include "platform/Ssl.h"

namespace CordelCryptoSSL {

namespace {

using platform::Bytes;
using platform::ByteView;
namespace ssl = platform::ssl;

// Read when a responder is made; a later change reaches only those made after it. Atomic, as other
// threads may set it meanwhile.
std::atomic<std::chrono::milliseconds> configuredTimeout{std::chrono::milliseconds(0)};

}

CordelCrypto::COCSPClient CCrlSSL::responder(std::string url) {
    CordelCrypto::COCSPClient client(std::move(url), configuredTimeout, proxy().url());
    if (proxy().active) client.setTunnel(proxy().userAgent);
    client.setNonceWrapped();
    client.setTrusted(CCertInfo::isTrusted);
    client.setAuthorities(CCertInfo::authorities());
    return client;
}

void CCrlSSL::setTimeout(std::chrono::milliseconds timeout) {
    configuredTimeout = timeout;
}

std::optional<Bytes> CCrlSSL::sslGetCrl(ByteView certificate, const std::filesystem::path& folder) {
    Bytes found;
    // Naming a folder also takes it in, in place of the authorities held before.
    const auto revocation = platform::revocationOf(certificate, CCertInfo::authorities(folder), &found);
    return revocation.isKnown ? std::optional(std::move(found)) : std::nullopt;
}

int CCrlSSL::FindCertInCrl(ByteView certificate, ByteView crl, int64_t& revocationTime) {
    const auto subject = ssl::cert(certificate);
    const auto list = ssl::decode<X509_CRL, X509_CRL_free, d2i_X509_CRL>(crl);
    if (!subject || !list) return -1;
    X509_REVOKED* entry = nullptr;
    // OpenSSL gives 2 for an entry that lifts a revocation, so that counts as not revoked, and the
    // time stays untouched.
    if (X509_CRL_get0_by_serial(list.get(), &entry, X509_get0_serialNumber(subject.get())) != 1) return 0;
    revocationTime = platform::toSeconds(ssl::fileTime(X509_REVOKED_get0_revocationDate(entry)));
    return 1;
}

}
