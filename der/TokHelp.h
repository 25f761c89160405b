#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Characters, tokens and texts as PDF syntax knows them, hex, and the recognition of a text's encoding.
class CTokHelp {
public:
    enum Encoding {
        Binary = 0,
        Ansi = 1,
        Ascii = 2,
        Utf8WithBom = 3,
        Utf8 = 4,
        Utf16LeWithBom = 5,
        Utf16Le = 6,
        Utf16BeWithBom = 7,
        Utf16Be = 8
    };

    // Zero octets suggest binary data, unless this is switched off for data that may be UTF-16.
    explicit CTokHelp(bool zeroMeansBinary = true) : m_zeroMeansBinary(zeroMeansBinary) {}
    // Shares of zero octets in UTF-16 text, 1 to 99 percent; other values are ignored.
    void setExpectedNulPercent(int percent);
    void setUnexpectedNulPercent(int percent);

    Encoding DetectEncoding(std::span<const uint8_t> data) const;
    Encoding checkUtf8(std::span<const uint8_t> data) const;
    Encoding checkUtf16ByNulShare(std::span<const uint8_t> data) const;
    static Encoding checkBom(std::span<const uint8_t> data);
    static Encoding checkUtf16ByNewlines(std::span<const uint8_t> data);
    static int getBomLength(Encoding encoding);

    // Characters
    static constexpr bool isDigit(char c) { return c >= '0' && c <= '9'; }
    static constexpr bool isHexDigit(char c) {
        return isDigit(c) || (c >= 'A' && c <= 'F') || (c >= 'a' && c <= 'f');
    }
    static constexpr bool isNumberChar(char c) { return isDigit(c) || c == '+' || c == '-' || c == '.'; }
    static constexpr bool isLineEnd(char c) { return c == '\n' || c == '\r'; }
    // Space, LF, CR, FF, TAB and BEL; not the zero octet
    static constexpr bool isWhitespace(char c) {
        return c == ' ' || c == '\n' || c == '\r' || c == '\f' || c == '\t' || c == '\a';
    }
    static constexpr bool isOpeningBracket(char c) { return c == '(' || c == '<' || c == '[' || c == '{'; }
    static constexpr bool isClosingBracket(char c) { return c == ')' || c == '>' || c == ']' || c == '}'; }
    static constexpr bool isBracket(char c) { return isOpeningBracket(c) || isClosingBracket(c); }
    static constexpr bool isDelimiter(char c) { return isBracket(c) || c == '/' || c == '%'; }

    // Starts of tokens
    static constexpr bool isNameStart(std::string_view text) { return text.starts_with('/'); }
    static constexpr bool isStringStart(std::string_view text) {
        return text.starts_with('(') || (text.starts_with('<') && !text.starts_with("<<"));
    }
    static constexpr bool isStreamDictionary(std::string_view text) {
        return text.starts_with("<<") && text.find("stream") != text.npos;
    }
    static bool isNumericText(std::string_view text);  // also true for an empty text
    static bool containsZeroByte(std::span<const uint8_t> bytes);
    static int textToInt(std::string_view text);  // the number at its start; 0 without one

    // The white-space separated token of this number, counted from 0.
    static std::optional<std::string_view> getToken(std::string_view text, size_t index);

    // Editing. Only ASCII letters change their case, in any locale.
    static std::string toLower(std::string_view text);
    static void trimLeft(std::string& text, std::string_view characters);
    static void trimRight(std::string& text, std::string_view characters);
    // As trimRight, but a parenthesis behind a backslash stays.
    static void trimRightUnescaped(std::string& text, std::string_view characters);
    static std::string replaceAll(std::string_view text, std::string_view pattern,
                                  std::string_view replacement);
    // Decodes the backslash escapes of a literal string (without its parentheses); true when there were any.
    static bool unescapeLiteralString(std::string& text);

    // UTF-8
    static constexpr int utf8LeadLength(uint8_t c) {
        int ones = 0;
        for (; c & 0x80; c = static_cast<uint8_t>(c << 1)) ++ones;
        return ones;
    }
    static bool isValidUtf8(std::string_view text);
    // Takes the next code point off the text; -1 at its end, 128 for a broken one.
    static int nextUtf8CodePoint(std::string_view& text);
    static void appendUtf8(std::string& text, uint32_t codePoint);
    // What ISO-8859-1 lacks is counted, and written as in der/TextEncoding.h; a text that is no UTF-8 stays
    // as it is.
    static std::string utf8ToLatin1(std::string_view text, int* replaced = nullptr);

    // Hex: hexToBin reads whole pairs in either case, a pair that is no number gives 00; the others write
    // lower case unless given other digits.
    static std::vector<uint8_t> hexToBin(std::string_view hex);
    static std::string binToHex(std::span<const uint8_t> bytes, std::string_view digits = "0123456789abcdef");
    static std::string binToHexColon(std::span<const uint8_t> bytes);  // 3f:a0:07

private:
    bool m_zeroMeansBinary;
    int m_expectedNulPercent = 70;
    int m_unexpectedNulPercent = 10;
};

std::string base64_encode(std::span<const uint8_t> bytes);  // in one line
// Decodes up to the first character that is not in the alphabet.
std::string base64_decode(std::string_view text);
