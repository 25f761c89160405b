/*
 * Queries a directory server through libldap and copies the results into plain LDAPEntry values,
 * so that callers hold none of the library's memory. The constructor sets up the connection and
 * settles the protocol version with a first search of the root entry. Search logs in anonymously
 * if no login has succeeded yet, then leaves the query to Find, whose result readEntries and
 * readAttributes copy. Failed library calls for opening, login and search surface as
 * LDAPException.
 */
#include "crypto/LDAPClient.h"

#include <algorithm>

#include "platform/Log.h"

namespace CordelCrypto {

namespace {

const platform::Logger logger("CordelCrypto.LDAPClient");

// A server that doesn't answer must not hold up a check for longer.
constexpr timeval networkLimit{5, 0};

struct FreeMessage {
    void operator()(LDAPMessage* message) const { ldap_msgfree(message); }
};

// Copies a string that the library allocated and frees the original, so the caller must not use
// the pointer afterwards. Null gives an empty string.
std::string take(char* text) {
    std::string copy = text ? text : "";
    ldap_memfree(text);
    return copy;
}

// Copies the attributes of one entry; the library keeps its position between two of them in walk.
std::vector<LDAPAttribute> readAttributes(LDAP* connection, LDAPMessage* entry) {
    std::vector<LDAPAttribute> attributes;
    BerElement* walk = nullptr;
    for (char* name = ldap_first_attribute(connection, entry, &walk); name;
         name = ldap_next_attribute(connection, entry, walk)) {
        berval** values = ldap_get_values_len(connection, entry, name);
        auto& attribute = attributes.emplace_back();
        // The array ends with a null pointer, and there may be no array, as when only names were
        // asked for: the attribute then stays without values. bv_len gives the length, since
        // values may be binary and contain zero octets.
        for (int i = 0; values && values[i]; ++i)
            attribute.values.emplace_back(values[i]->bv_val, values[i]->bv_val + values[i]->bv_len);
        ldap_value_free_len(values);
        // Frees name, so it has to come after the values have been fetched by it.
        attribute.name = take(name);
    }
    // The 0 keeps the underlying buffer, which belongs to the message and is freed with it.
    ber_free(walk, 0);
    return attributes;
}

std::vector<LDAPEntry> readEntries(LDAP* connection, LDAPMessage* result) {
    std::vector<LDAPEntry> entries;
    // The entries are positions within result and are not freed one by one; result must outlive
    // the loop.
    for (auto* entry = ldap_first_entry(connection, result); entry;
         entry = ldap_next_entry(connection, entry))
        entries.push_back({take(ldap_get_dn(connection, entry)), readAttributes(connection, entry)});
    return entries;
}

}

// With noTypes "cn=Test CA,o=test" gives "Test CA" and "test". A name that the library can't parse
// gives null and so an empty list.
std::vector<std::string> LDAPEntry::GetExplodedDN(bool noTypes) const {
    std::vector<std::string> parts;
    char** exploded = ldap_explode_dn(dn.c_str(), noTypes);
    for (char** part = exploded; part && *part; ++part) parts.emplace_back(*part);
    ldap_memvfree(reinterpret_cast<void**>(exploded));
    return parts;
}

std::string LDAPEntry::GetUFN() const {
    return take(ldap_dn2ufn(dn.c_str()));
}

LDAPClient::LDAPClient(const std::string& host, int port) {
    const platform::LogScope scope(logger, "LDAPClient::LDAPClient");
    const std::string used = std::to_string(port ? port : defaultPort);
    LDAP* connection = nullptr;
    // This only parses the address and prepares a handle. A server that can't be reached shows up
    // at the first request, in IsVersion2.
    if (ldap_initialize(&connection, ("ldap://" + host + ":" + used).c_str()) != LDAP_SUCCESS)
        throw LDAPException("Cannot connect the server " + host + " on port " + used);
    // Owned from here on, so the connection is closed even if IsVersion2 throws out of the
    // constructor.
    m_connection.reset(connection);
    // The limits must be set before IsVersion2 sends its search, which brings none of its own.
    ldap_set_option(connection, LDAP_OPT_NETWORK_TIMEOUT, &networkLimit);
    ldap_set_option(connection, LDAP_OPT_TIMEOUT, &networkLimit);
    // Otherwise the library would follow referrals to other servers by itself.
    ldap_set_option(connection, LDAP_OPT_REFERRALS, LDAP_OPT_OFF);
    // IsVersion2 leaves the handle at version 3, so only the older version needs setting here.
    if (const int version = LDAP_VERSION2; IsVersion2())
        ldap_set_option(connection, LDAP_OPT_PROTOCOL_VERSION, &version);
}

// Servers list their versions in the root entry, which is for everybody. Asked in version 3, since most
// refuse to talk in version 2; those that hide the entry are taken for modern ones.
bool LDAPClient::IsVersion2() {
    const int version = LDAP_VERSION3;
    ldap_set_option(m_connection.get(), LDAP_OPT_PROTOCOL_VERSION, &version);
    try {
        // Find instead of Search, which would log in first, before the version is settled. The
        // empty base with base scope addresses the root entry.
        const auto root = Find("", LDAP_SCOPE_BASE, {}, {"supportedLDAPVersion"}, false, {});
        // Version 2 takes evidence: values "2" alone give true, "2" and "3" give false, and so
        // does a missing entry or attribute.
        return !root.empty() && !root[0].attributes.empty() &&
               std::ranges::none_of(root[0].attributes[0].values,
                                    [](const auto& value) { return platform::textOf(value) == "3"; });
    } catch (const LDAPException& e) {
        logger.debug(e.what());
        int code = LDAP_SUCCESS;
        // The exception carries only text, so the code is read back from the handle.
        ldap_get_option(m_connection.get(), LDAP_OPT_RESULT_CODE, &code);
        if (code == LDAP_SERVER_DOWN || code == LDAP_TIMEOUT) throw;  // once is enough to wait for it
        return false;
    }
}

void LDAPClient::Login(const std::string& user, const std::string& password) {
    // berval wants a writable pointer, hence the copy.
    std::string secret = password;
    berval credentials{secret.size(), secret.data()};
    const int code = ldap_sasl_bind_s(m_connection.get(), user.c_str(), LDAP_SASL_SIMPLE, &credentials,
                                      nullptr, nullptr, nullptr);
    if (code != LDAP_SUCCESS)
        throw LDAPException("Could not login (User: " + (user.empty() ? "Unknown" : user) +
                            "): " + ldap_err2string(code));
    // Set only after success: if the first login fails, a later Search still tries an anonymous
    // one.
    m_bound = true;
}

std::vector<LDAPEntry> LDAPClient::Search(const std::string& base, int scope, const std::string& filter,
                                          std::vector<std::string> attributes, bool attributeNamesOnly,
                                          std::chrono::milliseconds limit) {
    const platform::LogScope log(logger, "LDAPClient::Search");
    if (!m_bound) Login({}, {});
    return Find(base, scope, filter, std::move(attributes), attributeNamesOnly, limit);
}

std::vector<LDAPEntry> LDAPClient::Find(const std::string& base, int scope, const std::string& filter,
                                        std::vector<std::string> attributes, bool attributeNamesOnly,
                                        std::chrono::milliseconds limit) {
    // The library wants a null-terminated array of writable strings. The pointers lead into
    // attributes, which must stay unchanged until the search is over.
    std::vector<char*> names;
    for (auto& attribute : attributes) names.push_back(attribute.data());
    names.push_back(nullptr);
    // Splits into seconds and microseconds: 2500 ms become 2 s and 500000 µs.
    timeval wait{limit.count() / 1000, limit.count() % 1000 * 1000};
    LDAPMessage* found = nullptr;
    // Null for the attributes asks for all of them. A limit of 0 passes no time either, which
    // leaves LDAP_OPT_TIMEOUT in force.
    const int code = ldap_search_ext_s(m_connection.get(), base.c_str(), scope,
                                       filter.empty() ? "(objectclass=*)" : filter.c_str(),
                                       attributes.empty() ? nullptr : names.data(), attributeNamesOnly,
                                       nullptr, nullptr, limit.count() ? &wait : nullptr, 0, &found);
    // A failed search can bring a message too, so it is owned before the code is checked and freed
    // when the exception leaves.
    const std::unique_ptr<LDAPMessage, FreeMessage> result(found);
    if (code != LDAP_SUCCESS)
        throw LDAPException("Error while searching '" + base + "': " + ldap_err2string(code));
    return readEntries(m_connection.get(), found);
}

}
