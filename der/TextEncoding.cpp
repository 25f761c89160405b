/*
 * Converts text between UTF-8, UTF-16, Windows-1252 and PDFDocEncoding. Conversions to an 8-bit
 * set take one character at a time off the input and give it to appendWindows1252, which tries an
 * exact match, then a plain letter, then a question mark. PDFDocEncoding is made by correcting
 * that result where the two sets differ.
 */
#include "der/TextEncoding.h"

#include "der/TokHelp.h"

#include <algorithm>
#include <iterator>

namespace {

// Takes the next character off the text.
char32_t nextCharacter(std::u16string_view& text) {
    // The text must not be empty; the calling loops see to that.
    const char16_t unit = text.front();
    text.remove_prefix(1);
    if (unit < 0xD800 || unit > 0xDFFF) return unit;
    // Only the lone surrogate is used up, so the unit behind it is still read as a character of
    // its own.
    if (unit > 0xDBFF || text.empty() || text.front() < 0xDC00 || text.front() > 0xDFFF) return U'?';
    const char32_t low = text.front() - 0xDC00u;
    text.remove_prefix(1);
    // For D83D DE00 this is 0x10000 + 0xF400 + 0x200 = 0x1F600.
    return 0x10000 + ((unit - 0xD800u) << 10) + low;
}

// 0x80 to 0x9F of Windows-1252; 0 where it has no character
constexpr char16_t windows1252[] = {0x20AC, 0,      0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                    0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0,      0x017D, 0,
                                    0,      0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                    0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0,      0x017E, 0x0178};

// Where PDFDocEncoding differs from Windows-1252
constexpr struct {
    char first;
    std::u16string_view characters;
} pdfDocEncoding[] = {{'\x18', u"\u02D8\u02C7\u02C6\u02D9\u02DD\u02DB\u02DA\u02DC"},
                      {'\x80', u"•†‡…—–ƒ⁄‹›−‰„“”‘’‚™ﬁﬂŁŒŠŸŽıłœšž"},
                      {'\xA0', u"€"}};

// Letters without their marks, for characters that Windows-1252 lacks
constexpr struct {
    char32_t first;
    std::string_view letters;
} plainLetters[] = {
    {0x100,
     "AaAaAaCcCcCcCcDdDdEeEeEeEeEeGgGgGgGgHhHhIiIiIiIiIiIiJjKkkLlLlLlLlLl"
     "NnNnNnnNnOoOoOoOoRrRrRrSsSsSsSsTtTtTtUuUuUuUuUuUuWwYyYZzZzZzs"},
    {0x1CD, "AaIiOoUuUuUuUuUu"},
    {0x218, "SsTt"},
    {0x1E00,
     "AaBbBbBbCcDdDdDdDdDdEeEeEeEeEeFfGgHhHhHhHhHhIiIiKkKkKkLlLlLlLlMmMmMmNnNnNnNnOoOoOoOo"
     "PpPpRrRrRrRrSsSsSsSsSsTtTtTtTtUuUuUuUuUuVvVvWwWwWwWwWwXxXxYyZzZzZzhtwy"},
    {0x1EA0, "AaAaAaAaAaAaAaAaAaAaAaAaEeEeEeEeEeEeEeEeIiIiOoOoOoOoOoOoOoOoOoOoOoOoUuUuUuUuUuUuUuYyYyYyYy"},
};

}  // namespace

void appendWindows1252(std::string& text, char32_t c) {
    if (c < 0x80 || (c >= 0xA0 && c <= 0xFF)) {
        text += static_cast<char>(c);
        return;
    }
    // U+2019 is found at place 18 and becomes 0x92. The zeros in the table cannot match, as 0 was
    // handled above.
    if (const auto place = std::find(std::begin(windows1252), std::end(windows1252), c);
        place != std::end(windows1252)) {
        text += static_cast<char>(0x80 + (place - windows1252));
        return;
    }
    // An accent that stands behind its letter
    if (c >= 0x300 && c < 0x370) return;
    // U+0107 lies 7 behind 0x100, and letter 7 of that row is 'c'. Testing c >= first keeps the
    // unsigned difference from wrapping.
    for (const auto& [first, letters] : plainLetters) {
        if (c >= first && c - first < letters.size()) {
            text += letters[c - first];
            return;
        }
    }
    text += '?';
}

std::string utf16ToUtf8(std::u16string_view text) {
    std::string out;
    while (!text.empty()) CTokHelp::appendUtf8(out, nextCharacter(text));
    return out;
}

std::string utf16ToWindows1252(std::u16string_view text) {
    std::string out;
    while (!text.empty()) appendWindows1252(out, nextCharacter(text));
    return out;
}

std::string utf8ToWindows1252(std::string_view text) {
    // nextUtf8CodePoint gives 128 for broken octets and -1 for a character cut off at the end.
    // Neither is in a table, so both become '?'.
    std::string out;
    while (!text.empty()) appendWindows1252(out, static_cast<char32_t>(CTokHelp::nextUtf8CodePoint(text)));
    return out;
}

std::string utf8ToPdfDocEncoding(std::string_view text) {
    std::string out;
    while (!text.empty()) {
        const auto c = static_cast<char32_t>(CTokHelp::nextUtf8CodePoint(text));
        appendWindows1252(out, c);
        for (const auto& [first, characters] : pdfDocEncoding) {
            const size_t place = std::ranges::find(characters, c) - characters.begin();
            // A bullet was added as 0x95 and becomes 0x80. Accents for which nothing is added are
            // not in these tables, so back() is the octet just written.
            if (place < characters.size()) out.back() = static_cast<char>(first + place);
        }
    }
    return out;
}

std::u16string windows1252ToUtf16(std::string_view text) {
    std::u16string out;
    for (const char c : text) {
        const auto byte = static_cast<uint8_t>(c);
        // Five octets have no character here and keep their value: 0x81 becomes U+0081.
        const char16_t own = byte >= 0x80 && byte < 0xA0 ? windows1252[byte - 0x80] : 0;
        out += own ? own : byte;
    }
    return out;
}

std::u16string utf16FromBytes(std::span<const uint8_t> bigEndian) {
    std::u16string text;
    text.reserve(bigEndian.size() / 2);
    // An odd octet at the end is dropped. A byte order mark gets no special treatment and comes
    // out as U+FEFF.
    for (size_t i = 0; i + 1 < bigEndian.size(); i += 2)
        text += static_cast<char16_t>(bigEndian[i] << 8 | bigEndian[i + 1]);
    return text;
}
