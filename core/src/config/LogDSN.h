#pragma once

#include "apiext/src/Setting.h"

// The ODBC data source of the database logger.
class CLogDSN {
    CONFIG_SETTING(wxString, GetDSN, SetDSN);
    CONFIG_SETTING(wxString, GetUser, SetUser);
    CONFIG_SETTING(wxString, GetPassword, SetPassword);
};
