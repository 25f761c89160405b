/*
 * Small helpers that check, trim and split texts; they work without shared state, and CToken keeps
 * its place in the text itself.
 */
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
    // When nothing is to be kept the search gives npos, which min() turns into the whole length.
    text.erase(0, std::min(text.find_first_not_of(characters), text.length()));
}

void TrimRight(wxString& text, const wxString& characters) {
    // When nothing is to be kept, npos + 1 wraps to 0 and the whole text goes.
    text.erase(text.find_last_not_of(characters) + 1);
}

std::string SettingPath(const wxString& text) {
    return platform::withSlashes(cordelapi::text::path(text));
}

std::string_view TakeLine(std::string_view& text) {
    const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
    text.remove_prefix(line.size());
    // "\r\n" is one line end, not two. min() covers a last line without any.
    text.remove_prefix(std::min<size_t>(text.starts_with("\r\n") ? 2 : 1, text.size()));
    return line;
}

wxString CToken::GetNextToken() {
    const size_t end = m_isLast ? wxString::npos : m_rest.find(m_separator);
    const wxString token = m_rest.substr(0, end);
    m_rest = end == wxString::npos ? wxString() : m_rest.substr(end + m_separator.length());
    // For "a b" the first call sets this, so MoreTokens() stays true for "b"; the second clears
    // it.
    m_isLast = end != wxString::npos && !m_rest.Contains(m_separator);
    return token;
}
