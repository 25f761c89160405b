#pragma once

#include "apiext/src/VerificationResult.h"

namespace cordelapi::core {

// Answer to a check of one signature or time stamp in a file of its own.
class CDetachedVerificationResult : public CVerificationResultBase {
public:
    CDetachedVerificationResult(const CInputDescriptor& input, int code,
                                std::shared_ptr<const CSignatureInfoItem> signature)
        : CVerificationResultBase(input), m_code(code), m_signature(std::move(signature)) {}

    int getResult() const { return checkStatus(m_code); }
    wxString getDescription() const { return CVerificationError::GetErrorString(m_code); }
    const CCertRaw* getCertificate() const {
        return m_signature ? m_signature->getSignerCert().get() : nullptr;
    }
    const CPkcs7info* getPKCS7() const { return m_signature ? m_signature->getPkcs7Info() : nullptr; }
    wxDateTime GetSigningTime() const { return m_signature ? m_signature->getDate() : wxDateTime(time_t(0)); }

    int getSignatureCount() const override { return getPKCS7() ? 1 : 0; }
    int getCheckStatus() const override { return getResult(); }
    wxString getSigtype() const override { return "PKCS#7"; }
    int getErrorCode() const override { return orAppError(m_code); }

protected:
    void describe(CReportElements& report) const override;

private:
    int m_code;
    std::shared_ptr<const CSignatureInfoItem> m_signature;  // null when it couldn't be read
};

// Answer to a check of a certificate by itself.
class CCertificateVerificationResult : public CVerificationResultBase {
public:
    CCertificateVerificationResult(const CInputDescriptor& input, int code, const CCertRaw& certificate)
        : CVerificationResultBase(input), m_code(code), m_certificate(certificate) {}

    int getResult() const { return checkStatus(m_code); }
    wxString getDescription() const { return CVerificationError::GetCertErrorString(m_code); }
    const CCertRaw* getCertificate() const { return &m_certificate; }  // with what was found about it

    int getSignatureCount() const override { return 0; }
    int getCheckStatus() const override { return getResult(); }
    wxString getSigtype() const override { return "CERT"; }
    int getErrorCode() const override { return orAppError(m_code); }

protected:
    void describe(CReportElements& report) const override;

private:
    int m_code;
    CCertRaw m_certificate;
};

}
