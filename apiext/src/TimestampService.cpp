/*
 * Sends a SHA-1 value to a time-stamp server over HTTP or HTTPS as soon as the service object is
 * constructed.
 */
#include "apiext/src/TimestampService.h"

#include <wx/uri.h>

#include "apiext/src/Text.h"

namespace cordelapi::timestamp {

entities::URL::URL(const wxString& uri) {
    const wxURI parts(uri);
    m_scheme = parts.GetScheme();
    m_host = parts.GetServer();
    m_path = parts.GetPath().Mid(1) + (parts.HasQuery() ? "?" + parts.GetQuery() : wxString());
    unsigned long port = 0;
    parts.GetPort().ToULong(&port);
    // A port that is missing, unreadable or 0 becomes 443 for https in any case, and 80 for every
    // other scheme.
    m_port = port ? int(port) : m_scheme.IsSameAs("https", false) ? 443 : 80;
}

wxString entities::URL::getText() const {
    return wxString::Format("%s://%s:%d/%s", m_scheme, m_host, m_port, m_path);
}

CTimestampService::CTimestampService(const entities::URL& server, platform::ByteView sha1)
    : m_exchange(text::utf8(server.getText()), sha1, int(platform::HashAlg::sha1)) {
    m_exchange.sendRequest();
}

}
