/*
 * Gathers helpers for raw text: guessing an encoding, splitting, trimming, undoing escapes, and
 * converting UTF-8, hex and base64. DetectEncoding runs its checks in a fixed order and takes the
 * first answer. The functions for UTF-8 rely on utf8LeadLength, reading its 0 as a plain ASCII
 * octet and its 1 as a continuation octet.
 */
#include "der/TokHelp.h"

#include <openssl/evp.h>

#include <algorithm>
#include <charconv>

#include "der/TextEncoding.h"

void CTokHelp::setExpectedNulPercent(int percent) {
    // Values outside 1 to 99 are ignored and the former one stays.
    if (percent >= 1 && percent <= 99) m_expectedNulPercent = percent;
}

void CTokHelp::setUnexpectedNulPercent(int percent) {
    if (percent >= 1 && percent <= 99) m_unexpectedNulPercent = percent;
}

CTokHelp::Encoding CTokHelp::DetectEncoding(std::span<const uint8_t> data) const {
    // Binary stands for "nothing found" in these checks and must convert to false for the next one
    // to run.
    if (const Encoding found = checkBom(data)) return found;
    // Latin text in UTF-16 consists of octets below 0x80, zeros among them, and would pass as
    // Ascii. It gets to the later checks because m_zeroMeansBinary makes a zero end this one.
    // Empty data is answered here, so checkUtf16ByNulShare has a size to divide by.
    if (const Encoding found = checkUtf8(data)) return found;
    if (const Encoding found = checkUtf16ByNewlines(data)) return found;
    if (const Encoding found = checkUtf16ByNulShare(data)) return found;
    return m_zeroMeansBinary && containsZeroByte(data) ? Binary : Ansi;
}

CTokHelp::Encoding CTokHelp::checkBom(std::span<const uint8_t> data) {
    const std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
    if (text.starts_with("\xFF\xFE")) return Utf16LeWithBom;
    if (text.starts_with("\xFE\xFF")) return Utf16BeWithBom;
    if (text.starts_with("\xEF\xBB\xBF")) return Utf8WithBom;
    return Binary;
}

int CTokHelp::getBomLength(Encoding encoding) {
    if (encoding == Utf8WithBom) return 3;
    return encoding == Utf16LeWithBom || encoding == Utf16BeWithBom ? 2 : 0;
}

// Text may have been cut off anywhere, also inside a character.
CTokHelp::Encoding CTokHelp::checkUtf8(std::span<const uint8_t> data) const {
    Encoding result = Ascii;
    for (size_t i = 0; i < data.size();) {
        const uint8_t c = data[i++];
        if (c == 0 && m_zeroMeansBinary) return Binary;
        if (c < 0x80) continue;
        // Octets below 0xC2 are continuations or would begin an overlong form; those above 0xF4
        // lead beyond U+10FFFF.
        if (c < 0xC2 || c > 0xF4) return Binary;
        // Running out of data ends the loop without an error, which lets a cut-off last character
        // pass.
        for (int wanted = utf8LeadLength(c) - 1; wanted && i < data.size(); --wanted) {
            if ((data[i++] & 0xC0) != 0x80) return Binary;
            result = Utf8;
        }
    }
    return result;
}

CTokHelp::Encoding CTokHelp::checkUtf16ByNewlines(std::span<const uint8_t> data) {
    bool little = false, big = false;
    // Looks at whole units only: 0A 00 speaks for little-endian, 00 0A for big-endian. The same
    // octets across two units do not count.
    for (size_t i = 0; i + 1 < data.size(); i += 2) {
        const auto first = static_cast<char>(data[i]), second = static_cast<char>(data[i + 1]);
        little |= isLineEnd(first) && second == 0;
        big |= first == 0 && isLineEnd(second);
    }
    // Neither kind of line end, or both, decides nothing.
    if (little == big) return Binary;
    return little ? Utf16Le : Utf16Be;
}

