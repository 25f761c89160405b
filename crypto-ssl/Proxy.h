#pragma once

#include <string>

namespace CordelCryptoSSL {

// The proxy for what this library fetches. A setting of the process.
struct Proxy {
    bool active = false;
    std::string address;  // "host:port"
    std::string user, password;
    std::string userAgent;

    std::string url() const;  // with the login; empty when it isn't active
};
Proxy& proxy();

}
