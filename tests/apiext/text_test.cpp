/*
 * Tests how text changes between the library's wxString and octets: for paths, for PDFs, as
 * Base64, as stored passwords and in XML reports. Most tests go there and back, or feed in octets
 * that can be read in two ways. Where octets are not valid UTF-8 they are taken as Windows-1252,
 * and that choice must neither lose a character nor change a file name.
 */
#include "apiext/src/Text.h"

#include <gtest/gtest.h>

#include "apiext/src/Base64Coder.h"
#include "apiext/src/XMLPasswordCoder.h"
#include "apiext/src/XMLTools.h"
#include "der/TextEncoding.h"
#include "der/TokHelp.h"

using namespace cordelapi;
using namespace cordelapi::core;

// The test program runs in the "C" locale, like a service that nobody gave one.

TEST(Text, KeepsEveryCharacterWithoutALocale) {
    const wxString text = wxString::FromUTF8("Grüße €");
    EXPECT_EQ(text::path(text), "Grüße €");
    // The euro sign becomes 0x80, which it has in Windows-1252 but not in ISO-8859-1. The literal
    // is split because the "e" would otherwise be read as another digit of the escape before it.
    EXPECT_EQ(text::latin1(text),
              "Gr\xFC\xDF"
              "e \x80");
    // Characters that the code page lacks are replaced by similar letters and not by question
    // marks, while the ó has a place of its own and is kept.
    EXPECT_EQ(text::latin1(wxString::FromUTF8("Michał Żółty")), "Michal Z\xF3lty");
    EXPECT_EQ(text::fromBytes("Grüße €"), text);
    EXPECT_EQ(text::fromBytes("Gr\xFC\xDF"
                              "e"),
              text.Left(5));
    // 0x81 has no character in Windows-1252 and is kept as the control character with the same
    // number. Nothing may be dropped, or the octets could not be restored.
    EXPECT_EQ(text::fromBytes("\x80 \x96 \x81"), wxString::FromUTF8("€ – \u0081"));
    // The cast makes clear to the compiler which overload is meant. A null pointer counts as an
    // empty text.
    EXPECT_EQ(text::fromBytes(static_cast<const char*>(nullptr)), "");
}

// Whoever writes a PDF guesses whether a text is UTF-8.
TEST(Text, ReachesPdfsAsItIs) {
    // Runs through the pairs that can begin a UTF-8 sequence, alone and with a third octet that
    // can or cannot continue it. Read as Windows-1252, C3 BC is the text "Ã¼", but as UTF-8 it
    // would be "ü". forPdf() therefore has to write such texts so that the reader cannot take them
    // for something else.
    for (int lead = 0xC2; lead < 0xF0; ++lead)
        for (int next = 0x80; next < 0xC0; ++next) {
            const std::string octets{char(lead), char(next)};
            for (const std::string& each : {octets, octets + "\x85", octets + "\xDF"}) {
                const std::u16string units = windows1252ToUtf16(each);
                const wxString text(std::wstring(units.begin(), units.end()));
                // ASSERT stops at the first failure; otherwise a single mistake could be reported
                // thousands of times.
                ASSERT_EQ(CTokHelp::utf8ToLatin1(text::forPdf(text)), each) << text::utf8(text);
            }
        }
    EXPECT_EQ(text::forPdf(wxString::FromUTF8("Žižek")),
              "\x8Ei\x9E"
              "ek");
}

// Also those that read alike, or look like what stands for such octets in a text.
TEST(Text, NamesKeepTheirOctets) {
    // The names include proper UTF-8, single octets that are none, and both in one name. ED B2 80
    // would be the code U+DC80, half of a surrogate pair, and C0 80 is a longer form than UTF-8
    // allows. Each has to come back octet by octet, or the file would not be found again.
    for (const char* name : {"/a/ü.pdf", "/a/\xFC.pdf", "/\xFC/ü \x80.pdf", "/\xED\xB2\x80", "\xC0\x80", ""})
        EXPECT_EQ(text::path(text::fromPath(name)), name);
    // One octet that is not UTF-8 decides for the whole name: for display all of it is read as
    // Windows-1252, so the "ü" that was proper UTF-8 appears as two characters. Written as latin1,
    // the original octets return.
    const wxString latin = text::fromPath("/\xFC/ü \x80");
    EXPECT_EQ(text::utf8(latin), "/ü/Ã¼ €");
    EXPECT_EQ(text::latin1(latin), "/\xFC/\xC3\xBC \x80");
}

TEST(Base64, CodesAllBytesAndStopsAtForeignCharacters) {
    const unsigned char bytes[] = {0xFF, 0x80, 0x00, 0xFE};
    // FF 80 00 gives the values 63, 56, 0 and 0, hence "/4AA". FE alone fills two characters, and
    // two signs pad the group.
    EXPECT_EQ(Base64Coder::encodeBase64Byte(bytes, 4), "/4AA/g==");
    EXPECT_EQ(Base64Coder::encodeBase64Byte(bytes, 3), "/4AA");
    EXPECT_EQ(Base64Coder::encodeBase64Byte(nullptr, 3), "");
    EXPECT_EQ(Base64Coder::decodeBase64byte("/4AA/g=="), platform::Bytes(bytes, bytes + 4));
    // This variant is lenient: it returns what it read before the line break, and it does without
    // padding. A single character holds just six bits, too few for an octet, so nothing comes out.
    EXPECT_EQ(Base64Coder::decodeBase64Str("YWJj\nZGVm"), "abc");
    EXPECT_EQ(Base64Coder::decodeBase64Str("YW"), "a");
    EXPECT_EQ(Base64Coder::decodeBase64Str("Y"), "");
    EXPECT_EQ(Base64Coder::decodeBase64("AAAA"), platform::Bytes(3));
    // decodeBase64() is strict where the variant above is not: a foreign character, missing
    // padding or padding in the wrong place makes the whole text fail, and an empty optional tells
    // this apart from empty data.
    for (const char* broken : {"YW!j", "YWJ", "=", "YW=j"}) {
        EXPECT_FALSE(Base64Coder::decodeBase64(broken)) << broken;
    }
}

