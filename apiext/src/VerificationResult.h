#pragma once

#include <wx/datetime.h>
#include <wx/object.h>
#include <wx/string.h>

#include <memory>
#include <optional>
#include <vector>

#include "apiext/src/CertRaw.h"
#include "apiext/src/Setting.h"
#include "apiext/src/SignatureAlgorithms.h"
#include "apiext/src/SignatureInfo.h"
#include "apiext/src/VerificationError.h"
#include "apiext/src/VerifySettings.h"
#include "platform/Files.h"

namespace cordelapi::core {

class CAlgorithmSuitability;
class CReportElements;
class CTrustedCertList;
class IErrorCodeResolver;
class CXMLWriter;

// The checked document, with its separate signature file if it has one.
class CInputDescriptor {
public:
    explicit CInputDescriptor(const wxString& document, const wxString& signature = wxString())
        : m_filename(document), m_signame(signature) {
        setDisplayName(document);
        setDisplaySigname(signature);
    }

    wxString getFilename() const { return m_filename; }
    wxString getSigname() const { return m_signame; }

    // As reports name them.
    CONFIG_SETTING(wxString, getDisplayname, setDisplayName);
    CONFIG_SETTING(wxString, getDisplaySigname, setDisplaySigname);

private:
    wxString m_filename;
    wxString m_signame;
};

// What a check says about one signature, certificate or document.
enum CheckStatus : int { CHECK_VALID = 0, CHECK_WARNING = 1, CHECK_INVALID = 2 };
inline CheckStatus checkStatus(int code) {
    return code == 0 ? CHECK_VALID : CVerificationError::IsWaringOnly(code) ? CHECK_WARNING : CHECK_INVALID;
}

// Answer to a check, which can describe itself in a report. The attached objects are borrowed: a report needs
// them.
class CVerificationResultBase : public wxObject {
public:
    explicit CVerificationResultBase(const CInputDescriptor& input);

    virtual int getSignatureCount() const = 0;
    virtual int getCheckStatus() const = 0;  // CheckStatus
    virtual wxString getSigtype() const = 0;
    virtual int getErrorCode() const = 0;

    bool hasSignatures() const { return getSignatureCount() > 0; }
    bool isCheckFailure() const { return getCheckStatus() == CHECK_INVALID; }
    wxString getErrorMsg() const;  // what the attached catalogue says about the code
    static bool isErrorCodeInResult(int code, int bits) {
        return CVerificationError::hasCode(code, uint32_t(bits));
    }

    const CInputDescriptor& getInputDescriptor() const { return m_input; }
    // SHA-256 of the document, in hexadecimal; empty when it isn't any more what was checked.
    wxString getHashvalue() const;

    // The report as a document of its own, and as a part of the writer's.
    wxString toXML() const;
    void appendToXMLWriter(CXMLWriter* writer) const;
    // Only what it says about the signatures, without the summary and the document.
    wxString toXMLElem(int level) const;
    void appendElemToXMLWriter(CXMLWriter* writer) const;

    enum Encoding { ISO_8859_1 = 0, UTF_8 = 1 };
    wxString encodeXMLEncoding() const { return getXMLEncoding() == UTF_8 ? "UTF-8" : "ISO-8859-1"; }
    static wxString getXMLEncodingFromXML(const wxString& xml);  // as a report names it; empty: not at all

    const CReportSettings* getReportSettings() const { return m_getSettings.getReportSettings(); }
    void AttachReportSettings(const CReportSettings* settings) { m_getSettings.setReportSettings(settings); }

