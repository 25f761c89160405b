#pragma once

#include "core/src/config/PacePINCache.h"

// Card reader, card and PIN of the system's own smart-card module.
class CCSPModuleDescriptor {
public:
    Quillmark::Configuration::CPacePINCache* GetPacePINCache() { return &m_pacePINCache; }
    const Quillmark::Configuration::CPacePINCache* GetPacePINCache() const { return &m_pacePINCache; }

    CONFIG_SETTING(wxString, GetName, SetName);  // the reader's alias
    CONFIG_SETTING(int, GetReaderId, SetReaderId, 0);
    CONFIG_SETTING(int, GetSlotId, SetSlotId, 0);
    CONFIG_SETTING(int, GetCertId, SetCertId, 0);
    CONFIG_SETTING(wxString, GetAdvancedPin, SetAdvancedPin);  // for an unattended start
    CONFIG_SETTING(int, GetAdvancedPinAutoRestart, SetAdvancedPinAutoRestart, 0);
    CONFIG_SETTING(wxString, GetLogfile, SetLogfile);
    CONFIG_SETTING(int, GetLogdetail, SetLogdetail, 0);  // 0 nothing to 9 everything

private:
    Quillmark::Configuration::CPacePINCache m_pacePINCache;
};
