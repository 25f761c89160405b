/*
 * Checks the date and string functions of CPdfHelper by calling them directly. Dates pass between
 * Unix seconds, the PDF form D:YYYYMMDDHHmmSS with an optional offset, and ISO 8601. The expected
 * local times belong to a zone at +01:00 in winter and +02:00 in summer, so the results hold only
 * under such a zone. ReplaceModDate is the one function here that works on an object and changes
 * its content in place.
 */
#include <gtest/gtest.h>

#include "pdf/PdfHelper.h"
#include "pdf/PdfObj.h"

namespace {

TEST(PdfDates, Validity) {
    for (const char* date : {"D:2020", "D:202002", "D:20200229120000", "D:20200229120000Z",
                             "D:20200229120000+01'00'", "D:20200229120000-05"})
        EXPECT_TRUE(CPdfHelper::IsValidDateString(date)) << date;
    // Among the flaws: half a month (20201), month 13, hour 25, an offset hour of 24 and minutes
    // cut to one digit. An offset of hours alone, as in -05 above, is still valid.
    for (const char* date : {"", "2020", "D:20201", "D:202013", "D:20200229250000", "D:20200229120000?01'00'",
                             "D:20200229120000+24'00'", "D:20200229120000+01'0", "D:20x0"})
        EXPECT_FALSE(CPdfHelper::IsValidDateString(date)) << date;
}

TEST(PdfDates, WinterSummerAndOtherZones) {
    // 1705316400 is 11:00 UTC, so 12:00 at +01:00; the July value is 10:00 UTC, so 12:00 at
    // +02:00. The last one exceeds 2147483647 and would not fit a signed 32-bit time.
    const std::pair<int64_t, const char*> local[] = {{1705316400, "D:20240115120000+01'00'"},
                                                     {1721037600, "D:20240715120000+02'00'"},
                                                     {4102484400, "D:21000101120000+01'00'"}};
    for (auto [time, date] : local) {
        EXPECT_EQ(CPdfHelper::Time2AdobeDateString(time), date);
        EXPECT_EQ(CPdfHelper::AdobeDateString2Time(date), time);
    }
    EXPECT_EQ(CPdfHelper::AdobeDateString2Time("D:20240115060000-05'00'"), 1705316400);
    EXPECT_EQ(CPdfHelper::AdobeDateString2Time("D:20240115120000+01'00"), 1705316400);
    EXPECT_EQ(CPdfHelper::AdobeDateString2Time("D:20240115110000Z"), 1705316400);
    // Without an offset the date is read as local time, here +01:00.
    EXPECT_EQ(CPdfHelper::AdobeDateString2Time("D:20240115120000"), 1705316400);
    EXPECT_EQ(CPdfHelper::AdobeDateString2Time("yesterday"), std::nullopt);
    // 2023 is no leap year, so the day itself has to be checked, not just its range of 1 to 31.
    EXPECT_EQ(CPdfHelper::AdobeDateString2Time("D:20230229"), std::nullopt);
}

TEST(PdfDates, OtherForms) {
    EXPECT_TRUE(CPdfHelper::IsValidDateString(CPdfHelper::NowPDF()));
    EXPECT_EQ(CPdfHelper::Convert8824DoubleH("D:20240115120000+1'00'"), "D:20240115120000+01'00'");
    EXPECT_EQ(CPdfHelper::Convert8824DoubleH("D:20240115120000+01'00"), "D:20240115120000+01'00'");
    EXPECT_EQ(CPdfHelper::Convert8824DoubleH("D:2024"), "D:2024");
    EXPECT_EQ(CPdfHelper::Convert8824to8601("D:20240115120000-05'00'"), "2024-01-15T12:00:00-05:00");
    // Z is turned into local time, 11:00 becoming 12:00+01:00, while a numeric offset as in the
    // line above is kept.
    EXPECT_EQ(CPdfHelper::Convert8824to8601("D:20240115110000Z"), "2024-01-15T12:00:00+01:00");
    EXPECT_EQ(CPdfHelper::Convert8824to8601("yesterday"), "");
    EXPECT_EQ(CPdfHelper::Time2LocaleDateString(1721037600), "2024-07-15 12:00:00 +02'00'");
    EXPECT_EQ(CPdfHelper::Time2LocaleDateString(1705316400, '.'), "2024.01.15 12:00:00 +01'00'");
}

TEST(PdfDates, OfOtherPrograms) {
    // A missing D: is added and fractions of a second are dropped. A Z after the fraction
    // survives, but the one-digit offset +2'00' goes with it. Text that is no date comes back
    // unchanged.
    const std::pair<const char*, const char*> dates[] = {
        {"D:20240115120000+01'00'", "D:20240115120000+01'00'"},
        {"D:20240115120000+0200", "D:20240115120000+02'00'"},
        {"D:20240115120000-03:30", "D:20240115120000-03'30'"},
        {"D:20240115120000.25+2'00'", "D:20240115120000"},
        {"D:20240115120000.123Z", "D:20240115120000Z"},
        {"20240115120000+01", "D:20240115120000+01"},
        {"2024", "D:2024"},
        {"D:20240115120000 UTC", "D:20240115120000"},
        {"yesterday", "yesterday"},
    };
    for (const auto& [date, standard] : dates) EXPECT_EQ(CPdfHelper::StandardDate(date), standard);
}

TEST(PdfDates, ModificationDateIsReplaced) {
    // An absent key is not added, the quote character of an attribute is kept, and a value without
    // its closing quote leaves the content as it was.
    const std::pair<const char*, const char*> cases[] = {
        {"<</A 1/ModDate(D:2001)/B(x)>>", "<</A 1/ModDate (D:20240115120000+01'00')/B(x)>>"},
        {"<</Title(x)>>", "<</Title(x)>>"},
        {"<xmp:ModifyDate>2001</xmp:ModifyDate><xap:MetadataDate>2001</xap:MetadataDate>",
         "<xmp:ModifyDate>2024-01-15T12:00:00+01:00</xmp:ModifyDate><xap:MetadataDate>2001</"
         "xap:MetadataDate>"},
        {"<a xmp:ModifyDate=\"2001\" b='it'/>", "<a xmp:ModifyDate=\"2024-01-15T12:00:00+01:00\" b='it'/>"},
        {"<a xmp:ModifyDate='2001'/>", "<a xmp:ModifyDate='2024-01-15T12:00:00+01:00'/>"},
        {"<a xmp:ModifyDate='2001", "<a xmp:ModifyDate='2001"},
    };
    for (const auto& [before, after] : cases) {
        CPdfObj obj;
        obj.SetContent(before);
        CPdfHelper::ReplaceModDate(obj, "D:20240115120000+01'00'");
        EXPECT_EQ(obj.GetContent(), after);
    }
}

TEST(PdfStrings, Escapes) {
    const std::pair<const char*, const char*> cases[] = {
        {"test", "test"}, {"te(st", "te\\(st"}, {"(te(1)st", "\\(te\\(1\\)st"}, {"a\\(b\\", "a\\\\\\(b\\\\"}};
    for (const auto& [text, escaped] : cases) EXPECT_EQ(CPdfHelper::CreateLiteralEscapeSeq(text), escaped);
    EXPECT_EQ(CPdfHelper::RemoveLiteralEscapeSeq("te\\(1\\)st"), "te(1)st");
    // Only the start of the text counts: an escape further in, as in a\(, gives false.
    EXPECT_TRUE(CPdfHelper::IsEscSequence("\\(a"));
    for (const char* text : {"(", "\\", "\\x", "a\\("}) EXPECT_FALSE(CPdfHelper::IsEscSequence(text)) << text;
}

}
