/*
 * Converts between wxString and bytes in UTF-8, Latin-1 or Windows-1252. File names get a round
 * trip of their own: fromPath keeps undecodable bytes as characters from 0xDC80 to 0xDCFF, and
 * path turns these back into the same bytes. The other ways out go through readable first, which
 * puts a letter in place of each.
 */
#include "apiext/src/Text.h"

#include <algorithm>

#include "der/TextEncoding.h"
#include "der/TokHelp.h"

namespace cordelapi::text {

namespace {

// Nearly all texts are, and copying them takes a tenth of the time of a conversion.
bool isAscii(auto begin, auto end) {
    // The lower bound is for a signed char, in which bytes from 0x80 on are negative.
    return std::all_of(begin, end, [](auto character) { return character >= 0 && character < 0x80; });
}

// The octets of a name that isn't UTF-8, as characters that no other text has: so it leads to the same file
// again, whatever else reads alike.
constexpr wchar_t octets = 0xDC00;
bool isOctet(wchar_t character) {
    return character >= octets + 0x80 && character <= octets + 0xFF;
}
bool hasOctets(const wxString& text) {
    const wchar_t* const characters = text.wc_str();
    return std::any_of(characters, characters + text.length(), isOctet);
}

std::string encode(const wxString& text) {
    const wxScopedCharBuffer buffer = text.utf8_str();
    return std::string(buffer.data(), buffer.length());
}

wxString fromName(std::string_view name) {
    const wxString decoded = fromUtf8(name);
    // Names that decode to octet characters are also taken byte by byte, else path would give back
    // other bytes. The byte 0xE4 becomes 0xDCE4.
    if (!decoded.empty() && !hasOctets(decoded)) return decoded;
    std::wstring characters;
    for (const unsigned char octet : name) characters += wchar_t(octet < 0x80 ? octet : octets + octet);
    return wxString(characters);
}

}

std::string utf8(const wxString& text) {
    const wchar_t* const characters = text.wc_str();
    if (isAscii(characters, characters + text.length()))
        return std::string(characters, characters + text.length());
    return encode(readable(text));
}

std::string path(const wxString& text) {
    if (!hasOctets(text)) return utf8(text);
    std::string bytes;
    // One character at a time, since raw bytes and UTF-8 may mix within a path.
    for (const wchar_t character : text.ToStdWstring())
        bytes += isOctet(character) ? std::string(1, char(character - octets)) : encode(character);
    return bytes;
}

wxString readable(const wxString& text) {
    if (!hasOctets(text)) return text;
    std::wstring characters = text.ToStdWstring();
    for (wchar_t& character : characters)
        if (isOctet(character))
            character = windows1252ToUtf16(std::string(1, char(character - octets))).front();
    return wxString(characters);
}

std::string latin1(const wxString& text) {
    std::string bytes;
    bytes.reserve(text.length());
    for (const wxUniChar c : readable(text))
        c.GetValue() <= 0xFF ? bytes.push_back(char(c.GetValue())) : appendWindows1252(bytes, c.GetValue());
    return bytes;
}

std::string forPdf(const wxString& text) {
    std::string bytes = latin1(text);
    // Latin-1 is kept only if the conversion leaves it unchanged. "Spaß…" ends in 0xDF 0x85, which
    // is also a valid UTF-8 pair.
    return CTokHelp::utf8ToLatin1(bytes) == bytes ? bytes : utf8(text);
}

wxString fromUtf8(std::string_view bytes) {
    if (isAscii(bytes.begin(), bytes.end())) return fromLatin1(bytes);
    return wxString::FromUTF8(bytes.data(), bytes.size());
}

wxString fromLatin1(std::string_view bytes) {
    std::wstring characters(bytes.size(), L'\0');
    // Without the cast a signed char such as 0xE4 would become a negative number.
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
    if (path.empty() || (!decoded.empty() && !hasOctets(decoded))) return decoded;
    decoded.clear();
    // A slash is never part of a longer UTF-8 sequence, so names can be split before decoding. One
    // bad name then leaves the letters of the others intact.
    for (size_t end; (end = path.find('/')) != path.npos; path.remove_prefix(end + 1))
        decoded += fromName(path.substr(0, end)) + "/";
    return decoded + fromName(path);
}

}
