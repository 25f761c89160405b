#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "platform/Bytes.h"
#include "platform/Chain.h"
#include "platform/Time.h"

namespace CordelCrypto {

// Asks an OCSP responder about one certificate.
class COCSPClient {
public:
    // Parts of the result of a check: compare them as uint32_t. 0 is a good certificate.
    static constexpr int revoked = static_cast<int>(0x80000004);
    static constexpr int revokedLater = static_cast<int>(0x80040000);  // than the signature was made
    static constexpr int noAnswer = static_cast<int>(0x80000200);      // or the responder is busy: ask again
    static constexpr int wrongAnswer = static_cast<int>(0x80000400);
    static constexpr int unknown = static_cast<int>(0x80000800);
    static constexpr int noResponder = static_cast<int>(0x80080000);  // the address is none

    COCSPClient(std::string url, std::chrono::milliseconds timeout, std::string proxy = {})
        : m_url(std::move(url)), m_timeout(timeout), m_proxy(std::move(proxy)) {}

    // Who else may answer, beside the issuer and those whom it has named for that.
    void setTrusted(std::function<bool(platform::ByteView responder)> trusted) {
        m_trusted = std::move(trusted);
    }

    // Whose revocation lists say that a responder has been revoked itself; else those of the stores.
    void setAuthorities(platform::Authorities authorities) { m_authorities = std::move(authorities); }

    // The proxy shall only connect, for somebody of this name.
    void setTunnel(std::string userAgent) { m_tunnelFor = std::move(userAgent); }

    // The nonce as an OCTET STRING within its extension, which strict responders want. Others have always got
    // the bare octets from here.
    void setNonceWrapped() { m_isNonceWrapped = true; }

    // With a signing time the answer must repeat the request's nonce, so that nobody can play an old one
    // again; without, responders that keep ready-made answers will do as well.
    int Check(platform::ByteView certificate, platform::ByteView issuer,
              std::optional<platform::FileTime> signingTime = {});

    const platform::Bytes& getResponse() const { return m_response; }  // whatever the result
    const platform::Bytes& getResponderCertificate() const { return m_responder; }
    int64_t getRevocationTime() const { return m_revocationTime; }  // seconds since 1970

private:
    std::string m_url;
    std::chrono::milliseconds m_timeout;
    std::string m_proxy;
    std::optional<std::string> m_tunnelFor;
    bool m_isNonceWrapped = false;
    std::function<bool(platform::ByteView)> m_trusted = [](platform::ByteView) { return false; };
    platform::Authorities m_authorities = platform::storedAuthorities();
    platform::Bytes m_response;
    platform::Bytes m_responder;
    int64_t m_revocationTime = 0;
};

}
