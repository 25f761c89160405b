#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/Bytes.h"

namespace CordelCryptoSSL {

// Fields of certificates as users of keys in files and on cards know them.
class CCertHandler {
public:
    // By keyword, in any case: VERSION, SERIALNUMBER, FINGERPRINT, KEYUSAGE, USER, DISPLAYNAME, ISSUER,
    // VALIDFROM, VALIDUNTIL. Texts are in Windows-1252. Nothing for another keyword or no certificate.
    static std::optional<std::string> GetCertFieldX509(platform::ByteView certificate,
                                                       std::string_view keyword);
};

}
