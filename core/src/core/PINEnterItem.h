#pragma once

#include "apiext/src/Setting.h"

namespace cordelapi::core {
class CCertRaw;
}

// A request for a PIN or card access number: handed to the view, read back after its dialog.
class CPINEnterItem {
public:
    explicit CPINEnterItem(int readerId = -1, const wxString& readerName = {}, bool saveToConfig = false,
                           const cordelapi::core::CCertRaw* cert = nullptr)
        : m_getReaderID(readerId),
          m_getReaderName(readerName),
          m_isSaveToConfig(saveToConfig),
          m_getCert(cert) {}

    CONFIG_SETTING(int, getReaderID, setReaderID);
    CONFIG_SETTING(wxString, getReaderName, setReaderName);
    CONFIG_SETTING(bool, isSaveToConfig, setSaveToConfig);
    CONFIG_SETTING(const cordelapi::core::CCertRaw*, getCert, setCert);  // not owned
    CONFIG_SETTING(int, getPINLen, setPINLen, -1);                       // -1: any
    CONFIG_SETTING(bool, isSuccess, setSuccess, false);                  // for the dialog's own use
    CONFIG_SETTING(wxString, getPIN, setPIN);
};
