#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "platform/Bytes.h"

namespace CordelCrypto {

/// Asks an OCSP responder about one certificate.
class COCSPClient {
public:
    // Parts of the result of a check: compare them as uint32_t. 0 is a good certificate.
    static constexpr int revoked = static_cast<int>(0x80000004);
    static constexpr int noAnswer = static_cast<int>(0x80000200);
    static constexpr int wrongAnswer = static_cast<int>(0x80000400);
    static constexpr int unknown = static_cast<int>(0x80000800);

    COCSPClient(std::string url, std::chrono::milliseconds timeout, std::string proxy = {})
        : m_url(std::move(url)), m_timeout(timeout), m_proxy(std::move(proxy)) {}

    int Check(platform::ByteView certificate, platform::ByteView issuer);

    const platform::Bytes& getResponse() const { return m_response; }  // whatever the result
    const platform::Bytes& getResponderCertificate() const { return m_responder; }
    int64_t getRevocationTime() const { return m_revocationTime; }  // seconds since 1970

private:
    std::string m_url;
    std::chrono::milliseconds m_timeout;
    std::string m_proxy;
    platform::Bytes m_response;
    platform::Bytes m_responder;
    int64_t m_revocationTime = 0;
};

}
