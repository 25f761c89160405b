/*
 * Counts and fetches the certificates of the store "MY", opened anew on each call. A store that
 * can't be opened counts as empty.
 */
#include "crypto/CertInfo.h"
#include "platform/Certificates.h"

namespace CordelCrypto {

int CCertInfo::GetNumCerts() {
    const auto store = platform::CertStore::open("MY");
    return store ? static_cast<int>(store->size()) : 0;
}

std::optional<platform::Bytes> CCertInfo::GetCertRaw(int position) {
    const auto store = platform::CertStore::open("MY");
    return store && position >= 0 ? store->cert(static_cast<size_t>(position)) : std::nullopt;
}

}  // namespace CordelCrypto
