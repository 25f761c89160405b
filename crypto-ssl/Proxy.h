#pragma once

#include <string>

namespace CordelCryptoSSL {

// The proxy for what this library fetches. A setting of the process.
struct Proxy {
    bool active = false;
    std::string address;  // "host:port"
    std::string user, password;
    std::string userAgent;
    int options = 0;  // of the CONNECT request: 1 a line with the host, 2 the path; 0 both

    std::string url() const;  // with the login; empty when it isn't active
};
Proxy& proxy();

}
