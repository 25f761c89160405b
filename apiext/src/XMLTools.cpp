/*
 * Formats points in time for reports and escapes text for XML. The ToXML methods unpack the report
 * settings, choose a format and pass on to the AsString methods, which fall back to message texts
 * for a missing format, shift the time and end in formatDateTime. The offset is added to the time
 * itself, so a shifted value is for display only and no longer names the real moment.
 */
#include "apiext/src/XMLTools.h"

#include <algorithm>
#include <cmath>

#include "apiext/src/Messages.h"
#include "apiext/src/Text.h"
#include "der/Asn1.h"

namespace cordelapi::core {

namespace {

// An offset of up to 0.01 hours (36 seconds), or of 24 hours and more, counts as none, both for
// the shift and for the label.
bool isOffset(double hours) {
    return std::fabs(hours) > 0.01 && std::fabs(hours) < 24;
}

wxString firstFilled(std::initializer_list<wxString> formats) {
    const auto filled =
        std::find_if(formats.begin(), formats.end(), [](const wxString& f) { return !f.empty(); });
    return filled == formats.end() ? wxString() : *filled;
}

wxString orMessage(const wxString& format, int id) {
    return format.empty() ? I18N::CMsg::getMsgText(id) : format;
}

}

// Null leaves the default settings, which lets the ToXML methods take their settings as optional.
CReportSettings::CReportSettings(const CReportSettings* other) {
    if (other) *this = *other;
}

wxDateTime XMLTools::AddTimeOffset(const wxDateTime& time, double hours) {
    // Whole minutes, cut off toward zero: 5.75 hours add 345, and -3.5 hours take away 210.
    return isOffset(hours) ? time + wxTimeSpan::Minutes(long(hours * 60)) : time;
}

wxString XMLTools::FormatUTCString(double hours) {
    if (!isOffset(hours)) return " [UTC]";
    const double size = std::fabs(hours);
    // The sign is handled apart from the size: -3.5 gives whole 3 and fraction 0.5, hence UTC-3½.
    // An offset of 5.3 matches no quarter and is written as 5.3.
    const int whole = int(size);
    const double fraction = size - whole;
    wxString label = hours < 0 ? " [UTC-" : " [UTC+";
    const struct {
        double fraction;
        int sign;
    } quarters[] = {{0.25, 0xBC}, {0.5, 0xBD}, {0.75, 0xBE}};  // ¼ ½ ¾
    const auto quarter = std::find_if(std::begin(quarters), std::end(quarters), [&](const auto& q) {
        return std::fabs(fraction - q.fraction) <= 0.01;
    });
    if (fraction <= 0.01) {
        label << whole;
    } else if (quarter != std::end(quarters)) {
        label << whole << wxUniChar(quarter->sign);
    } else {
        label += wxString::FromCDouble(size, 1);
    }
    return label + "]";
}

wxString XMLTools::formatDateTime(const wxDateTime& time, const wxString& format,
                                  const wxDateTime::TimeZone& zone) {
    if (!time.IsValid()) return {};
    if (format.empty()) return time.Format(wxDefaultDateTimeFormat, zone);
    wxString full = format;
    for (const char* const code : {"d", "m", "H", "I", "M", "S"}) {
        // strftime doesn't know these codes, so they are filled in first and the rest is left to
        // Format. With %1H the hour 09 gives 9 and 00 gives 0, as only one zero is taken off.
        const wxString shortCode = wxString("%1") + code;
        if (!full.Contains(shortCode)) continue;
        wxString value = time.Format(wxString("%") + code, zone);
        if (value.length() > 1 && value[0] == '0') value.erase(0, 1);
        full.Replace(shortCode, value);
    }
    return time.Format(full, zone);
}

wxString XMLTools::DateTimeAsString(const wxDateTime& time, const wxString& format, double offsetHours,
                                    bool utc) {
    if (!time.IsValid()) return {};
    const wxString text =
        formatDateTime(AddTimeOffset(time, offsetHours), orMessage(format, I18N::CMsg::DATE_TIME_FORMAT),
                       utc ? wxDateTime::UTC : wxDateTime::Local);
    // Only an empty format gets the zone label; a caller with a format of its own has to add one
    // itself.
    return utc && format.empty() ? text + FormatUTCString(offsetHours) : text;
}

wxString XMLTools::DateAsString(const wxDateTime& time, const wxString& format, double offsetHours, bool utc,
                                bool plainDate) {
    const wxString dateFormat = I18N::CMsg::getMsgText(I18N::CMsg::DATE_FORMAT);
    // With plainDate, a date in the year 9999 is printed in the message format, whatever format
    // was passed in.
    if (plainDate && time.IsValid() && time.GetYear() == 9999) return time.Format(dateFormat);
    const wxString used = format.empty() ? dateFormat : format;
    // A plain date is a calendar day and isn't shifted: at -1 hour, midnight of 1 March would
    // print as the last day of February.
    return plainDate ? DateTimeAsString(time, used, 0, false)
                     : DateTimeAsString(time, used, offsetHours, utc);
}

wxString XMLTools::TimeAsString(const wxDateTime& time, const wxString& format, double offsetHours,
                                bool utc) {
    return DateTimeAsString(time, orMessage(format, I18N::CMsg::TIME_FORMAT), offsetHours, utc);
}

wxString XMLTools::DateTimeToXML(const wxDateTime& time, const wxString& format,
                                 const CReportSettings* settings, bool escape) {
    const CReportSettings used(settings);
    // A format from the settings wins over the argument, and with either one filled the UTC label
    // is left out.
    const wxString text = DateTimeAsString(time, firstFilled({used.getDatetimeFormat(), format}),
                                           used.getTimeOffset(), used.getTimeUTC());
    return escape ? replaceSpecialChars(text) : text;
}

wxString XMLTools::DateToXML(const wxDateTime& time, const wxString& format, const CReportSettings* settings,
                             bool escape, bool plainDate) {
    const CReportSettings used(settings);
    const wxString text =
        DateAsString(time, firstFilled({used.getDateFormat(), used.getDatetimeFormat(), format}),
                     used.getTimeOffset(), used.getTimeUTC(), plainDate);
    return escape ? replaceSpecialChars(text) : text;
}

wxString XMLTools::TimeToXML(const wxDateTime& time, const wxString& format, const CReportSettings* settings,
                             bool escape) {
    const CReportSettings used(settings);
    const wxString text =
        TimeAsString(time, firstFilled({used.getTimeFormat(), used.getDatetimeFormat(), format}),
                     used.getTimeOffset(), used.getTimeUTC());
    return escape ? replaceSpecialChars(text) : text;
}

bool XMLTools::isXMLChar(wxUniChar c) {
    const auto code = c.GetValue();
    const bool isSurrogate = code >= 0xD800 && code <= 0xDFFF;
    return code == '\t' || code == '\n' || code == '\r' ||
           (code >= ' ' && !isSurrogate && code != 0xFFFE && code != 0xFFFF);
}

wxString XMLTools::replaceSpecialChars(const wxString& text) {
    wxString escaped;
    for (const wxUniChar c : text::readable(text))
        if (isXMLChar(c)) escaped += c;
    // The ampersand has to go first, or those that the later replacements bring in would be
    // escaped again.
    escaped.Replace("&", "&amp;");
    escaped.Replace("<", "&lt;");
    escaped.Replace(">", "&gt;");
    escaped.Replace("\"", "&quot;");
    escaped.Replace("'", "&apos;");
    return escaped;
}

wxString XMLTools::convertToXMLString(const wxString& text) {
    return replaceSpecialChars(DecodeFromUTF8(text));
}

wxString XMLTools::BinaryToHex(const void* data, int length) {
    // The lower bound also stops a negative length, which the cast to size_t would turn into a
    // huge one.
    if (!data || length < 10) return {};
    return CASN1::toHex({static_cast<const uint8_t*>(data), size_t(length)});
}

// Only a text without characters above 255 can be bytes; real characters are left alone.
wxString DecodeFromUTF8(const wxString& text) {
    const bool mayBeBytes =
        std::all_of(text.begin(), text.end(), [](wxUniChar c) { return c.GetValue() <= 0xFF; });
    return mayBeBytes ? text::fromBytes(text::latin1(text)) : text;
}

}
