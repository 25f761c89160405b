#pragma once

#include <wx/string.h>

#include <algorithm>
#include <cstdlib>
#include <limits>

namespace Quillmark::Configuration {

// The decimal number that a text begins with, 0 when it begins with none.
inline int LeadingNumber(const wxString& text) {
    const long number = std::strtol(text.utf8_str(), nullptr, 10);
    return static_cast<int>(
        std::clamp<long>(number, std::numeric_limits<int>::min(), std::numeric_limits<int>::max()));
}

}
