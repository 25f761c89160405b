#include "apiext/src/ProxySettings.h"

#include <wx/uri.h>
#include <wx/utils.h>

#include <algorithm>

#include "apiext/src/Text.h"
#include "platform/Http.h"

namespace cordelapi::core {

namespace {

const char* const keywords[] = {"BOTH", "OPENSSL", "WINDOWS"};

}

wxString CProxySettings::encodeProxyType(int type) {
    return keywords[type >= BOTH && type <= WINDOWS ? type : BOTH];
}

int CProxySettings::decodeProxyType(const wxString& keyword) {
    const auto found = std::find_if(std::begin(keywords), std::end(keywords),
                                    [&](const char* k) { return keyword.IsSameAs(k, false); });
    return found == std::end(keywords) ? BOTH : int(found - keywords);
}

wxString CProxySettings::getUrl() const {
    return wxString::Format("%s:%d", getHost(), getPort());
}

wxString CProxySettings::getHttpUrl() const {
    return "http://" + getUrl();
}

std::string CProxySettings::getLoginUrl() const {
    return platform::proxyUrl(text::latin1(getUrl()), text::latin1(getUsername()),
                              text::latin1(getPassword()));
}

// Here the system's proxy is what the environment names, as for curl and most other programs.
bool CProxySettings::readDefaultWindowsProxySettings() {
    for (const char* variable : {"http_proxy", "HTTP_PROXY", "all_proxy", "ALL_PROXY"}) {
        wxString proxy;
        if (!wxGetEnv(variable, &proxy)) continue;
        const wxURI uri(proxy.Contains("://") ? proxy : "http://" + proxy);
        if (uri.GetServer().empty()) continue;
        long port = 0;
        uri.GetPort().ToLong(&port);
        setHost(uri.GetServer());
        setPort(int(port));
        return true;
    }
    return false;
}

}
