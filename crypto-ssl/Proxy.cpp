/*
 * Hands out the one proxy record of the process, which callers change in place.
 */
#include "crypto-ssl/Proxy.h"

#include "platform/Http.h"

namespace CordelCryptoSSL {

std::string Proxy::url() const {
    return active ? platform::proxyUrl(address, user, password) : "";
}

Proxy& proxy() {
    static Proxy settings;
    return settings;
}

}
