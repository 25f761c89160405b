#pragma once

#include <wx/string.h>

#include <string>
#include <string_view>
#include <vector>

namespace cordelapi::core {

// Base64 of RFC 4648, without line breaks. Decoding ends silently at the first "=" or foreign character.
class Base64Coder {
public:
    static wxString encodeBase64(const wxString& text);  // the characters as ISO-8859-1 bytes
    static wxString encodeBase64Byte(const void* data, int length);
    static wxString encodeBytes(std::string_view bytes);
    static std::string decodeBytes(const wxString& text);
};

}
