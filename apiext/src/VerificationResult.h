#pragma once

#include <wx/object.h>
#include <wx/string.h>

#include <memory>
#include <vector>

#include "apiext/src/CertRaw.h"
#include "apiext/src/Setting.h"

namespace cordelapi::core {

// The checked document, with its separate signature file if it has one.
class CInputDescriptor {
public:
    explicit CInputDescriptor(const wxString& document, const wxString& signature = wxString())
        : m_document(document), m_signature(signature) {}

    wxString getDocument() const { return m_document; }
    wxString getSignature() const { return m_signature; }

private:
    wxString m_document;
    wxString m_signature;
};

// What a check looks at.
class CVerificationDescriptor {
public:
    enum Object { INTEGRITY = 1, SIGNER_NAME = 2, CHAIN = 4, TIME = 8, REVOCATION = 16 };

    CONFIG_SETTING(int, getVerificationModel, setVerificationModel, 1);  // 0 shell, 1 chain
    CONFIG_SETTING(int, getVerificationObject, setVerificationObject, INTEGRITY | SIGNER_NAME | CHAIN | TIME);
    CONFIG_SETTING(bool, isCheckOnlyLastSignature, setCheckOnlyLastSignature, false);
};

// One examined signature.
class CVerificationResultItem : public wxObject {
public:
    enum Result { VALID = 0, WARNING = 1, INVALID = 2 };

    CVerificationResultItem(int result, const wxString& description, int index,
                            std::unique_ptr<CCertRaw> certificate)
        : m_result(result),
          m_description(description),
          m_index(index),
          m_certificate(std::move(certificate)) {}

    int getResult() const { return m_result; }
    wxString getDescription() const { return m_description; }
    int getSignaturIndex() const { return m_index; }  // from 0
    const CCertRaw* getCertificate() const { return m_certificate.get(); }

private:
    int m_result;
    wxString m_description;
    int m_index;
    std::unique_ptr<CCertRaw> m_certificate;
};

// Answer to a check of the signatures inside a document.
class CVerificationResult : public wxObject {
public:
    CVerificationResult(int errorCode, const wxString& errorDescription)
        : m_errorCode(errorCode), m_errorDescription(errorDescription) {}

    bool isValid() const;
    const std::vector<std::unique_ptr<CVerificationResultItem>>& getResults() const { return m_results; }
    int getErrorCode() const { return m_errorCode; }
    wxString getErrorDescription() const { return m_errorDescription; }

private:
    int m_errorCode;
    wxString m_errorDescription;
    std::vector<std::unique_ptr<CVerificationResultItem>> m_results;
};

// Answer to a check of one signature file.
class CDetachedVerificationResult : public wxObject {
public:
    CDetachedVerificationResult(int result, const wxString& description)
        : m_result(result), m_description(description) {}

    int getResult() const { return m_result; }  // 0 valid
    wxString getDescription() const { return m_description; }
    const CCertRaw* getCertificate() const { return m_certificate.get(); }

private:
    int m_result;
    wxString m_description;
    std::unique_ptr<CCertRaw> m_certificate;
};

}
