#pragma once

#include "platform/Time.h"

#include <cstdint>
#include <optional>
#include <string_view>

namespace CordelCrypto {

// Seconds since 1970 of yyyymmddhhmmss in UTC; what stands behind it is ignored. Nothing if that is no time.
std::optional<int64_t> secondsOfDigits(std::string_view digits);

// Reads the time of a time-stamp token: yyyymmddhhmmss in UTC; a fraction and the Z behind it are ignored.
// A text that is no such time leaves the time at 0, which is 1970-01-01.
class CTimeConvert {
public:
    explicit CTimeConvert(std::string_view genTime);

    // Whether a PDF date ("D:20240101120000+01'00'") names its zone.
    static bool IsValidDateString(std::string_view text);

    int64_t getTime() const { return m_time; }  // seconds since 1970
    platform::FileTime getFILETIME() const { return platform::toFileTime(m_time); }

private:
    int64_t m_time;
};

}  // namespace CordelCrypto
