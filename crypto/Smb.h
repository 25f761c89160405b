#pragma once

#include <string>
#include <string_view>
#include <utility>

namespace CordelCrypto {

// A domain and its controller, which also holds the domain's directory.
class CSmb {
public:
    void setDomain(std::string domain) { m_domain = std::move(domain); }
    void setDC(std::string_view name);  // with or without leading backslashes
    void setUser(std::string user) { m_user = std::move(user); }

    const std::string& getDomain() const { return m_domain; }
    const std::string& getDC() const { return m_dc; }  // "host" or "host:port"
    const std::string& getUser() const { return m_user; }

    // Asks the name servers for the controller of the domain, or of the computer's own one if none is set.
    // Without an answer the known controller stays.
    void ReadDC();

    // The user becomes the one this program runs as, without his domain.
    void AcquireUser();

private:
    std::string m_domain, m_dc, m_user;
};

}