    CONFIG_SETTING(const IErrorCodeResolver*, getErrorCodeResolver, AttachErrorCodeResolver, nullptr);
    CONFIG_SETTING(const CAlgorithmSuitability*, getAlgorithmSuitability, AttachAlgorithmSuitability,
                   nullptr);
    CONFIG_SETTING(const CTrustedCertList*, getTrustedCertList, AttachTrustedCertList, nullptr);
    // What was asked for, and by whom.
    CONFIG_SETTING(CVerificationDescriptor, getSettings, setSettings);
    CONFIG_SETTING(wxString, getClient, setClient);
    CONFIG_SETTING(wxString, getHost, setHost);
    CONFIG_SETTING(wxString, getUserID, setUserID);
    // The report's own.
    CONFIG_SETTING(wxString, getStylesheet, setStylesheet);
    CONFIG_SETTING(int, getXMLEncoding, setXMLEncoding, ISO_8859_1);
    // The check didn't come to its end, and why, for who asks.
    CONFIG_SETTING(bool, isAppErrorOccured, setAppErrorOccured, false);
    CONFIG_SETTING(wxString, getAppErrorMessage, setAppErrorMessage);

protected:
    int orAppError(int code) const { return isAppErrorOccured() ? int(CHECK_INVALID) : code; }
    // What follows the summary and the document.
    virtual void describe(CReportElements& report) const = 0;

private:
    void describeAll(CReportElements& report) const;
    void describeSummary(CReportElements& report) const;
    void describeDocument(CReportElements& report) const;

    CInputDescriptor m_input;
    std::optional<platform::FileFacts> m_file;  // when it was checked
};

// One examined signature of a document.
class CVerificationResultItem : public wxObject, public CAlgorithmsOfResult {
public:
    // The policy is borrowed and may be null. An earlier item may be about another field of the same
    // signature.
    CVerificationResultItem(int code, std::shared_ptr<const CSignatureInfoItem> signature,
                            const CAlgorithmSuitability* policy, bool isRepeated = false)
        : m_code(code), m_signature(std::move(signature)), m_policy(policy), m_isRepeated(isRepeated) {}

    int getResult() const { return checkStatus(m_code); }
    int getErrorCode() const { return m_code; }  // of CVerificationError
    wxString getDescription() const { return CVerificationError::GetErrorString(m_code); }
    int getSignaturIndex() const { return m_signature->getSignaturenNum(); }  // from 0
    const CCertRaw* getCertificate() const { return m_signature->getSignerCert().get(); }
    const CSignatureInfoItem& getSI() const { return *m_signature; }
    wxString getName() const { return m_signature->getSignername(); }
    wxString getSignerName() const;  // as the signature says, else the certificate
    wxString getIssuerName() const { return getCertificate() ? getCertificate()->getIssuerCN() : wxString(); }
    wxString getReason() const { return m_signature->getReason(); }
    wxString getLocation() const { return m_signature->getLocation(); }
    wxString getSignerContact() const { return m_signature->getSignercontact(); }
    wxDateTime getSignatureTime() const { return m_signature->getDate(); }
    bool sigCoversDoc() const { return m_signature->sigCoversDoc(); }

    // Its part of the report about the document, where it has a position from 1.
    wxString toXML(int position, const CVerificationResultBase& document) const;
    void appendToXMLWriter(CXMLWriter* writer, int position, const CVerificationResultBase& document) const;
    void describe(CReportElements& report, int position, const CVerificationResultBase& document) const;

private:
    SignatureAlgorithms algorithms() const override {
        return {m_signature.get(), getCertificate(), m_policy};
    }

    int m_code;
    std::shared_ptr<const CSignatureInfoItem> m_signature;
    const CAlgorithmSuitability* m_policy;
    bool m_isRepeated;
};

// Answer to a check of the signatures inside a document.
class CVerificationResult : public CVerificationResultBase {
public:
    CVerificationResult(const CInputDescriptor& input, bool isTiff)
        : CVerificationResultBase(input), m_isTiff(isTiff) {}

    void appendResultItem(std::unique_ptr<CVerificationResultItem> item) {
        m_items.push_back(std::move(item));
    }
    const std::vector<std::unique_ptr<CVerificationResultItem>>& getResults() const { return m_items; }

    // Never with an error, and never without a signature.
    bool isValid() const;
    bool hasWarnings() const;

    int getSignatureCount() const override { return int(m_items.size()); }
    int getCheckStatus() const override;
    wxString getSigtype() const override { return m_isTiff ? "TIFF" : "PDF"; }
    int getErrorCode() const override;

    void setErrorCode(int code) { m_errorCode = code; }
    CONFIG_SETTING(wxString, getErrorDescription, setErrorDescription);

protected:
    void describe(CReportElements& report) const override;

private:
    std::vector<std::unique_ptr<CVerificationResultItem>> m_items;
    int m_errorCode = 0;
    bool m_isTiff;
};

}
