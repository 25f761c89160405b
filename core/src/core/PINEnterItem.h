#pragma once

#include <wx/string.h>

namespace cordelapi::core {
class CCertRaw;
}

// A request for a PIN or card access number: handed to the view, read back after its dialog.
class CPINEnterItem {
public:
    explicit CPINEnterItem(int readerId = -1, const wxString& readerName = {}, bool saveToConfig = false,
                           const cordelapi::core::CCertRaw* cert = nullptr)
        : m_readerId(readerId), m_readerName(readerName), m_saveToConfig(saveToConfig), m_cert(cert) {}

    int getReaderID() const { return m_readerId; }
    const wxString& getReaderName() const { return m_readerName; }
    const cordelapi::core::CCertRaw* getCert() const { return m_cert; }  // not owned
    bool isSaveToConfig() const { return m_saveToConfig; }
    void setSaveToConfig(bool save) { m_saveToConfig = save; }
    int getPINLen() const { return m_pinLength; }  // -1: any
    void setPINLen(int length) { m_pinLength = length; }
    const wxString& getPIN() const { return m_pin; }
    void setPIN(const wxString& pin) { m_pin = pin; }

private:
    int m_readerId;
    wxString m_readerName;
    bool m_saveToConfig;
    const cordelapi::core::CCertRaw* m_cert;
    int m_pinLength = -1;
    wxString m_pin;
};
