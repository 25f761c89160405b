#pragma once

#include <wx/object.h>
#include <wx/string.h>

namespace cordelapi::core {

// Outcome of one signing call.
class CSignatureStatus : public wxObject {
public:
    // The provider's own codes; all others come from the flat signing APIs.
    enum : int { SUCCESS = 0, CERTIFICATE_NOT_VALID = 8002, NOT_AVAILABLE = 8003 };

    CSignatureStatus() = default;
    CSignatureStatus(int code, const wxString& description, int severity)
        : m_errorCode(code), m_errorDescription(description), m_severity(severity) {}

    bool wasSuccesful() const { return m_errorCode == SUCCESS; }

    int getErrorCode() const { return m_errorCode; }
    void setErrorCode(int code) { m_errorCode = code; }
    wxString getErrorDescription() const { return m_errorDescription; }
    void setErrorDescription(const wxString& description) { m_errorDescription = description; }
    int getSeverity() const { return m_severity; }  // 1 INFO, 2 WARNING, 3 ERROR, 4 FATAL
    void setSeverity(int severity) { m_severity = severity; }

private:
    int m_errorCode = SUCCESS;
    wxString m_errorDescription;
    int m_severity = 0;
};

}
