#pragma once

#include <wx/object.h>
#include <wx/string.h>

namespace cordelapi::core {

// How a verification report renders its dates. Empty formats mean the message catalogue's.
class CReportSettings : public wxObject {
public:
    CReportSettings() = default;
    explicit CReportSettings(const CReportSettings* other);

    void init() { *this = CReportSettings(); }

    wxString getDatetimeFormat() const { return m_datetimeFormat; }
    void setDatetimeFormat(const wxString& format) { m_datetimeFormat = format; }
    wxString getDateFormat() const { return m_dateFormat; }
    void setDateFormat(const wxString& format) { m_dateFormat = format; }
    wxString getTimeFormat() const { return m_timeFormat; }
    void setTimeFormat(const wxString& format) { m_timeFormat = format; }
    double getTimeOffset() const { return m_timeOffset; }  // hours
    void setTimeOffset(double hours) { m_timeOffset = hours; }
    bool getTimeUTC() const { return m_timeUTC; }
    void setTimeUTC(bool utc) { m_timeUTC = utc; }

private:
    wxString m_datetimeFormat;
    wxString m_dateFormat;
    wxString m_timeFormat;
    double m_timeOffset = 0.0;
    bool m_timeUTC = false;
};

}
