#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <vector>

#include "platform/Bytes.h"
#include "platform/RevocationList.h"

struct x509_store_st;

namespace CordelCryptoSSL {

// Trusted authorities and their revocation lists, which come from elsewhere than the certificate store.
// Copies share them.
class TrustStore {
public:
    TrustStore();  // empty
    // A PEM file with authorities, and a folder with authorities and revocation lists, named as "openssl
    // rehash" does; its files are read when needed. Without one of them OpenSSL's own takes its place.
    // Nothing if the file can't be read.
    static std::optional<TrustStore> open(const std::filesystem::path& file,
                                          const std::filesystem::path& folder);

    bool add(platform::ByteView certificate);

    platform::Authorities authorities() const;

private:
    std::shared_ptr<x509_store_st> m_store;
};

}
