#pragma once

#include <filesystem>
#include <optional>

#include "crypto/CertInfo.h"

namespace CordelCryptoSSL {

// Certificates judged by a folder of trusted authorities instead of the certificate store. Their fields read
// the same.
class CCertInfo : public CordelCrypto::CCertInfo {
public:
    // Takes in the authorities of a folder, *.crt, *.pem, *.der and *.cer, in place of all that was taken in
    // before. Gives how many: none when the folder is known already and has not changed since.
    static int InitSSL_CAStore(const std::filesystem::path& folder);
    static int CountSSL_CAStore(const std::filesystem::path& folder);  // reads only
    // Stays until another folder is taken in.
    static bool AddCertToSSL_CAStore(platform::ByteView certificate);
    static void CleanUpSSL_CAStore();

    // The first certificate of a PEM or DER file.
    static std::optional<platform::Bytes> ReadX509(const std::filesystem::path& file);

    // The issuer of a certificate in the folder; none for a self-signed one.
    static std::optional<platform::Bytes> sslGetNextChainCert(platform::ByteView certificate,
                                                              const std::filesystem::path& folder);
    static int sslGetChainSize(platform::ByteView certificate, const std::filesystem::path& folder);

    // Whether a root that was taken in vouches for a certificate, and all on the way to it are valid now.
    static bool isTrusted(platform::ByteView certificate);
};

}
