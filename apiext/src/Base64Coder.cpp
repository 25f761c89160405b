/*
 * Converts between text or bytes and Base64 by way of base64_encode and base64_decode. The
 * encoders differ only in how characters become bytes, so a text must be decoded with the same
 * character set in mind.
 */
#include "apiext/src/Base64Coder.h"

#include "apiext/src/Text.h"
#include "der/TokHelp.h"

namespace cordelapi::core {

namespace {

wxString encode(std::string_view bytes) {
    return base64_encode(platform::bytesOf(bytes));
}

}

wxString Base64Coder::encodeBase64(const wxString& text) {
    return encode(text::latin1(text));
}

wxString Base64Coder::encodeBase64Str(const wxString& text) {
    return encode(text::utf8(text));
}

wxString Base64Coder::encodeBase64Byte(const void* data, int length) {
    // Null data and a length of zero or less give an empty text; the test also keeps a negative
    // length from becoming a huge size_t.
    return data && length > 0 ? encode({static_cast<const char*>(data), size_t(length)}) : wxString();
}

platform::Bytes Base64Coder::decodeBase64byte(const wxString& text) {
    const std::string bytes = base64_decode(text::utf8(text));
    return {bytes.begin(), bytes.end()};
}

wxString Base64Coder::decodeBase64Str(const wxString& text) {
    return text::fromBytes(base64_decode(text::utf8(text)));
}

// Checks everything beforehand because the decoder itself just stops at a bad character. "QQ=="
// passes with two padding signs, while "QQ=" fails on its length and "Q=Q=" on the inner sign. An
// empty text gives empty bytes, not nullopt.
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
