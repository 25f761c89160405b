/*
 * Finds a domain's controller through DNS and the current user in the system's user database. A
 * domain other than the computer's own must be set before ReadDC().
 */
#include "crypto/Smb.h"

#include <ldap.h>
#include <pwd.h>
#include <resolv.h>
#include <unistd.h>

#include <array>

namespace CordelCrypto {

namespace {

std::string ownDomain() {
    struct __res_state resolver {};
    if (res_ninit(&resolver) != 0) return {};
    std::string domain = resolver.dnsrch[0] ? resolver.dnsrch[0] : "";
    res_nclose(&resolver);
    return domain;
}

}

void CSmb::setDC(std::string_view name) {
    if (name.starts_with("\\\\")) name.remove_prefix(2);
    m_dc = name;
}

void CSmb::ReadDC() {
    const std::string domain = m_domain.empty() ? ownDomain() : m_domain;
    char* hosts = nullptr;
    if (domain.empty() || ldap_domain2hostlist(domain.c_str(), &hosts) != LDAP_SUCCESS) return;
    const std::string_view all = hosts;
    // The list is separated by blanks: "a:389 b:389" gives "a:389". setDC() copies it, so the list
    // may be freed afterwards.
    setDC(all.substr(0, all.find(' ')));
    ldap_memfree(hosts);
}

void CSmb::AcquireUser() {
    passwd entry{};
    passwd* found = nullptr;
    std::array<char, 4096> buffer;
    getpwuid_r(geteuid(), &entry, buffer.data(), buffer.size(), &found);
    const std::string_view account = found ? found->pw_name : "";
    // Without a backslash rfind() gives npos, and npos + 1 is 0, so the whole name stays.
    m_user = account.substr(account.rfind('\\') + 1);  // "DOMAIN\user"
}

}
