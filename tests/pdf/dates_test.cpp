#include <gtest/gtest.h>

#include "pdf/PdfHelper.h"

namespace {

TEST(PdfDates, Validity) {
    for (const char* date : {"D:2020", "D:202002", "D:20200229120000", "D:20200229120000Z",
                             "D:20200229120000+01'00'", "D:20200229120000-05"})
        EXPECT_TRUE(CPdfHelper::IsValidDateString(date)) << date;
    for (const char* date : {"", "2020", "D:20201", "D:202013", "D:20200229250000", "D:20200229120000?01'00'",
                             "D:20200229120000+24'00'", "D:20200229120000+01'0", "D:20x0"})
        EXPECT_FALSE(CPdfHelper::IsValidDateString(date)) << date;
}

TEST(PdfDates, WinterSummerAndOtherZones) {
    const std::pair<int64_t, const char*> local[] = {{1705316400, "D:20240115120000+01'00'"},
                                                     {1721037600, "D:20240715120000+02'00'"},
                                                     {4102484400, "D:21000101120000+01'00'"}};
    for (auto [time, date] : local) {
        EXPECT_EQ(CPdfHelper::Time2AdobeDateString(time), date);
        EXPECT_EQ(CPdfHelper::AdobeDateString2Time(date), time);
    }
    EXPECT_EQ(CPdfHelper::AdobeDateString2Time("D:20240115060000-05'00'"), 1705316400);
    EXPECT_EQ(CPdfHelper::AdobeDateString2Time("D:20240115110000Z"), 1705316400);
    EXPECT_EQ(CPdfHelper::AdobeDateString2Time("D:20240115120000"), 1705316400);
    EXPECT_EQ(CPdfHelper::AdobeDateString2Time("yesterday"), std::nullopt);
}

}
