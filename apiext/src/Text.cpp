#include "apiext/src/Text.h"

#include <algorithm>

#include "der/TextEncoding.h"

namespace cordelapi::text {

namespace {

// Nearly all texts are, and copying them takes a tenth of the time of a conversion.
bool isAscii(auto begin, auto end) {
    return std::all_of(begin, end, [](auto character) { return character >= 0 && character < 0x80; });
}

}

std::string utf8(const wxString& text) {
    const wchar_t* const characters = text.wc_str();
    if (isAscii(characters, characters + text.length()))
        return std::string(characters, characters + text.length());
    const wxScopedCharBuffer buffer = text.utf8_str();
    return std::string(buffer.data(), buffer.length());
}

std::string path(const wxString& text) {
    return utf8(text);
}

std::string latin1(const wxString& text) {
    std::string bytes;
    bytes.reserve(text.length());
    for (const wxUniChar c : text)
        c.GetValue() <= 0xFF ? bytes.push_back(char(c.GetValue())) : appendWindows1252(bytes, c.GetValue());
    return bytes;
}

wxString fromUtf8(std::string_view bytes) {
    if (isAscii(bytes.begin(), bytes.end())) return fromLatin1(bytes);
    return wxString::FromUTF8(bytes.data(), bytes.size());
}

wxString fromLatin1(std::string_view bytes) {
    std::wstring characters(bytes.size(), L'\0');
    for (size_t i = 0; i < bytes.size(); ++i) characters[i] = static_cast<unsigned char>(bytes[i]);
    return wxString(characters);
}

wxString fromBytes(std::string_view bytes) {
    const wxString decoded = fromUtf8(bytes);
    if (!decoded.empty()) return decoded;
    const std::u16string characters = windows1252ToUtf16(bytes);
    return wxString(std::wstring(characters.begin(), characters.end()));
}

wxString fromPath(std::string_view path) {
    wxString decoded = fromUtf8(path);
    if (!decoded.empty() || path.empty()) return decoded;
    for (size_t end; (end = path.find('/')) != path.npos; path.remove_prefix(end + 1))
        decoded += fromBytes(path.substr(0, end)) + "/";
    return decoded + fromBytes(path);
}

}
