#pragma once

#include "apiext/src/VerificationResult.h"

namespace cordelapi::core {

// Answer to a check of one signature or time stamp in a file of its own.
class CDetachedVerificationResult : public CVerificationResultBase, public CAlgorithmsOfResult {
public:
    CDetachedVerificationResult(const CInputDescriptor& input, int code,
                                std::shared_ptr<const CSignatureInfoItem> signature)
        : CVerificationResultBase(input), m_code(code), m_signature(std::move(signature)) {}

    int getResult() const { return getCheckStatus(); }
    wxString getDescription() const { return CVerificationError::GetErrorString(m_code); }
    const CCertRaw* getCertificate() const {
        return m_signature ? m_signature->getSignerCert().get() : nullptr;
    }
    const CPkcs7info* getPKCS7() const { return m_signature ? m_signature->getPkcs7Info() : nullptr; }
    // Callers know it by this spelling.
    wxDateTime getDigestAlgoSuitabilityVeify() const { return getDigestAlgoSuitabilityVerify(); }
    wxDateTime GetSigningTime() const { return m_signature ? m_signature->getDate() : wxDateTime(time_t(0)); }

    int getSignatureCount() const override { return getPKCS7() ? 1 : 0; }
    int getCheckStatus() const override { return checkStatus(m_code); }
    wxString getSigtype() const override { return "PKCS#7"; }
    int getErrorCode() const override { return orAppError(m_code); }

protected:
    void describe(CReportElements& report) const override;

    int m_code;

private:
    using CAlgorithmsOfResult::getDigestAlgoSuitabilityVerify;
    SignatureAlgorithms algorithms() const override {
        return {m_signature.get(), getCertificate(), getAlgorithmSuitability()};
    }

    std::shared_ptr<const CSignatureInfoItem> m_signature;  // null when it couldn't be read
};

// The same for who judges time stamps alone. Authorities often name no responder, which is a warning here;
// one that vouches for itself isn't enough.
class CTimestampVerificationResult : public CDetachedVerificationResult {
public:
    using CDetachedVerificationResult::CDetachedVerificationResult;

    int getCheckStatus() const override {
        const auto code = uint32_t(m_code);
        return code == 0 ? CHECK_VALID
               : code == CVerificationError::REVOKED_AFTER_SIGN || code == CVerificationError::NO_OCSP_URL
                   ? CHECK_WARNING
                   : CHECK_INVALID;
    }
};

// The answer of a time-stamp server, in memory or in a file.
class CTsrInfo {
public:
    static constexpr int UNREADABLE_FILE = int(0x81000002);

    explicit CTsrInfo(platform::ByteView response);
    explicit CTsrInfo(const wxString& file);

    int getError() const { return m_error; }  // 0: it grants a time stamp that its signer has signed

private:
    int m_error;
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
