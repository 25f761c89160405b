#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "crypto/OCSPClient.h"

namespace CordelCryptoSSL {

// Who tells whether a certificate was revoked: responders, and lists in a folder.
class CCrlSSL {
public:
    // A responder, asked with the time-out and through the proxy of this process. It may also have its
    // certificate from an authority that CCertInfo has taken in: many hang under another one than the
    // signers.
    static CordelCrypto::COCSPClient responder(std::string url);
    static void setTimeout(std::chrono::milliseconds timeout);  // 0: the usual one

    // The list that decides about the certificate, from a folder as "openssl rehash" names its files.
    static std::optional<platform::Bytes> sslGetCrl(platform::ByteView certificate,
                                                    const std::filesystem::path& folder);

    // 1 and the time (seconds since 1970) when the number of the certificate is on the list, 0 when it isn't,
    // -1 when unreadable. Whose list it is, is for the caller to know.
    static int FindCertInCrl(platform::ByteView certificate, platform::ByteView crl, int64_t& revocationTime);
};

}