// Mostly Latin text in UTF-16 has a zero in nearly every other octet.
CTokHelp::Encoding CTokHelp::checkUtf16ByNulShare(std::span<const uint8_t> data) const {
    size_t zeros[2] = {0, 0};  // at even and at odd offsets
    for (size_t i = 0; i < data.size(); ++i) zeros[i % 2] += data[i] == 0;
    // 200 instead of 100 because each count covers half of the octets: 50 zeros at odd offsets in
    // 100 octets are 100 percent.
    const auto percent = [&](size_t count) { return 200.0 * double(count) / double(data.size()); };
    const auto leans = [&](size_t few, size_t many) {
        return percent(few) < m_unexpectedNulPercent && percent(many) > m_expectedNulPercent;
    };
    // A Latin character has its zero in the high octet, which comes second in little-endian.
    if (leans(zeros[0], zeros[1])) return Utf16Le;
    return leans(zeros[1], zeros[0]) ? Utf16Be : Binary;
}

bool CTokHelp::isNumericText(std::string_view text) {
    // An empty text counts as numeric.
    return std::ranges::all_of(text, isNumberChar);
}

bool CTokHelp::containsZeroByte(std::span<const uint8_t> bytes) {
    return std::ranges::find(bytes, 0) != bytes.end();
}

int CTokHelp::textToInt(std::string_view text) {
    // In a text of white space alone nothing is found, and min turns npos into the full size,
    // which empties it.
    text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
    // from_chars knows no plus sign. In "+-5" it is left standing so that the result is 0 and not
    // -5.
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    int number = 0;
    // Stops at the first character that does not fit, so "12abc" gives 12. Without digits, or when
    // the value overflows, number keeps its 0.
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

std::optional<std::string_view> CTokHelp::getToken(std::string_view text, size_t index) {
    for (auto position = text.begin();;) {
        const auto start = std::find_if_not(position, text.end(), isWhitespace);
        if (start == text.end()) return std::nullopt;
        position = std::find_if(start, text.end(), isWhitespace);
        // Tokens count from 0: index 1 in "a b c" gives "b". The view points into the caller's
        // text and must not outlive it.
        if (index-- == 0) return std::string_view(start, position);
    }
}

std::string CTokHelp::toLower(std::string_view text) {
    std::string lower(text);
    // Changes ASCII letters alone, so the octets of UTF-8 characters stay intact.
    for (char& c : lower)
        if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
    return lower;
}

void CTokHelp::trimLeft(std::string& text, std::string_view characters) {
    // If nothing else is in the text, npos as the count erases all of it.
    text.erase(0, text.find_first_not_of(characters));
}

void CTokHelp::trimRight(std::string& text, std::string_view characters) {
    // If nothing else is in the text, npos + 1 wraps to 0 and all of it goes.
    text.erase(text.find_last_not_of(characters) + 1);
}

void CTokHelp::trimRightUnescaped(std::string& text, std::string_view characters) {
    while (!text.empty() && characters.find(text.back()) != characters.npos) {
        const bool parenthesis = text.back() == '(' || text.back() == ')';
        // A parenthesis behind a backslash belongs to the text, so trimming ends there even if
        // more characters would match.
        if (parenthesis && text.size() > 1 && text[text.size() - 2] == '\\') break;
        text.pop_back();
    }
}

std::string CTokHelp::replaceAll(std::string_view text, std::string_view pattern,
                                 std::string_view replacement) {
    std::string out;
    size_t position = 0;
    // An empty pattern is found everywhere without moving position, so the loop would never end.
    if (!pattern.empty())
        for (size_t found; (found = text.find(pattern, position)) != text.npos;
             position = found + pattern.size())
            out.append(text.substr(position, found - position)).append(replacement);
    // The search goes on behind each match and does not look into replacements: "aaa" with "aa"
    // replaced by "b" gives "ba".
    return out.append(text.substr(position));
}

bool CTokHelp::unescapeLiteralString(std::string& text) {
    constexpr std::string_view letters = "nrtbf", controls = "\n\r\t\b\f";
    const auto isOctal = [](char c) { return c >= '0' && c <= '7'; };

    // A first pass looks for an escape worth undoing. Without one the text stays as it is and the
    // result is false, even if a backslash stands before some other character.
    bool escaped = false;
    for (size_t i = 0; i + 1 < text.size() && !escaped; ++i)
        if (text[i] == '\\') {
            // Stepping over the escaped character keeps the second backslash of a pair from
            // starting another escape.
            const char c = text[++i];
            escaped = isDigit(c) || std::string_view("nrtbf()\\").find(c) != std::string_view::npos;
        }
    if (!escaped) return false;

    std::string out;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\\') {
            out += text[i];
            continue;
        }
        // A single backslash at the very end is dropped.
        if (++i == text.size()) break;
        const char c = text[i];
        if (const size_t letter = letters.find(c); letter != letters.npos) {
            out += controls[letter];
        } else if (isOctal(c)) {
            int value = c - '0';
            // Takes up to three digits: \101 gives 1, 8, then 65, an 'A'.
            for (int digits = 1; digits < 3 && i + 1 < text.size() && isOctal(text[i + 1]); ++digits)
                value = value * 8 + (text[++i] - '0');
            // Three digits can reach 511; the cast keeps the low eight bits.
            out += static_cast<char>(value);
        } else if (isLineEnd(c)) {  // a line that goes on
            // The backslash and the line end both vanish, and CR LF counts as one line end.
            if (c == '\r' && i + 1 < text.size() && text[i + 1] == '\n') ++i;
        } else {
            // Parentheses and the backslash itself stand for themselves; before an unknown
            // character just the backslash goes.
            out += c;
        }
    }
    text = std::move(out);
    return true;
}

