#pragma once

#include <wx/datetime.h>

#include <cstdint>

namespace cordelapi {

// Seconds since 1970, as the flat functions count. wx's own time_t functions end in 2038, roots live longer.
inline wxDateTime fromSeconds(int64_t seconds) {
    return wxDateTime(wxLongLong(seconds * 1000));
}
inline int64_t toSeconds(const wxDateTime& time) {
    return time.GetValue().GetValue() / 1000;
}

}
