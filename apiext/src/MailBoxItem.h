#pragma once

#include <wx/string.h>

#include <cstdint>

#include "apiext/src/Setting.h"

namespace cordelapi::core {

// One message of a mailbox file, by its offsets there.
class CMailBoxItem {
public:
    CMailBoxItem(int64_t begin, int64_t end, const wxString& separator)
        : m_begin(begin), m_end(end), m_separator(separator) {}

    int64_t getPartBegin() const { return m_begin; }
    int64_t getPartEnd() const { return m_end; }  // behind its last octet
    bool isRange() const { return m_begin >= 0 && m_begin < m_end; }
    wxString getFrom() const { return m_separator; }  // the line that leads to the message

    CONFIG_SETTING(int, getIndex, setIndex, -1);  // from 0, in the order of the file

private:
    int64_t m_begin;
    int64_t m_end;
    wxString m_separator;
};

}
