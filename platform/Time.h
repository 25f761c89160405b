#pragma once
// UTC in 64 bits inside; local time only for texts that people read.

#include <compare>
#include <cstdint>
#include <ctime>

namespace platform {

// 100-nanosecond steps since 1601-01-01 UTC, as certificates' dates cross the library borders.
struct FileTime {
    uint64_t ticks = 0;
    auto operator<=>(const FileTime&) const = default;
};
FileTime toFileTime(int64_t secondsSince1970);
int64_t toSeconds(FileTime time);
FileTime fileTimeNow();

// A moment with the zone it was seen in.
struct TimeRecord {
    int64_t time = 0;  // seconds since 1970 UTC
    uint16_t millitm = 0;
    int16_t timezone = 0;  // minutes west of UTC, without daylight saving
    int16_t dstflag = 0;   // daylight saving in effect at that moment
};
TimeRecord now();
TimeRecord timeRecord(int64_t secondsSince1970);

std::tm localTime(int64_t secondsSince1970);
std::tm utcTime(int64_t secondsSince1970);
int64_t fromLocal(std::tm fields, int daylightSaving = -1);  // -1: find out
int64_t fromUtc(std::tm fields);

}
