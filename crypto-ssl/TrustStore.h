#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <vector>

#include "platform/Bytes.h"
#include "platform/Time.h"

struct x509_store_st;

namespace CordelCryptoSSL {

// Trusted authorities and their revocation lists, which come from elsewhere than the certificate store.
// Copies share them.
class TrustStore {
public:
    TrustStore();  // empty
    // A PEM file with authorities, and a folder as in addFolder. Without one of them OpenSSL's own takes its
    // place. Nothing if the file can't be read.
    static std::optional<TrustStore> open(const std::filesystem::path& file,
                                          const std::filesystem::path& folder);

    bool add(platform::ByteView certificate);
    // With authorities and revocation lists, named as "openssl rehash" does. Its files are read when needed.
    void addFolder(const std::filesystem::path& folder);

    std::vector<platform::Bytes> named(platform::ByteView subject) const;

    // Of a renewed authority the certificate that is valid at this time. None for a self-signed certificate.
    std::optional<platform::Bytes> issuerOf(platform::ByteView certificate,
                                            platform::FileTime when = platform::fileTimeNow()) const;

    // From the certificate to its root. Nothing if no trusted root vouches for it. Periods of validity are
    // for the caller to judge; of a renewed authority the certificate is taken that is valid at this time, or
    // in the chain model when it issued the next one.
    std::optional<std::vector<platform::Bytes>> chainOf(platform::ByteView certificate,
                                                        platform::FileTime when,
                                                        bool chainModel = false) const;

    // The lists of the certificate's issuer, the newest first.
    std::vector<platform::Bytes> listsFor(platform::ByteView certificate) const;

private:
    std::shared_ptr<x509_store_st> m_store;
};

}
