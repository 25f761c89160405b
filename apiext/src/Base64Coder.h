#pragma once

#include <wx/string.h>

#include <optional>

#include "platform/Bytes.h"

namespace cordelapi::core {

// Base64 of RFC 4648, without line breaks.
class Base64Coder {
public:
    static wxString encodeBase64(const wxString& text);     // the characters as ISO-8859-1
    static wxString encodeBase64Str(const wxString& text);  // the characters as UTF-8
    static wxString encodeBase64Byte(const void* data, int length);

    // Decoding ends silently at the first "=" or foreign character.
    static platform::Bytes decodeBase64byte(const wxString& text);
    static wxString decodeBase64Str(const wxString& text);  // UTF-8, else ISO-8859-1
    // Nothing for a text that isn't Base64 from end to end.
    static std::optional<platform::Bytes> decodeBase64(const wxString& text);

    static bool is_base64(wxUniChar character);
};

}