// Checks that each lead octet has its continuations, without the limits on lead octets that
// checkUtf8 sets. Here a character cut off at the end is invalid.
bool CTokHelp::isValidUtf8(std::string_view text) {
    for (size_t i = 0; i < text.size();) {
        const int length = utf8LeadLength(static_cast<uint8_t>(text[i++]));
        if (length == 1) return false;
        for (int wanted = length - 1; wanted > 0; --wanted)
            if (i == text.size() || utf8LeadLength(static_cast<uint8_t>(text[i++])) != 1) return false;
    }
    return true;
}

// Returns -1 when the text is empty or ends inside a character, and 128 for broken octets. At
// least one octet is taken off a text that is not empty, so loops over it come to an end.
int CTokHelp::nextUtf8CodePoint(std::string_view& text) {
    constexpr int broken = 128;
    if (text.empty()) return -1;
    const auto lead = static_cast<uint8_t>(text.front());
    text.remove_prefix(1);
    const int length = utf8LeadLength(lead);
    if (length == 0) return lead;
    if (length == 1 || length > 5) return broken;
    // Keeps the payload bits of the first octet. For E2 82 AC the mask is 0x0F and the value grows
    // from 2 to 0x82 to 0x20AC.
    int codePoint = lead & (0x7F >> length);
    for (int wanted = length - 1; wanted; --wanted) {
        if (text.empty()) return -1;
        const auto c = static_cast<uint8_t>(text.front());
        // The octet that does not fit stays in the text and is read next as the start of a
        // character.
        if (utf8LeadLength(c) != 1) return broken;
        codePoint = codePoint << 6 | (c & 0x3F);
        text.remove_prefix(1);
    }
    return codePoint;
}

void CTokHelp::appendUtf8(std::string& text, uint32_t codePoint) {
    // 31 bits are what the longest form, five octets behind the first, can hold. One more bit
    // would drive the shift in the loop below past the width of the type.
    codePoint &= 0x7FFFFFFF;
    if (codePoint < 0x80) {
        text += static_cast<char>(codePoint);
        return;
    }
    int following = 1;  // octets behind the first one, which has room for 6 - following bits
    while (codePoint >> (6 * following + 6 - following)) ++following;
    // For 0x20AC following is 2: the marker is 0xE0, the top bits are 2, and E2 82 AC results.
    text += static_cast<char>((0xFF80 >> following & 0xFF) | codePoint >> 6 * following);
    while (following--) text += static_cast<char>(0x80 | (codePoint >> 6 * following & 0x3F));
}

