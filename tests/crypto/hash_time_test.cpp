/*
 * Checks the digests and the reading of time strings against fixed values, without the lab.
 * Digests are numbered in two ways, and unusable input gives an empty result or 0.
 */
#include <gtest/gtest.h>

#include "crypto/Hash.h"
#include "crypto/TimeConvert.h"

using namespace CordelCrypto;

namespace {

TEST(Hash, KeepsItsNumberingsApart) {
    const auto data = platform::bytesOf("abc");
    // The number of HashBlob, and that of the other functions for the same digest
    for (const auto& [blob, text] : {std::pair(0, 1), {1, 4}, {2, 5}, {3, 6}, {4, 3}, {5, 2}})
        EXPECT_EQ(CHash::HashBlob(data, blob), CHash::calculateHashBin(data, text));
    EXPECT_EQ(CHash::calculateHash(data, 3), "900150983CD24FB0D6963F7D28E17F72");
    EXPECT_EQ(CHash::calculateHash(data, 2), "8EB208F7E05D987A9B044A8E98C6B087F15A0BFC");
    // HashBlob counts from 0 to 5, so 6 and -1 are the first numbers outside on either side.
    EXPECT_TRUE(CHash::HashBlob(data, 6).empty() && CHash::HashBlob(data, -1).empty());
    EXPECT_EQ(CHash::calculateHash(data, 0), "");

    EXPECT_EQ(CHash::getHashAlgo("1.2.840.113549.1.1.4"), 3);
    EXPECT_EQ(CHash::getHashAlgo("1.2.840.113549.1.1.10"), 0);
    EXPECT_EQ(CHash::getHashAlgoName(0), "UKNOWN");
    EXPECT_EQ(CHash::getHashAlgoName(-1), "UNKNOWN");
}

TEST(TimeConvert, ReadsTheTimeOfATokenAsUtc) {
    // A leap day passes only in a leap year, fractions of a second are dropped, and 2100 needs
    // more than 31 bits.
    struct {
        const char* text;
        int64_t time;
    } const rows[] = {
        {"20240229120000Z", 1709208000}, {"20240101120000.5Z", 1704110400},
        {"20380101000000Z", 2145916800}, {"21000101000000Z", 4102444800},
        {"20230229120000Z", 0},          {"19691231235959Z", 0},
        {"20240101240000Z", 0},          {"2024010112", 0},
        {"D:20240101120000", 0},
    };
    for (const auto& row : rows) EXPECT_EQ(CTimeConvert(row.text).getTime(), row.time) << row.text;
    // A FILETIME counts steps of 100 ns from 1601, so time 0 is 11644473600 seconds times 10^7.
    EXPECT_EQ(CTimeConvert("").getFILETIME().ticks, 116444736000000000u);
    EXPECT_TRUE(CTimeConvert::IsValidDateString("(D:20240101120000-03'30')"));
    EXPECT_FALSE(CTimeConvert::IsValidDateString("D:20240101120000Z"));
}

}
