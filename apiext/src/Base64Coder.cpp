#include "apiext/src/Base64Coder.h"

#include <wx/base64.h>

#include "apiext/src/Text.h"

namespace cordelapi::core {

namespace {

wxString encode(std::string_view bytes) {
    return wxBase64Encode(bytes.data(), bytes.size());
}

}

wxString Base64Coder::encodeBase64(const wxString& text) {
    return encode(text::latin1(text));
}

wxString Base64Coder::encodeBase64Str(const wxString& text) {
    return encode(text::utf8(text));
}

wxString Base64Coder::encodeBase64Byte(const void* data, int length) {
    return data && length > 0 ? wxBase64Encode(data, size_t(length)) : wxString();
}

platform::Bytes Base64Coder::decodeBase64byte(const wxString& text) {
    platform::Bytes bytes;
    uint32_t group = 0;
    int bits = 0;
    for (const wxUniChar c : text) {
        if (!is_base64(c)) break;
        const uint32_t value = c >= 'a'   ? c - 'a' + 26
                               : c >= 'A' ? c - 'A'
                               : c >= '0' ? c - '0' + 52
                               : c == '+' ? 62
                                          : 63;
        group = group << 6 | value;
        bits += 6;
        if (bits >= 8) {
            bits -= 8;
            bytes.push_back(uint8_t(group >> bits));
        }
    }
    return bytes;
}

wxString Base64Coder::decodeBase64Str(const wxString& text) {
    const platform::Bytes bytes = decodeBase64byte(text);
    return text::fromBytes(std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()));
}

std::optional<platform::Bytes> Base64Coder::decodeBase64(const wxString& text) {
    size_t padding = 0;
    while (padding < 2 && padding < text.length() && text[text.length() - 1 - padding] == '=') ++padding;
    if (text.length() % 4 != 0) return std::nullopt;
    for (size_t i = 0; i < text.length() - padding; ++i) {
        if (!is_base64(text[i])) return std::nullopt;
    }
    return decodeBase64byte(text);
}

bool Base64Coder::is_base64(wxUniChar c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '+' || c == '/';
}

}
