#pragma once

#include <wx/object.h>
#include <wx/string.h>

namespace cordelapi::core {

// The HTTP proxy on the way to time-stamp, OCSP and CRL servers.
class CProxySettings : public wxObject {
public:
    // Which of the two flat signing APIs uses the proxy.
    enum Type { BOTH = 0, OPENSSL = 1, WINDOWS = 2 };

    CProxySettings() = default;
    explicit CProxySettings(const CProxySettings* other) {
        if (other) *this = *other;
    }

    bool isActivated() const { return m_activated; }
    void setActivated(bool activated) { m_activated = activated; }
    wxString getHost() const { return m_host; }
    void setHost(const wxString& host) { m_host = host; }
    int getPort() const { return m_port; }
    void setPort(int port) { m_port = port; }
    wxString getUsername() const { return m_username; }
    void setUsername(const wxString& name) { m_username = name; }
    wxString getPassword() const { return m_password; }
    void setPassword(const wxString& password) { m_password = password; }
    wxString getUseragent() const { return m_useragent; }
    void setUseragent(const wxString& agent) { m_useragent = agent; }

    int getProxyType() const { return m_type; }
    void setProxyType(int type) { m_type = type; }
    static wxString encodeProxyType(int type);
    static int decodeProxyType(const wxString& keyword);
    wxString getProxyTypeEncoded() const { return encodeProxyType(m_type); }
    void setProxyTypeDecoded(const wxString& keyword) { m_type = decodeProxyType(keyword); }
    bool isForWindows() const { return m_type != OPENSSL; }
    bool isForOpenSSL() const { return m_type != WINDOWS; }

    // Bits that the SSL flavour alone gives a meaning.
    int getProxyOptions() const { return m_options; }
    void setProxyOptions(int options) { m_options = options; }
    void addProxyOption(int bits) { m_options |= bits; }
    void removeProxyOption(int bits) { m_options &= ~bits; }
    bool hasProxyOption(int bits) const { return (m_options & bits) == bits; }
    void updateProxyOption(int bits, bool on) { on ? addProxyOption(bits) : removeProxyOption(bits); }

    wxString getUrl() const;      // host:port
    wxString getHttpUrl() const;  // http://host:port

    static bool supportsUserAgent() { return true; }
    static bool supportsUsernamePassword() { return true; }

    // Takes host and port from the system's proxy; false when there is none.
    bool readDefaultWindowsProxySettings();

private:
    bool m_activated = false;
    wxString m_host;
    int m_port = 0;
    wxString m_username;
    wxString m_password;
    int m_type = BOTH;
    wxString m_useragent;
    int m_options = 0;
};

}
