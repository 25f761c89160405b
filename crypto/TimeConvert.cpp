#include "crypto/TimeConvert.h"

#include "der/TokHelp.h"

#include <algorithm>
#include <chrono>

namespace CordelCrypto {

CTimeConvert::CTimeConvert(std::string_view genTime) {
    if (genTime.size() < 14 || !std::ranges::all_of(genTime.substr(0, 14), CTokHelp::isDigit)) return;
    const auto number = [&](size_t start, size_t count) {
        int value = 0;
        for (const char digit : genTime.substr(start, count)) value = value * 10 + (digit - '0');
        return value;
    };
    using namespace std::chrono;
    const year_month_day date{year(number(0, 4)), month(static_cast<unsigned>(number(4, 2))),
                              day(static_cast<unsigned>(number(6, 2)))};
    const int hour = number(8, 2), minute = number(10, 2), second = number(12, 2);
    if (date < year_month_day(1970y / 1 / 1) || !date.ok() || hour > 23 || minute > 59 || second > 59) return;
    m_time = sys_seconds(sys_days(date) + hours(hour) + minutes(minute) + seconds(second))
                 .time_since_epoch()
                 .count();
}

bool CTimeConvert::IsValidDateString(std::string_view text) {
    const size_t start = text.find("D:");
    if (start == text.npos || text.size() < start + 23) return false;
    text.remove_prefix(start);
    return (text[16] == '+' || text[16] == '-') && text[19] == '\'' && text[22] == '\'';
}

}  // namespace CordelCrypto
