#pragma once

#include <wx/object.h>

#include "apiext/src/Setting.h"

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

    static wxString encodeProxyType(int type);
    static int decodeProxyType(const wxString& keyword);
    wxString getProxyTypeEncoded() const { return encodeProxyType(getProxyType()); }
    void setProxyTypeDecoded(const wxString& keyword) { setProxyType(decodeProxyType(keyword)); }
    bool isForWindows() const { return getProxyType() != OPENSSL; }
    bool isForOpenSSL() const { return getProxyType() != WINDOWS; }

    void addProxyOption(int bits) { setProxyOptions(getProxyOptions() | bits); }
    void removeProxyOption(int bits) { setProxyOptions(getProxyOptions() & ~bits); }
    bool hasProxyOption(int bits) const { return (getProxyOptions() & bits) == bits; }
    void updateProxyOption(int bits, bool on) { on ? addProxyOption(bits) : removeProxyOption(bits); }

    wxString getUrl() const;          // host:port
    wxString getHttpUrl() const;      // http://host:port
    std::string getLoginUrl() const;  // http://user:password@host:port

    static bool supportsUserAgent() { return true; }
    static bool supportsUsernamePassword() { return true; }

    // Takes host and port from the system's proxy; false when there is none.
    bool readDefaultWindowsProxySettings();

    CONFIG_SETTING(bool, isActivated, setActivated, false);
    CONFIG_SETTING(wxString, getHost, setHost);
    CONFIG_SETTING(int, getPort, setPort, 0);
    CONFIG_SETTING(wxString, getUsername, setUsername);
    CONFIG_SETTING(wxString, getPassword, setPassword);
    CONFIG_SETTING(wxString, getUseragent, setUseragent);
    CONFIG_SETTING(int, getProxyType, setProxyType, BOTH);
    CONFIG_SETTING(int, getProxyOptions, setProxyOptions, 0);  // bits, kept for callers
};

}
