/*
 * Converts between seconds since 1970, FileTime ticks and calendar fields, with the C library
 * doing the calendar work.
 */
#include "platform/Time.h"

namespace platform {

namespace {
constexpr int64_t epoch = 116444736000000000, second = 10000000;
}

FileTime toFileTime(int64_t seconds) {
    return {uint64_t(epoch + seconds * second)};
}

int64_t toSeconds(FileTime time) {
    int64_t ticks = int64_t(time.ticks) - epoch;
    // Rounds down, as division alone would round towards zero: -1 tick gives 0 - 1 = -1 second,
    // while -10000000 ticks give -1 - 0 = -1.
    return ticks / second - (ticks % second < 0);
}

FileTime fileTimeNow() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return {uint64_t(epoch + now.tv_sec * second + now.tv_nsec / 100)};
}

TimeRecord timeRecord(int64_t seconds) {
    std::tm local = localTime(seconds);
    long east = local.tm_gmtoff - (local.tm_isdst > 0 ? 3600 : 0);
    // Two hours east in summer: 7200 - 3600 = 3600, so the zone is -60 and the flag 1.
    return {seconds, 0, int16_t(-east / 60), int16_t(local.tm_isdst > 0)};
}

TimeRecord now() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    TimeRecord record = timeRecord(now.tv_sec);
    record.millitm = uint16_t(now.tv_nsec / 1000000);
    return record;
}

std::tm localTime(int64_t seconds) {
    std::tm fields{};
    localtime_r(&seconds, &fields);
    return fields;
}

std::tm utcTime(int64_t seconds) {
    std::tm fields{};
    gmtime_r(&seconds, &fields);
    return fields;
}

// mktime normalises the fields it is given, here only the copy.
int64_t fromLocal(std::tm fields, int daylightSaving) {
    fields.tm_isdst = daylightSaving;
    return mktime(&fields);
}

int64_t fromUtc(std::tm fields) {
    return timegm(&fields);
}

}
