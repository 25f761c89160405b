#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/Bytes.h"
#include "platform/Chain.h"
#include "platform/Time.h"

namespace CordelCrypto {

// Certificate revocation lists. Results are 0, or codes that end up in the result of a check: compare them
// as uint32_t.
class CCrl {
public:
    static constexpr int notLoaded = static_cast<int>(0x80000080);

    struct Access {
        std::string user, password;           // for LDAP; empty: anonymous
        std::string domain;                   // its controller answers for LDAP addresses without a host
        std::string proxy;                    // for HTTP; empty: the one of the process
        std::chrono::milliseconds timeout{};  // of an HTTP server that says nothing; 0: the usual one
    };
    // From a file://, http:// or ldap:// address; also PEM lists, which come out as DER.
    static int LoadCrl(const std::string& url, const Access& access, platform::Bytes& crl);

    static std::vector<platform::Bytes> LoadFolder(const std::string& folder);  // *.crl

    // The newest list in the stores "CA" and "ROOT" that this authority has signed.
    static int GetCrl(platform::ByteView authority, platform::Bytes& crl);

    // Whether the list is of the authority that issued this certificate, or of one that it names for lists.
    static bool IsFor(platform::ByteView certificate, platform::ByteView crl);

    // Whether this is a list that is valid now.
    static bool CheckCrlTime(platform::ByteView crl);

    // 1 and the time (seconds since 1970) for a revoked certificate, 0 for one that isn't, -1 when the list
    // is unreadable. One that doesn't count is as good as none: notLoaded. Beside one that the issuer hasn't
    // signed with the same key as the certificate, those count that the authorities have stored.
    static int FindCertInCrl(platform::ByteView certificate, platform::ByteView crl, int64_t& revocationTime,
                             const platform::Authorities& authorities = platform::storedAuthorities());

    static int FindCertInCrl(platform::ByteView certificate, platform::ByteView crl,
                             platform::FileTime& revocationTime);

    // 1 for a list that is restricted to some distribution points or kinds of certificates.
    static int GetCrlIdpNum(platform::ByteView crl);

    // Such restrictions, and lists of another authority than the certificate's, are not looked into: there
    // is never a text, and never a list (-1).
    static std::string GetCrlIdp(platform::ByteView, int) { return {}; }
    static int GetIndirectCrl(platform::ByteView, platform::Bytes&) { return -1; }

    // Where a certificate says its lists are, and who answers for it by OCSP over HTTP.
    static std::vector<std::string> GetCrlPoints(platform::ByteView certificate);
    static std::vector<std::string> GetOcspPoints(platform::ByteView certificate);
};

}
