/*
 * Splits an address from left to right at fixed marks, without checking or decoding the parts;
 * when "://" is missing, they all keep their defaults.
 */
#include "crypto/Url.h"

#include <charconv>

namespace CordelCrypto {

URL::URL(std::string_view uri) {
    constexpr std::string_view separator = "://";
    const size_t protocolEnd = uri.find(separator);
    m_error = protocolEnd == uri.npos;
    if (m_error) return;
    m_protocol = uri.substr(0, protocolEnd);

    const std::string_view rest = uri.substr(protocolEnd + separator.size());
    const size_t slash = rest.find('/');
    const std::string_view authority = rest.substr(0, slash);
    const size_t colon = authority.find(':');
    m_host = authority.substr(0, colon);
    m_port = colon == authority.npos ? 80 : 0;
    // from_chars leaves the 0 in place when there are no digits or too many: "h:8443/a" gives
    // 8443, "h:/a" gives 0.
    if (colon != authority.npos)
        std::from_chars(authority.data() + colon + 1, authority.data() + authority.size(), m_port);
    m_error = slash == rest.npos;
    if (!m_error) m_path = rest.substr(slash);
}

}  // namespace CordelCrypto
