#include "crypto/Smb.h"

#include <ldap.h>

namespace CordelCrypto {

void CSmb::setDC(std::string_view name) {
    if (name.starts_with("\\\\")) name.remove_prefix(2);
    m_dc = name;
}

void CSmb::ReadDC() {
    char* hosts = nullptr;
    if (ldap_domain2hostlist(m_domain.c_str(), &hosts) != LDAP_SUCCESS) return;
    const std::string_view all = hosts;
    setDC(all.substr(0, all.find(' ')));
    ldap_memfree(hosts);
}

}
