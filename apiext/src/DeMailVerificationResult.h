#pragma once

#include <vector>

#include "apiext/src/MailBoxItem.h"
#include "apiext/src/VerificationResult.h"

namespace cordelapi::core {

class CDeMailHeaderItem {
public:
    CDeMailHeaderItem(const wxString& key, const wxString& value) : m_key(key), m_value(value) {}
    wxString getKey() const { return m_key; }
    wxString getValue() const { return m_value; }

private:
    wxString m_key, m_value;
};

// Answer to a check of a De-Mail message: whether it keeps the rules, and whether its provider has signed it.
class CDeMailVerificationResult : public CVerificationResultBase, public CAlgorithmsOfResult {
public:
    // The signature is null when the message has none that could be read.
    CDeMailVerificationResult(const CInputDescriptor& input, int signatureCode, int deMailCode,
                              std::shared_ptr<const CSignatureInfoItem> signature)
        : CVerificationResultBase(input),
          m_signatureCode(signatureCode),
          m_deMailCode(deMailCode),
          m_signature(std::move(signature)) {}

    int getResult() const;
    int getDeMailErrorCode() const { return m_deMailCode; }
    bool getIsDeMail() const {
        return !CVerificationError::hasCode(m_deMailCode, CVerificationError::NO_DEMAIL);
    }
    wxString getDescription() const { return CVerificationError::GetErrorString(m_signatureCode); }
    wxString getDeMailDescription() const { return CVerificationError::GetDeMailErrorString(m_deMailCode); }
    wxString getAllDescription() const;
    const CCertRaw* getCertificate() const {
        return m_signature ? m_signature->getSignerCert().get() : nullptr;
    }

    int getSignatureCount() const override { return m_signature ? 1 : 0; }
    int getCheckStatus() const override { return getResult(); }
    wxString getSigtype() const override { return getMailBoxItem() ? "DeMail.MailBox" : "DeMail"; }
    int getErrorCode() const override { return orAppError(m_signatureCode); }

    const CPkcs1info* getPKCS1() const { return m_signature ? m_signature->getPkcs1Info() : nullptr; }

    // Headers that the report shows, in any letter case; others are left out.
    static bool doAddDeMailHeader(const wxString& name);
    void appendDeMailHeader(const wxString& name, const wxString& value);
    wxString getDeMailHeader(const wxString& name) const;
    const std::vector<CDeMailHeaderItem>& getDeMailHeaderList() const { return m_headers; }
    // When it was sent, in local time; what is no date stays as it is.
    wxString getDeMailDateFormat(const wxString& format) const;
    wxString getHashAlgo() const { return m_hashAlgo.Upper(); }
    void setHashAlgo(const wxString& name) { m_hashAlgo = name; }
    wxDateTime getHashAlgoSuitability() const;

    CONFIG_SETTING(std::optional<CMailBoxItem>, getMailBoxItem, setMailBoxItem);  // none: a whole file
    CONFIG_SETTING(wxString, getDeMailVersion, setDeMailVersion);
    CONFIG_SETTING(wxString, getDeMailDate, setDeMailDate);  // as the message says
    CONFIG_SETTING(bool, getDeMailMustBeSigned, setDeMailMustBeSigned, false);
    // The digests in the message and those of its content, in hexadecimal.
    CONFIG_SETTING(wxString, getBodyHash, setBodyHash);
    CONFIG_SETTING(wxString, getCalculatedBodyHash, setCalculatedBodyHash);
    CONFIG_SETTING(wxString, getHeaderHash, setHeaderHash);
    CONFIG_SETTING(wxString, getCalculatedHeaderHash, setCalculatedHeaderHash);

protected:
    void describe(CReportElements& report) const override;

private:
    SignatureAlgorithms algorithms() const override {
        return {m_signature.get(), getCertificate(), getAlgorithmSuitability()};
    }

    friend class CMailBoxVerificationResult;
    wxString m_hashAlgo;
    int m_signatureCode;
    int m_deMailCode;
    std::shared_ptr<const CSignatureInfoItem> m_signature;
    std::vector<CDeMailHeaderItem> m_headers;
};

// Answer to a check of a mailbox file: one result for each message.
class CMailBoxVerificationResult : public CVerificationResultBase {
public:
    using CVerificationResultBase::CVerificationResultBase;

    void addResultItem(std::unique_ptr<CDeMailVerificationResult> item) {
        m_items.push_back(std::move(item));
    }
    const std::vector<std::unique_ptr<CDeMailVerificationResult>>& getResultItems() const { return m_items; }
    int getResultItemCount() const { return int(m_items.size()); }
    const CDeMailVerificationResult* getResultItem(int index) const {  // null: there is none
        return index >= 0 && index < getResultItemCount() ? m_items[size_t(index)].get() : nullptr;
    }
    bool isValid() const { return getCheckStatus() != CHECK_INVALID; }
    bool hasWarnings() const;

    int getSignatureCount() const override { return int(m_items.size()); }
    int getCheckStatus() const override;  // the worst of all messages
    wxString getSigtype() const override { return "MAILBOX"; }
    int getErrorCode() const override;

protected:
    void describe(CReportElements& report) const override;

private:
    std::vector<std::unique_ptr<CDeMailVerificationResult>> m_items;
};

}
