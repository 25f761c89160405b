#pragma once

#include <string>
#include <string_view>
#include <utility>

namespace CordelCrypto {

// The parts of an address: protocol://host:port/path
class URL {
public:
    URL(std::string protocol, std::string host, std::string path, int port)
        : m_protocol(std::move(protocol)), m_host(std::move(host)), m_path(std::move(path)), m_port(port) {}
    explicit URL(std::string_view uri);

    const std::string& getProtocol() const { return m_protocol; }
    const std::string& getHost() const { return m_host; }
    const std::string& getPath() const { return m_path; }  // from its first slash on
    int getPort() const { return m_port; }                 // 80 if the address names none
    bool hasError() const { return m_error; }              // no protocol, or no path

private:
    std::string m_protocol;
    std::string m_host;
    std::string m_path;
    int m_port = 0;
    bool m_error = false;
};

}  // namespace CordelCrypto
