#include "crypto-ssl/Proxy.h"

#include <cctype>

#include "der/Asn1.h"

namespace CordelCryptoSSL {

namespace {

std::string escaped(const std::string& text) {
    std::string result;
    for (const char c : text) {
        const auto octet = static_cast<uint8_t>(c);
        if (octet < 0x80 && std::isalnum(octet))
            result += c;
        else
            result += '%' + CASN1::toHex({&octet, 1});
    }
    return result;
}

}

std::string Proxy::url() const {
    if (!active) return {};
    return "http://" + (user.empty() ? "" : escaped(user) + ':' + escaped(password) + '@') + address;
}

Proxy& proxy() {
    static Proxy settings;
    return settings;
}

}
