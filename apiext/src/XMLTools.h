#pragma once

#include <wx/datetime.h>
#include <wx/string.h>

#include "apiext/src/ReportSettings.h"

namespace cordelapi::core {

// Turns dates, flags and bytes into the texts of reports and visible signatures.
// Formats are strftime's, and "%1d", "%1m", "%1H", "%1I", "%1M", "%1S" leave the leading zero out.
// A date that isn't valid gives an empty text.
class XMLTools {
public:
    static wxString DateTimeToXML(const wxDateTime& time, const wxString& format,
                                  const CReportSettings* settings, bool escape);
    static wxString DateToXML(const wxDateTime& time, const wxString& format, const CReportSettings* settings,
                              bool escape, bool plainDate);
    static wxString TimeToXML(const wxDateTime& time, const wxString& format, const CReportSettings* settings,
                              bool escape);

    static wxString DateTimeAsString(const wxDateTime& time, const wxString& format, double offsetHours,
                                     bool utc);
    static wxString DateAsString(const wxDateTime& time, const wxString& format, double offsetHours, bool utc,
                                 bool plainDate);
    static wxString TimeAsString(const wxDateTime& time, const wxString& format, double offsetHours,
                                 bool utc);

    static wxString BoolToXML(bool value) { return value ? "true" : "false"; }
    static bool isXMLChar(wxUniChar c);  // XML has no form for the others
    static wxString replaceSpecialChars(const wxString& text);
    static wxString convertToXMLString(bool value) { return BoolToXML(value); }
    // Also takes texts whose characters are the bytes of a UTF-8 text.
    static wxString convertToXMLString(const wxString& text);
    static wxString BinaryToHex(const void* data, int length);  // digests: empty below 10 bytes

    // Shared with the visible signature.
    static wxDateTime AddTimeOffset(const wxDateTime& time, double hours);
    static wxString FormatUTCString(double offsetHours);
    static wxString formatDateTime(const wxDateTime& time, const wxString& format,
                                   const wxDateTime::TimeZone& zone = wxDateTime::Local);
};

// Texts whose characters are the bytes of a UTF-8 text, as real characters; any other text unchanged.
wxString DecodeFromUTF8(const wxString& text);

}
