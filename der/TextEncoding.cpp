#include "der/TextEncoding.h"

#include "der/TokHelp.h"

#include <algorithm>
#include <iterator>

namespace {

// Takes the next character off the text.
char32_t nextCharacter(std::u16string_view& text) {
    const char16_t unit = text.front();
    text.remove_prefix(1);
    if (unit < 0xD800 || unit > 0xDFFF) return unit;
    if (unit > 0xDBFF || text.empty() || text.front() < 0xDC00 || text.front() > 0xDFFF) return U'?';
    const char32_t low = text.front() - 0xDC00u;
    text.remove_prefix(1);
    return 0x10000 + ((unit - 0xD800u) << 10) + low;
}

// 0x80 to 0x9F of Windows-1252; 0 where it has no character
constexpr char16_t windows1252[] = {0x20AC, 0,      0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                    0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0,      0x017D, 0,
                                    0,      0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                    0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0,      0x017E, 0x0178};

char toWindows1252(char32_t c) {
    if (c < 0x80 || (c >= 0xA0 && c <= 0xFF)) return static_cast<char>(c);
    const auto place = std::find(std::begin(windows1252), std::end(windows1252), c);
    return place == std::end(windows1252) ? '?' : static_cast<char>(0x80 + (place - windows1252));
}

}  // namespace

std::string utf16ToUtf8(std::u16string_view text) {
    std::string out;
    while (!text.empty()) CTokHelp::appendUtf8(out, nextCharacter(text));
    return out;
}

std::string utf16ToWindows1252(std::u16string_view text) {
    std::string out;
    while (!text.empty()) out += toWindows1252(nextCharacter(text));
    return out;
}

std::string utf8ToWindows1252(std::string_view text) {
    std::string out;
    while (!text.empty()) out += toWindows1252(static_cast<char32_t>(CTokHelp::nextUtf8CodePoint(text)));
    return out;
}
