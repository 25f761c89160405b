#pragma once

#include "apiext/src/Setting.h"

// Settings of the engine that signs documents sent over the remote console.
class NetworkConnectorEngineProperties {
    CONFIG_SETTING(wxString, GetInputdir, SetInputdir);
    CONFIG_SETTING(wxString, GetBackupdir, SetBackupdir);
    CONFIG_SETTING(bool, IsBackupDocuments, SetBackupDocuments, false);
    CONFIG_SETTING(wxString, GetPKCS7Ext, SetPKCS7Ext, "p7s");
};
