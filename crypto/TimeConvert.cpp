/*
 * Converts the digits of a UTC time to seconds since 1970 and checks whether a PDF date has a
 * zone.
 */
#include "crypto/TimeConvert.h"

#include "der/TokHelp.h"

#include <algorithm>
#include <chrono>

namespace CordelCrypto {

std::optional<int64_t> secondsOfDigits(std::string_view digits) {
    if (digits.size() < 14 || !std::ranges::all_of(digits.substr(0, 14), CTokHelp::isDigit)) return {};
    const auto number = [&](size_t start, size_t count) {
        int value = 0;
        for (const char digit : digits.substr(start, count)) value = value * 10 + (digit - '0');
        return value;
    };
    using namespace std::chrono;
    const year_month_day date{year(number(0, 4)), month(static_cast<unsigned>(number(4, 2))),
                              day(static_cast<unsigned>(number(6, 2)))};
    const int hour = number(8, 2), minute = number(10, 2), second = number(12, 2);
    // ok() knows the length of months, so 20240230 is refused. A leap second, 60, is refused as
    // well.
    if (!date.ok() || hour > 23 || minute > 59 || second > 59) return {};
    return sys_seconds(sys_days(date) + hours(hour) + minutes(minute) + seconds(second))
        .time_since_epoch()
        .count();
}

CTimeConvert::CTimeConvert(std::string_view genTime)
    : m_time(std::max<int64_t>(secondsOfDigits(genTime).value_or(0), 0)) {}

bool CTimeConvert::IsValidDateString(std::string_view text) {
    const size_t start = text.find("D:");
    // The 23 characters are "D:", 14 digits, the sign at 16, two digits, an apostrophe at 19, two
    // digits and an apostrophe at 22. Text before "D:" is allowed.
    if (start == text.npos || text.size() < start + 23) return false;
    text.remove_prefix(start);
    return (text[16] == '+' || text[16] == '-') && text[19] == '\'' && text[22] == '\'';
}

}  // namespace CordelCrypto
