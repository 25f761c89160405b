#pragma once

#include <wx/string.h>

#include <string>
#include <string_view>

// An empty text counts as a number in both.
bool IsNatural(const wxString& text);  // digits only
bool IsNumeric(const wxString& text);  // digits and at most one point

// Take away what the text begins or ends with of the given characters.
void TrimLeft(wxString& text, const wxString& characters);
void TrimRight(wxString& text, const wxString& characters);

// A path as settings and clients write it: '/' and '\' both separate folders.
std::string SettingPath(const wxString& text);

// Takes the first line off a text of octets, and its end, as any system writes it. The answer is without
// that.
std::string_view TakeLine(std::string_view& text);

// Cuts a text at a separator. A text without any separator has no tokens.
class CToken {
public:
    explicit CToken(const wxString& text, const wxString& separator = " ")
        : m_rest(text), m_separator(separator) {}

    bool MoreTokens() const { return m_isLast || m_rest.Contains(m_separator); }
    wxString GetNextToken();

private:
    wxString m_rest, m_separator;
    bool m_isLast = false;  // the rest is the last token
};
