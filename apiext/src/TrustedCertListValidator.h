#pragma once

#include <wx/string.h>

#include <memory>
#include <string>

#include "apiext/src/Setting.h"

namespace cordelapi::core {

class CCertRaw;
class CDetachedVerificationResult;
class CSignatureProvider;
class CTrustedCertList;

// Judges whether a trusted list is whole, unchanged and signed by the authority that may sign it. It holds
// the findings of its last validation. The list and the provider are borrowed.
class CTrustedCertListValidator {
public:
    enum Error : int {
        OTHER = -1,
        WRONG_COUNT = -2,
        WRONG_DIGEST = -3,
        WRONG_SIGNATURE = -4,
        WRONG_SIGNER = -5
    };

    CTrustedCertListValidator();
    CTrustedCertListValidator(const CTrustedCertListValidator&) = delete;
    CTrustedCertListValidator& operator=(const CTrustedCertListValidator&) = delete;
    virtual ~CTrustedCertListValidator();

    bool Validate(CTrustedCertList* list);
    bool Validate(CTrustedCertList* list, CSignatureProvider* provider);

    int getErrorCode() const { return m_errorCode; }  // of the check that failed, 0 when all passed
    wxString getErrorDesciption() const { return m_errorDescription; }
    const CDetachedVerificationResult* getVerificationResult() const { return m_result.get(); }
    const CCertRaw* getSignerCertificate() const;
    wxString getSignerInfo() const;
    bool hasXMLReport() const { return m_result != nullptr; }
    wxString getXMLReport() const;
    CTrustedCertList* getTrustedCertList() const { return m_list; }

    CONFIG_SETTING(CSignatureProvider*, getSignatureProvider, setSignatureProvider, nullptr);
    CONFIG_SETTING(bool, isCheckCertCount, setCheckCertCount, true);
    CONFIG_SETTING(bool, isCheckDigest, setCheckDigest, true);
    CONFIG_SETTING(bool, isCheckSignature, setCheckSignature, true);
    CONFIG_SETTING(bool, isCheckCertChain, setCheckCertChain, true);
    CONFIG_SETTING(bool, isCheckCertCRL, setCheckCertCRL, true);
    CONFIG_SETTING(bool, isCheckSigner, setCheckSigner, true);             // needs the chain check
    CONFIG_SETTING(bool, isAssingSignerCert, setAssingSignerCert, false);  // a copy for the list
    // Who may sign: SHA-256 fingerprints in upper case, separated by ":", of signers themselves and of the
    // roots that their chains must end at.
    CONFIG_SETTING(wxString, getSignerFingerprints, setSignerFingerprints);
    CONFIG_SETTING(wxString, getRootFingerprints, setRootFingerprints);

private:
    bool doCheckCount();
    bool doCheckDigest();
    bool doCheckSignature();
    bool isValidSigner(const CCertRaw* certificate) const;
    void assingSignerInfos();
    bool fail(Error code, const std::string& line, const wxString& reason = wxString());  // line: of the log

    CTrustedCertList* m_list = nullptr;
    std::unique_ptr<CDetachedVerificationResult> m_result;
    int m_errorCode = 0;
    wxString m_errorDescription;
};

}
