#pragma once

#include <wx/string.h>

// Texts for users and operators, by number, in German and English.
class CMsg {
public:
    // 0 English, anything else German. Set by the host or the core while it starts.
    static int m_iLanguage;

    // The text of a message; it may hold printf placeholders.
    static wxString Text(unsigned key);

    // The text with its placeholders filled. wx checks the types: cast enums and sizes to int.
    template <typename... Args>
    static wxString Format(unsigned key, const Args&... args) {
        return wxString::Format(Text(key), args...);
    }

    // Words that do not depend on the language, such as file extensions; empty for an unknown key.
    static wxString GetGText(unsigned key);
};
