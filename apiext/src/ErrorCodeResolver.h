#pragma once

#include <wx/string.h>

#include <vector>

#include "apiext/src/Setting.h"

namespace cordelapi::core {

// Texts and severities of the numeric error codes of signing and checking.
class IErrorCodeResolver {
public:
    virtual ~IErrorCodeResolver() = default;
    virtual wxString getLanguage() const = 0;
    virtual wxString getMessage(int code) const = 0;
    virtual int getSeverity(int code) const = 0;  // 1 INFO, 2 WARNING, 3 ERROR, 4 FATAL
};

// One entry of the catalogue.
class CErrorCode {
public:
    CErrorCode() = default;
    CErrorCode(int id, const wxString& shortText, const wxString& message, int severity)
        : m_GetId(id), m_GetSeverity(severity), m_GetErrcode(shortText), m_GetMsg(message) {}

    CONFIG_SETTING(int, GetId, SetId, -1);
    CONFIG_SETTING(int, GetSeverity, SetSeverity, 1);
    CONFIG_SETTING(wxString, GetErrcode, SetErrcode);  // the short text
    CONFIG_SETTING(wxString, GetMsg, SetMsg);
};

// Reads the catalogue from ERRORCODES-<language>.xml.
class XMLErrorCodeResolver : public IErrorCodeResolver {
public:
    // False when the file can't be read or has another root. A second file adds to the first.
    bool Initialize(const wxString& file);
    void addErrorCode(const CErrorCode& entry) { m_codes.push_back(entry); }

    void setLanguage(const wxString& language) { m_language = language; }
    wxString getLanguage() const override { return m_language; }
    // An unknown code has the text of code 1.
    wxString getMessage(int code) const override;
    int getSeverity(int code) const override;

private:
    const CErrorCode* find(int code) const;

    wxString m_language;
    std::vector<CErrorCode> m_codes;
};

}
