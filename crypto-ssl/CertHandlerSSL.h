#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "crypto-ssl/CertInfoSSL.h"

namespace CordelCryptoSSL {

// Fields of certificates as users of keys in files and on cards know them.
class CCertHandler {
public:
    // By keyword, in any case: VERSION, SERIALNUMBER, FINGERPRINT, KEYUSAGE, USER, DISPLAYNAME, ISSUER,
    // VALIDFROM, VALIDUNTIL. Texts are in Windows-1252. Nothing for another keyword or no certificate.
    static std::optional<std::string> GetCertFieldX509(platform::ByteView certificate,
                                                       std::string_view keyword);
    static std::string GetSignatureAlgSSL(platform::ByteView certificate);  // "sha256WithRSAEncryption"
    // The same time as VALIDFROM and VALIDUNTIL: "Saturday, July 04, 2026, 12h 00min 00sec".
    static std::string GetNotBeforeSSL(platform::ByteView certificate);
    static std::string GetNotAfterSSL(platform::ByteView certificate);

    // The record of a certificate: one in a folder of keys, PREFIX.cert.pem beside PREFIX.key, one that is at
    // hand, or that of a message's first signer. Nothing without a certificate.
    static std::optional<CCertInfo> GetEntrySSL(const std::filesystem::path& folder,
                                                const std::string& prefix);
    static std::optional<CCertInfo> GetEntrySSL(platform::ByteView certificate);
    static std::optional<CCertInfo> GetCertFromPKCS7(platform::ByteView message);
};

}
