/*
 * Reads a single attribute value in one go: prepare a connection, bind if a user is named, search
 * exactly one entry, copy the value and close. One result code runs through bind and search, and
 * its text ends up in the caller's error string instead of an exception.
 */
#include "crypto/LdapClient.h"

#include <ldap.h>

#include <memory>

namespace CordelCrypto {

namespace {

struct Unbind {
    void operator()(LDAP* connection) const { ldap_unbind_ext_s(connection, nullptr, nullptr); }
};
struct FreeMessage {
    void operator()(LDAPMessage* message) const { ldap_msgfree(message); }
};

// Each value overwrites the one before, across attributes and entries, so the last one in the
// order of the reply remains. No values at all give empty bytes.
platform::Bytes lastValue(LDAP* connection, LDAPMessage* result) {
    platform::Bytes last;
    for (auto* entry = ldap_first_entry(connection, result); entry;
         entry = ldap_next_entry(connection, entry)) {
        BerElement* walk = nullptr;
        for (char* name = ldap_first_attribute(connection, entry, &walk); name;
             name = ldap_next_attribute(connection, entry, walk)) {
            berval** values = ldap_get_values_len(connection, entry, name);
            for (int i = 0; values && values[i]; ++i)
                last.assign(values[i]->bv_val, values[i]->bv_val + values[i]->bv_len);
            ldap_value_free_len(values);
            ldap_memfree(name);
        }
        ber_free(walk, 0);
    }
    return last;
}

}

platform::Bytes readLdap(const LdapQuery& query, std::string& error) {
    LDAP* opened = nullptr;
    // A port in the host simply becomes part of the address. Nothing is sent yet; an unreachable
    // server shows up at the bind or the search.
    int code = ldap_initialize(&opened, ("ldap://" + query.host).c_str());
    if (code != LDAP_SUCCESS) {
        error = ldap_err2string(code);
        return {};
    }
    // Declared before result and therefore destroyed after it: the message is freed first, then
    // the connection closed.
    std::unique_ptr<LDAP, Unbind> connection(opened);
    const int version = LDAP_VERSION3;
    const timeval limit{5, 0};
    ldap_set_option(opened, LDAP_OPT_PROTOCOL_VERSION, &version);
    ldap_set_option(opened, LDAP_OPT_NETWORK_TIMEOUT, &limit);
    ldap_set_option(opened, LDAP_OPT_TIMEOUT, &limit);
    ldap_set_option(opened, LDAP_OPT_REFERRALS, LDAP_OPT_OFF);

    // Without a user no bind is sent; version 3 lets a client search anonymously without one.
    if (!query.user.empty()) {
        std::string password = query.password;
        berval credentials{password.size(), password.data()};
        code = ldap_sasl_bind_s(opened, query.user.c_str(), LDAP_SASL_SIMPLE, &credentials, nullptr, nullptr,
                                nullptr);
    }
    LDAPMessage* found = nullptr;
    // After a failed bind the search is skipped, and the code of the bind reaches the check below.
    if (code == LDAP_SUCCESS) {
        std::string attribute = query.attribute;
        char* attributes[] = {attribute.data(), nullptr};
        timeval wait = limit;
        code = ldap_search_ext_s(opened, query.entry.c_str(), LDAP_SCOPE_BASE, "(objectclass=*)", attributes,
                                 0, nullptr, nullptr, &wait, 0, &found);
    }
    // Owned before the check, since a failed search may bring a message as well.
    std::unique_ptr<LDAPMessage, FreeMessage> result(found);
    if (code != LDAP_SUCCESS) {
        // Written only on failure. An entry without the attribute counts as success: empty bytes,
        // with error left as the caller passed it.
        error = ldap_err2string(code);
        return {};
    }
    return lastValue(opened, found);
}

}
