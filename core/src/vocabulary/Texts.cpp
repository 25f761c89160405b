#include "core/src/vocabulary/Texts.h"

#include "apiext/src/Text.h"
#include "platform/Files.h"

bool IsNatural(const wxString& text) {
    return text.find_first_not_of("0123456789") == wxString::npos;
}

bool IsNumeric(const wxString& text) {
    return text.find_first_not_of("0123456789.") == wxString::npos && text.Freq('.') <= 1;
}

void TrimLeft(wxString& text, const wxString& characters) {
    text.erase(0, std::min(text.find_first_not_of(characters), text.length()));
}

void TrimRight(wxString& text, const wxString& characters) {
    text.erase(text.find_last_not_of(characters) + 1);
}

std::string SettingPath(const wxString& text) {
    return platform::withSlashes(cordelapi::text::path(text));
}

std::vector<std::string_view> LinesOf(std::string_view text) {
    std::vector<std::string_view> lines;
    while (!text.empty()) {
        const size_t end = std::min(text.find_first_of("\r\n"), text.size());
        lines.push_back(text.substr(0, end));
        text.remove_prefix(std::min(end + (text.substr(end).starts_with("\r\n") ? 2 : 1), text.size()));
    }
    return lines;
}

wxString CToken::GetNextToken() {
    const size_t end = m_isLast ? wxString::npos : m_rest.find(m_separator);
    const wxString token = m_rest.substr(0, end);
    m_rest = end == wxString::npos ? wxString() : m_rest.substr(end + m_separator.length());
    m_isLast = end != wxString::npos && !m_rest.Contains(m_separator);
    return token;
}
