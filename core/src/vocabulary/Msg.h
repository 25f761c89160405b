#pragma once

#include <wx/string.h>

#include <atomic>

// The names of the messages: msg::SessionOpened.
namespace msg {
#define MESSAGE(key, name, german, english) inline constexpr unsigned name = key;
#include "core/src/vocabulary/Messages.inc"
#undef MESSAGE
}

// Texts for users and operators, by number, in German and English.
class CMsg {
public:
    // 0 English, anything else German. A new configuration may change it while others read.
    static std::atomic<int> m_iLanguage;

    // The text of a message; it may hold printf placeholders.
    static wxString Text(unsigned key);

    // The text with its placeholders filled. wx checks the types: cast enums and sizes to int.
    template <typename... Args>
    static wxString Format(unsigned key, const Args&... args) {
        return wxString::Format(Text(key), args...);
    }

    // Words that do not depend on the language, such as file extensions; empty for an unknown key. They are
    // the only table that can be asked for by its number.
    static constexpr unsigned cWordTable = 15000;
    static wxString GetGText(unsigned key) { return GetText(key, cWordTable); }
    static wxString GetText(unsigned key, unsigned table);

    // The number in a version control keyword like "$Rev: 988 $"; empty when there is none.
    static wxString GetSvnRev(const wxString& keyword = "$Rev: 988 $");
};
