#include <cstdlib>
#include <ctime>

#include "pdf/Concat.h"
#include "pdf/PdfHelper.h"
#include "pdf/PdfObj.h"
#include "platform/Time.h"

namespace {

// The digits of a date: where each part stands and its range. What lies behind the end is absent.
struct Part {
    size_t pos, length;
    int min, max, absent;
};
constexpr Part year{2, 4, 0, 9999, 0};
constexpr Part month{6, 2, 1, 12, 1};
constexpr Part day{8, 2, 1, 31, 1};
constexpr Part hour{10, 2, 0, 23, 0};
constexpr Part minute{12, 2, 0, 59, 0};
constexpr Part second{14, 2, 0, 59, 0};
constexpr size_t zonePos = 16;
constexpr Part zoneHour{17, 2, 0, 23, 0};
constexpr Part zoneMinute{20, 2, 0, 59, 0};

// -1 for anything but digits
int read(std::string_view date, const Part& part) {
    if (date.size() < part.pos + part.length) return part.absent;
    int value = 0;
    for (char c : date.substr(part.pos, part.length)) {
        if (c < '0' || c > '9') return -1;
        value = value * 10 + (c - '0');
    }
    return value;
}

// Followed by the zone: +01'00'
std::string localDate(int64_t secondsSince1970, const char* format) {
    const std::tm fields = platform::localTime(secondsSince1970);
    char date[64];
    std::strftime(date, sizeof date, format, &fields);
    const auto offset = std::labs(fields.tm_gmtoff / 60);
    return concat(date, fields.tm_gmtoff < 0 ? "-" : "+", numbers::padded(offset / 60, 2), "'",
                  numbers::padded(offset % 60, 2), "'");
}
}

bool CPdfHelper::IsValidDateString(std::string_view date) {
    constexpr size_t lengths[] = {6, 8, 10, 12, 14, 16, 17, 19, 23};
    bool known = false;
    for (size_t length : lengths) known = known || date.size() == length;
    if (!known || !date.starts_with("D:")) return false;
    for (const Part& part : {year, month, day, hour, minute, second, zoneHour, zoneMinute}) {
        int value = read(date, part);
        if (value < part.min || value > part.max) return false;
    }
    return date.size() <= zonePos || std::string_view("+-Z").find(date[zonePos]) != std::string_view::npos;
}

std::optional<int64_t> CPdfHelper::AdobeDateString2Time(std::string_view text) {
    const std::string date = Convert8824DoubleH(text);
    if (!IsValidDateString(date)) return {};
    std::tm fields{};
    fields.tm_year = read(date, year) - 1900;
    fields.tm_mon = read(date, month) - 1;
    fields.tm_mday = read(date, day);
    fields.tm_hour = read(date, hour);
    fields.tm_min = read(date, minute);
    fields.tm_sec = read(date, second);
    // The 30th of February would become a day in March.
    std::tm normal = fields;
    timegm(&normal);
    if (normal.tm_mday != fields.tm_mday) return {};
    if (date.size() <= zonePos) return platform::fromLocal(fields);
    int offset = read(date, zoneHour) * 3600 + read(date, zoneMinute) * 60;
    return platform::fromUtc(fields) - (date[zonePos] == '-' ? -offset : offset);
}

std::string CPdfHelper::StandardDate(std::string_view text) {
    const std::string date = Convert8824DoubleH(concat(text.starts_with("D:") ? "" : "D:", text));
    const std::string start = date.substr(0, zonePos);
    if (!IsValidDateString(start)) return std::string(text);
    if (IsValidDateString(date)) return date;
    std::string zone;
    for (const char c : date.substr(std::min(date.find_first_of("+-Z", zonePos), date.size())))
        if (c != '\'' && c != ':') zone += c;
    if (zone.size() == 3) zone += "00";
    if (zone.size() == 5) zone = concat(zone.substr(0, 3), "'", zone.substr(3), "'");
    return IsValidDateString(start + zone) ? start + zone : start;
}

std::string CPdfHelper::Time2AdobeDateString(int64_t secondsSince1970) {
    return localDate(secondsSince1970, "D:%Y%m%d%H%M%S");
}

std::string CPdfHelper::Time2LocaleDateString(int64_t secondsSince1970, char separator) {
    return localDate(secondsSince1970, separator == '.' ? "%Y.%m.%d %H:%M:%S " : "%Y-%m-%d %H:%M:%S ");
}

std::string CPdfHelper::NowPDF() {
    return Time2AdobeDateString(platform::now().time);
}

std::string CPdfHelper::Convert8824DoubleH(std::string_view date) {
    std::string result(date);
    if (date.size() != 22) return result;
    if (date[18] == '\'') result.insert(zoneHour.pos, 1, '0');
    if (date[19] == '\'') result += '\'';
    return result;
}

std::string CPdfHelper::Convert8824to8601(std::string_view date) {
    const std::string full = Convert8824DoubleH(date);
    const auto time = AdobeDateString2Time(full);
    if (!time) return {};
    // The zone stays when there is one.
    const std::string text = full.size() == 23 ? full : Time2AdobeDateString(*time);
    const auto part = [&](size_t pos, size_t length = 2) {
        return std::string_view(text).substr(pos, length);
    };
    return concat(part(2, 4), "-", part(6), "-", part(8), "T", part(10), ":", part(12), ":", part(14),
                  part(16, 3), ":", part(20));
}

void CPdfHelper::ReplaceModDate(CPdfObj& obj, std::string_view date) {
    const std::string xmpDate = Convert8824to8601(date);
    if (xmpDate.empty()) return;
    std::string text(obj.GetContent());
    for (std::string_view key : {"pdf:ModDate", "xmp:ModifyDate", "xap:ModifyDate", "xap:MetadataDate"}) {
        const size_t pos = text.find(key);
        if (pos == text.npos) continue;
        // <xmp:ModifyDate>DATE</xmp:ModifyDate> or xmp:ModifyDate="DATE"
        const bool isElement = pos > 0 && text[pos - 1] == '<';
        const size_t open = text.find_first_of(isElement ? ">" : "'\"", pos);
        if (open == text.npos) return;
        const size_t close = text.find(isElement ? '<' : text[open], open + 1);
        if (close == text.npos) return;
        obj.SetContent(text.replace(open + 1, close - open - 1, xmpDate));
        return;
    }
    obj.ReplaceDictionaryEntry("/ModDate", concat("(", Convert8824DoubleH(date), ")"));
}
