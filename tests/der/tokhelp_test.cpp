/*
 * Checks the text helpers of CTokHelp and the Base64 functions against tables of inputs and
 * expected results. Helpers that edit in place get a copy of each row's text, so that the row can
 * still name the input when a check fails. Many rows hold octets that aren't valid text, to pin
 * down what happens to broken or cut-off input.
 */
#include "der/TokHelp.h"

#include <gtest/gtest.h>

#include "platform/Bytes.h"

using namespace std::string_literals;
using platform::bytesOf;

namespace {

// Rows with zero octets need the suffix s, or their text would end at the first one. The marks at
// the start are separate literals where a following "a" would be read as another hex digit. The
// flag matters for FF 00 00 01: binary with it, Ansi without.
TEST(TokHelp, RecognisesEncodings) {
    struct {
        std::string data;
        bool zeroMeansBinary;
        int encoding;
    } const rows[] = {
        {"", true, CTokHelp::Ascii},
        {"plain", true, CTokHelp::Ascii},
        {"caf\xC3\xA9", true, CTokHelp::Utf8},
        {"caf\xE9", true, CTokHelp::Ascii},  // taken for a cut-off character
        {"caf\xE9 au lait", true, CTokHelp::Ansi},
        {"\xEF\xBB\xBF"s + "a", true, CTokHelp::Utf8WithBom},
        {"\xFF\xFE"s + "a\0"s, true, CTokHelp::Utf16LeWithBom},
        {"\xFE\xFF\0a"s, true, CTokHelp::Utf16BeWithBom},
        {"a\0\n\0b\0"s, true, CTokHelp::Utf16Le},
        {"\0a\0\r"s, true, CTokHelp::Utf16Be},
        {"\0t\0e\0x\0t"s, true, CTokHelp::Utf16Be},
        {"\0\0\0\0"s, true, CTokHelp::Binary},
        {"\xFF\0\0\1"s, true, CTokHelp::Binary},
        {"\xFF\0\0\1"s, false, CTokHelp::Ansi},
        {"\0t\0\xE4"s, false, CTokHelp::Ascii},
    };
    for (const auto& row : rows)
        EXPECT_EQ(CTokHelp(row.zeroMeansBinary).DetectEncoding(bytesOf(row.data)), row.encoding)
            << testing::PrintToString(row.data);
}

// Octal escapes take up to three digits, so \0053 is octet 5 and a "3", and \777 (511) keeps its
// low eight bits, 0xFF. A backslash before a line end removes both. Stray backslashes vanish when
// something else is decoded, but a lone \x stays and counts as unchanged.
TEST(TokHelp, DecodesEscapesOfLiteralStrings) {
    struct {
        std::string text, decoded;
        bool changed;
    } const rows[] = {
        {R"(a\(b\)\\)", R"(a(b)\)", true},
        {R"(\n\r\t\b\f)", "\n\r\t\b\f", true},
        {R"(\0053\53\5x\101\777)", "\0053+\5xA\xFF"s, true},
        {"a\\\r\nb\\\nc\\n", "abc\n", true},
        {R"(\x\n\)", "x\n", true},
        {R"(\x)", R"(\x)", false},
        {"plain", "plain", false},
    };
    for (const auto& row : rows) {
        std::string text = row.text;
        EXPECT_EQ(CTokHelp::unescapeLiteralString(text), row.changed) << row.text;
        EXPECT_EQ(text, row.decoded);
    }
}

TEST(TokHelp, EditsTexts) {
    const auto edited = [](auto edit, std::string text, std::string_view characters) {
        edit(text, characters);
        return text;
    };
    EXPECT_EQ(edited(CTokHelp::trimLeft, "    x ", " "), "x ");
    EXPECT_EQ(edited(CTokHelp::trimRight, " ab  ", " "), " ab");
    EXPECT_EQ(edited(CTokHelp::trimLeft, "   ", " "), "");
    EXPECT_EQ(edited(CTokHelp::trimRight, "   ", " "), "");
    // The last parenthesis before the quote closes the raw literal, so a\)) becomes a\): the
    // escaped one stays.
    EXPECT_EQ(edited(CTokHelp::trimRightUnescaped, R"(a\)))", ")"), R"(a\))");
    EXPECT_EQ(edited(CTokHelp::trimRightUnescaped, ")", ")"), "");
    // The replacement contains the text searched for and must not be searched again.
    EXPECT_EQ(CTokHelp::replaceAll("aXbXX", "X", "XX"), "aXXbXXXX");

    // Tokens count from 0. Blanks at either end make no empty token, and a run of them separates
    // only once.
    EXPECT_EQ(CTokHelp::getToken(" one\ttwo\r\nthree", 2), "three");
    EXPECT_EQ(CTokHelp::getToken("one two ", 2), std::nullopt);
    for (const auto& [text, number] : {std::pair(" -12x", -12), {"+7", 7}, {"x", 0}, {"+-7", 0}, {"", 0}})
        EXPECT_EQ(CTokHelp::textToInt(text), number) << text;
    EXPECT_TRUE(CTokHelp::isNumericText("-1.5") && !CTokHelp::isNumericText("12ab"));
}

// Characters outside Latin-1 count as replaced even if they get an octet of their own, like the
// euro sign (0x80). In the row of names ó isn't counted, but the other seven accented letters and
// the ẞ are. Invalid UTF-8 stays as it is.
TEST(TokHelp, ConvertsUtf8) {
    struct {
        std::string text, latin1;
        int replaced;
    } const rows[] = {
        {"ma\xC3\xB1"
         "ana",
         "ma\xF1"
         "ana",
         0},
        {"5 \xE2\x82\xAC", "5 \x80", 1},
        {"Michał Żółty, Šimon Němeček, Nguyễn, ẞ", "Michal Z\xF3lty, \x8Aimon Nemecek, Nguy\x65n, ?", 8},
        {"Cafe\xCC\x81 \xE6\xBC\xA2", "Cafe ?", 2},
        {"caf\xE9", "caf\xE9", 0},
        {"cut \xC3", "cut \xC3", 0},
    };
    for (const auto& row : rows) {
        // Starts at a value that no row expects, so a count that isn't written shows.
        int replaced = -1;
        EXPECT_EQ(CTokHelp::utf8ToLatin1(row.text, &replaced), row.latin1);
        EXPECT_EQ(replaced, row.replaced);
    }
    // The last code point of each encoded length and the first of the next.
    for (const uint32_t codePoint : {0x7F, 0x80, 0x7FF, 0x800, 0xFFFF, 0x10000, 0x10FFFF}) {
        std::string text;
        CTokHelp::appendUtf8(text, codePoint);
        std::string_view rest = text;
        EXPECT_TRUE(CTokHelp::isValidUtf8(text));
        EXPECT_EQ(CTokHelp::nextUtf8CodePoint(rest), codePoint);
        EXPECT_TRUE(rest.empty());
    }
    std::string_view broken = "\xE2\x82x";
    EXPECT_EQ(CTokHelp::nextUtf8CodePoint(broken), 128);
    EXPECT_EQ(broken, "x");
}

TEST(TokHelp, WritesHexAndBase64) {
    const std::vector<uint8_t> bytes{0x3F, 0xA0, 0x07};
    EXPECT_EQ(CTokHelp::binToHexColon(bytes), "3f:a0:07");
    // The seventh digit has no partner and is dropped.
    EXPECT_EQ(CTokHelp::hexToBin("3fA007f"), bytes);
    EXPECT_EQ(base64_encode({}), "");
    EXPECT_EQ(base64_encode(bytesOf("fo")), "Zm8=");
    const std::string large(3 * 1024 * 1024 + 1, 'a');  // longer than one piece
    const std::string text = base64_encode(bytesOf(large));
    // One octet remains after the last full group of three, so padding belongs at the very end and
    // not between pieces.
    EXPECT_EQ(text.size(), (large.size() + 2) / 3 * 4);
    EXPECT_EQ(text.substr(text.size() - 8), "YWFhYQ==");

    EXPECT_EQ(base64_decode("SGFsbG8="), "Hallo");
    EXPECT_EQ(base64_decode("SGFsbG8"), "Hallo");
    // Decoding ends at the first character outside the alphabet, here the line break.
    EXPECT_EQ(base64_decode("SGFs\nbG8="), "Hal");
}

}
