#pragma once

#include <wx/object.h>

#include "apiext/src/Setting.h"

namespace cordelapi::core {

// How a verification report renders its dates. Empty formats mean the message catalogue's.
class CReportSettings : public wxObject {
public:
    CReportSettings() = default;
    explicit CReportSettings(const CReportSettings* other);

    void init() { *this = CReportSettings(); }

    CONFIG_SETTING(wxString, getDatetimeFormat, setDatetimeFormat);
    CONFIG_SETTING(wxString, getDateFormat, setDateFormat);
    CONFIG_SETTING(wxString, getTimeFormat, setTimeFormat);
    CONFIG_SETTING(double, getTimeOffset, setTimeOffset, 0);  // hours
    CONFIG_SETTING(bool, getTimeUTC, setTimeUTC, false);
};

}