std::string CTokHelp::utf8ToLatin1(std::string_view text, int* replaced) {
    if (replaced) *replaced = 0;
    // Text that is not UTF-8 is taken to be in an 8-bit set already and returned unchanged, with
    // replaced at 0. This also rules out a -1 in the loop.
    if (!isValidUtf8(text)) return std::string(text);
    std::string out;
    while (!text.empty()) {
        const int codePoint = nextUtf8CodePoint(text);
        // Code points below 256 keep their value. Others go through the Windows-1252 tables and
        // count as replaced even on an exact match, as the euro sign does with 0x80.
        codePoint < 256 ? out.push_back(static_cast<char>(codePoint)) : appendWindows1252(out, codePoint);
        if (codePoint >= 256 && replaced) ++*replaced;
    }
    return out;
}

std::vector<uint8_t> CTokHelp::hexToBin(std::string_view hex) {
    // An odd digit at the end is ignored: "abc" gives the single octet AB.
    std::vector<uint8_t> bytes(hex.size() / 2);
    for (size_t i = 0; i < bytes.size(); ++i) {
        const char* pair = hex.data() + 2 * i;
        uint8_t value = 0;
        const auto [stop, error] = std::from_chars(pair, pair + 2, value, 16);
        // A pair that is not all hex leaves a 0 in its place, so the octets behind it keep their
        // positions.
        if (error == std::errc() && stop == pair + 2) bytes[i] = value;
    }
    return bytes;
}

std::string CTokHelp::binToHex(std::span<const uint8_t> bytes, std::string_view digits) {
    std::string text(bytes.size() * 2, '\0');
    char* to = text.data();
    for (const uint8_t byte : bytes) {
        *to++ = digits[byte >> 4];
        *to++ = digits[byte & 0x0F];
    }
    return text;
}

std::string CTokHelp::binToHexColon(std::span<const uint8_t> bytes) {
    std::string text;
    for (size_t i = 0; i < bytes.size(); ++i) {
        if (i) text += ':';
        text += binToHex(bytes.subspan(i, 1));
    }
    return text;
}

std::string base64_encode(std::span<const uint8_t> bytes) {
    constexpr size_t piece = 3 << 20;  // whole groups of three, so the pieces join without padding
    // Each group of three, even a partial one, takes four characters: 4 octets give 8.
    std::string text((bytes.size() + 2) / 3 * 4, '\0');
    // EVP_EncodeBlock takes its length as an int, hence the pieces. It also writes a NUL behind
    // its output, which the next piece overwrites; the last one falls on the string's own
    // terminator.
    for (size_t done = 0; done < bytes.size(); done += piece)
        EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()) + done / 3 * 4, bytes.data() + done,
                        static_cast<int>(std::min(piece, bytes.size() - done)));
    return text;
}

std::string base64_decode(std::string_view text) {
    constexpr std::string_view Alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string result;
    uint32_t bits = 0;
    int count = 0;
    for (const char c : text) {
        const size_t value = Alphabet.find(c);
        // Padding ends the decoding, and so does any other character outside the alphabet, a line
        // break included. What came before is returned.
        if (value == Alphabet.npos) break;
        // Old bits move out at the top; just the lowest count bits are still waiting.
        bits = bits << 6 | static_cast<uint32_t>(value);
        count += 6;
        if (count < 8) continue;
        count -= 8;
        // In "TWE=" the first two letters give 12 bits, of which 8 make 'M' and 4 wait. The third
        // completes 'a', and the 2 bits left over are dropped.
        result += static_cast<char>(bits >> count & 0xff);
    }
    return result;
}
