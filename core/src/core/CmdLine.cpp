/*
 * Splits a host's command line once, in the constructor, into pairs of name and value, which
 * getValue then searches in their order.
 */
#include "core/src/core/CmdLine.h"

#include "apiext/src/Text.h"

namespace Quillmark::Cmdline {

CCmdLine::CCmdLine(const char* data, const wxString& appId) : m_appId(appId) {
    const wxString text = cordelapi::text::fromBytes(data);
    for (size_t slash = text.find('/'); slash != wxString::npos;) {
        const size_t next = text.find('/', slash + 2);  // one right behind the first belongs to the piece
        const wxString piece =
            text.substr(slash + 1, next == wxString::npos ? next : next - slash - 1).Trim();
        // "/ID=a /LOGGING=true" gives ID with "a" and LOGGING with "true". Only the first "="
        // divides, and a piece without one is dropped.
        if (piece.Contains("=")) m_elements.push_back({piece.BeforeFirst('='), piece.AfterFirst('=')});
        slash = text.find('/', slash + 1);
    }
}

wxString CCmdLine::getValue(const wxString& name) const {
    for (const auto& [parameter, value] : m_elements) {
        if (!parameter.IsSameAs(name, false)) continue;
        const bool quoted = value.StartsWith("\"") && value.EndsWith("\"");
        // A value that is one lone quote passes both tests and gives an empty text.
        return quoted ? value.substr(1, value.length() > 1 ? value.length() - 2 : 0) : value;
    }
    return {};
}

wxString CCmdLine::GetAppId() const {
    const wxString id = getValue("ID");
    return id.empty() ? m_appId : id;
}

}
