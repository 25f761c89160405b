#pragma once

#include "core/src/config/Setting.h"

// The node database that an engine of a larger installation works for; ids of -1 mean none.
class CQMProNodeDescriptor {
    CONFIG_SETTING(wxString, GetDSN, SetDSN);
    CONFIG_SETTING(wxString, GetUser, SetUser);
    CONFIG_SETTING(wxString, GetPassword, SetPassword);
    CONFIG_SETTING(int, GetSiteId, SetSiteId, -1);
    CONFIG_SETTING(int, GetNodeId, SetNodeId, -1);
};