TEST(PasswordCoder, EveryEncodingGivesThePasswordBack) {
    const CXMLPasswordCoder coder;
    // The passwords cover the empty one, one for which the key has to be repeated, and one with
    // characters outside ASCII.
    for (const char* password : {"", "secret", "a password that is longer than its key", "Schlüssel €"}) {
        for (int encoding : {0, 1, 2}) {
            const wxString plain = wxString::FromUTF8(password);
            const wxString stored = coder.EncodePassword(plain, encoding);
            EXPECT_EQ(coder.DecodePassword(stored, encoding), plain) << password << " " << encoding;
            // Encoding 0 stores the password unchanged. The others must alter it, except that an
            // empty one stays empty.
            EXPECT_EQ(stored == plain, encoding == 0 || plain.empty()) << password << " " << encoding;
        }
    }
    // Each character becomes four hexadecimal digits after an exclusive or with the key: 0x61 with
    // 0x41 is 0x20, and 0x31 with 0x41 is 0x70. The key of one letter is used again for the second
    // character.
    EXPECT_EQ(CXMLPasswordCoder("A").EncodePassword("a1", 2), "00200070");
    // With the key that existing files were written with.
    EXPECT_EQ(coder.DecodePassword("0010005600350040000C00D4", 2), "aaaaaa");
    // Stored by an earlier version: the bytes are ISO-8859-1.
    EXPECT_EQ(coder.DecodePassword("/OQ=", 1), wxString::FromUTF8("üä"));

    EXPECT_EQ(CXMLPasswordCoder::decodePasswordEncoding("APPKEY"), 2);
    EXPECT_EQ(CXMLPasswordCoder::decodePasswordEncoding("plain"), 0);
    // A number outside the known encodings gets the name for no encoding.
    EXPECT_EQ(CXMLPasswordCoder::encodePasswordEncoding(3), "none");
}

TEST(XMLTools, DatesFollowFormatOffsetAndZone) {
    const wxDateTime winter(5, wxDateTime::Mar, 2015, 9, 7, 3);
    const wxDateTime summer(5, wxDateTime::Jul, 2015, 9, 7, 3);
    // The expected texts need a local zone that is one hour ahead of UTC in March and two in July.
    // Then 09:07 in July is 07:07 in UTC, and an offset of -5.5 gives 01:37. An offset of 2.3
    // hours adds 2 hours and 18 minutes. 24 is out of range and ignored, and an invalid time gives
    // an empty text.
    const struct {
        wxDateTime time;
        const char* format;
        double offset;
        bool utc;
        const char* text;
    } cases[] = {
        {winter, "", 0, false, "05.03.2015 09:07:03"},
        {winter, "%1d.%1m.%Y %1H", 0, false, "5.3.2015 9"},
        {winter, "", 0, true, "05.03.2015 08:07:03 [UTC]"},
        {summer, "", 0, true, "05.07.2015 07:07:03 [UTC]"},
        {summer, "", 1, true, "05.07.2015 08:07:03 [UTC+1]"},
        {summer, "", -5.5, true, "05.07.2015 01:37:03 [UTC-5½]"},
        {summer, "", 2.3, true, "05.07.2015 09:25:03 [UTC+2.3]"},
        {summer, "", 24, true, "05.07.2015 07:07:03 [UTC]"},
        {wxDateTime(), "", 0, false, ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(XMLTools::DateTimeAsString(c.time, c.format, c.offset, c.utc), wxString::FromUTF8(c.text));
    }
    EXPECT_EQ(XMLTools::TimeAsString(summer, "", 1, true), "08:07:03");
    const wxDateTime never(31, wxDateTime::Dec, 9999);
    // Although the format asks for the year alone, the whole date is expected here.
    EXPECT_EQ(XMLTools::DateAsString(never, "%Y", 0, false, true), "31.12.9999");

    // The format of the settings goes before the one passed in, which is used when there are no
    // settings. What comes out of the format is escaped for XML, since the format may contain any
    // character.
    CReportSettings settings;
    settings.setDatetimeFormat("<%Y>");
    EXPECT_EQ(XMLTools::DateToXML(summer, "%d", &settings, true, false), "&lt;2015&gt;");
    EXPECT_EQ(XMLTools::DateToXML(summer, "%d", nullptr, true, false), "05");
}

TEST(XMLTools, TakesRealCharactersAndBytesAlike) {
    const wxString cheese = wxString::FromUTF8("Käse & Wein");
    const wxString escaped = wxString::FromUTF8("Käse &amp; Wein");
    EXPECT_EQ(XMLTools::convertToXMLString(cheese), escaped);
    // The octets of UTF-8 are turned into one character each here, so the text holds "Ã¤" and must
    // still come out as "ä". The line after it does the same with a single octet that is not
    // UTF-8.
    EXPECT_EQ(XMLTools::convertToXMLString(text::fromLatin1("Käse & Wein")), escaped);
    EXPECT_EQ(XMLTools::convertToXMLString(text::fromPath("K\xE4se & Wein")), escaped);
    // The length is passed along, so zeros in the data do not end it: ten octets give twenty
    // digits. With nine octets the result is empty.
    EXPECT_EQ(XMLTools::BinaryToHex("\x0A\xFF\0\0\0\0\0\0\0\0", 10), "0AFF0000000000000000");
    EXPECT_EQ(XMLTools::BinaryToHex("123456789", 9), "");
}
