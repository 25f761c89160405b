#pragma once

#include <ldap.h>

#include <chrono>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/Bytes.h"

namespace CordelCrypto {

struct LDAPException : std::runtime_error {
    using std::runtime_error::runtime_error;
};

struct LDAPAttribute {
    std::string name;
    std::vector<platform::Bytes> values;
};

struct LDAPEntry {
    std::string dn;
    std::vector<LDAPAttribute> attributes;

    std::vector<std::string> GetExplodedDN(bool noTypes) const;  // its parts: "cn=Test CA" or "Test CA"
    std::string GetUFN() const;                                  // "Test CA, test"
};

// A connection to a directory server. Throws LDAPException for whatever fails.
class LDAPClient {
public:
    static constexpr int defaultPort = 389;

    // Speaks version 3, or 2 with a server that knows no other. Port 0 is the default one.
    explicit LDAPClient(const std::string& host, int port = defaultPort);

    void Login(const std::string& user, const std::string& password);  // both empty: anonymous

    // Logs in anonymously if nobody has yet. No attributes: all of them.
    std::vector<LDAPEntry> Search(const std::string& base, int scope, const std::string& filter,
                                  std::vector<std::string> attributes, bool attributeNamesOnly,
                                  std::chrono::milliseconds limit);

private:
    struct Unbind {
        void operator()(LDAP* connection) const { ldap_unbind_ext_s(connection, nullptr, nullptr); }
    };
    bool IsVersion2();
    std::vector<LDAPEntry> Find(const std::string& base, int scope, const std::string& filter,
                                std::vector<std::string> attributes, bool attributeNamesOnly,
                                std::chrono::milliseconds limit);

    std::unique_ptr<LDAP, Unbind> m_connection;
    bool m_bound = false;
};

}
