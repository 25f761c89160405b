#include "apiext/src/DeMailVerificationResult.h"

#include <algorithm>

#include "apiext/src/AlgoSuitabilityChecker.h"
#include "apiext/src/ReportElements.h"
#include "apiext/src/VerificationResultSign.h"

namespace cordelapi::core {

namespace {

const char* const headerNames[] = {"from",
                                   "to",
                                   "subject",
                                   "message-id",
                                   "x-de-mail-originator-provider",
                                   "x-de-mail-message-type",
                                   "x-de-mail-message-id",
                                   "x-de-mail-chosen-recipient",
                                   "x-de-mail-confirmation-of-dispatch",
                                   "x-de-mail-authoritative",
                                   "x-de-mail-confirmation-of-retrieve",
                                   "x-de-mail-confirmation-of-receipt",
                                   "x-de-mail-private",
                                   "x-de-mail-sender",
                                   "x-de-mail-auth-mechanism",
                                   "x-de-mail-auth-level",
                                   "x-de-mail-actual-recipient",
                                   "x-de-mail-private-id"};

int statusOf(int code) {
    return code == 0 ? CHECK_VALID : CVerificationError::IsWaring(code) ? CHECK_WARNING : CHECK_INVALID;
}

}

int CDeMailVerificationResult::getResult() const {
    return std::max(statusOf(m_signatureCode), statusOf(m_deMailCode));
}

wxString CDeMailVerificationResult::getAllDescription() const {
    const wxString message = getDeMailDescription();
    if (m_signatureCode == 0) return message;
    return message + (message.empty() ? "" : ", ") + getDescription();
}

bool CDeMailVerificationResult::doAddDeMailHeader(const wxString& name) {
    return std::ranges::any_of(headerNames, [&](const char* known) { return name.IsSameAs(known, false); });
}

void CDeMailVerificationResult::appendDeMailHeader(const wxString& name, const wxString& value) {
    if (doAddDeMailHeader(name)) m_headers.emplace_back(name, value);
}

wxString CDeMailVerificationResult::getDeMailHeader(const wxString& name) const {
    const auto found = std::find_if(m_headers.begin(), m_headers.end(), [&](const auto& header) {
        return header.getKey().IsSameAs(name, false);
    });
    return found == m_headers.end() ? wxString() : found->getValue();
}

wxString CDeMailVerificationResult::getDeMailDateFormat(const wxString& format) const {
    wxDateTime sent;
    const wxString date = getDeMailDate();
    wxString::const_iterator end;
    return sent.ParseRfc822Date(date, &end) ? sent.Format(format) : date;
}

wxDateTime CDeMailVerificationResult::getHashAlgoSuitability() const {
    return AlgoSuitabilityChecker(getAlgorithmSuitability()).getDigestAlgoSuitability(getHashAlgo());
}

void CDeMailVerificationResult::describe(CReportElements& report) const {
    const CReportSettings* settings = getSettings().getReportSettings();
    if (const auto part = getMailBoxItem()) {
        report.open("mailbox");
        report.add("partindex", std::to_string(part->getIndex() + 1));
        report.add("partheader", part->getFrom());
        report.add("partbegin", std::to_string(part->getPartBegin()));
        report.add("partend", std::to_string(part->getPartEnd()));
        report.close();
    }
    report.open("demail");
    report.add("checkresult", CVerificationResultSign::decodeResult(statusOf(m_deMailCode)));
    report.add("resultcode", CVerificationResultSign::resultCode(m_deMailCode));
    report.add("resultdescription", getAllDescription());
    report.add("version", getDeMailVersion());
    report.add("mustbesigned", getDeMailMustBeSigned());
    report.add("sendtime", getDeMailDateFormat("%d.%m.%Y, %H:%M:%S"));
    for (const char* name : headerNames) report.add(name, getDeMailHeader(name));
    report.open("algorithm");
    report.open("digest");
    report.add("name", getHashAlgo());
    report.add("securitysuitable", CVerificationResultSign::suitability(getHashAlgoSuitability(), settings));
    const auto addHashes = [&](const char* name, const wxString& given, const wxString& calculated) {
        report.open(name);
        report.add("value", given);
        report.add("calculated", calculated);
        report.close();
    };
    addHashes("headerhash", getHeaderHash(), getCalculatedHeaderHash());
    addHashes("bodyhash", getBodyHash(), getCalculatedBodyHash());
    report.close();
    report.close();
    report.close();
    if (!getDeMailMustBeSigned() || !m_signature) return;

    const CVerificationResultSign element{.result = *this,
                                          .code = m_signatureCode,
                                          .status = statusOf(m_signatureCode),
                                          .description = getDescription(),
                                          .certificate = getCertificate(),
                                          .signature = m_signature.get()};
    report.open("signatures");
    element.describe(report, [&] {
        report.add("timestamp", "");  // such signatures name no time
        report.add("signer", getCertificate() ? getCertificate()->getDisplayname() : wxString());
        report.add("issuer", getCertificate() ? getCertificate()->getIssuerCN() : wxString());
        report.add("location", "");
        report.add("reason", "");
    });
    report.close();
}

int CMailBoxVerificationResult::getCheckStatus() const {
    int worst = isAppErrorOccured() ? CHECK_INVALID : CHECK_VALID;
    for (const auto& item : m_items) worst = std::max(worst, item->getResult());
    return worst;
}

bool CMailBoxVerificationResult::hasWarnings() const {
    return std::ranges::any_of(m_items, [](const auto& item) { return item->getResult() == CHECK_WARNING; });
}

int CMailBoxVerificationResult::getErrorCode() const {
    return orAppError(m_items.empty() ? CVerificationError::NO_SIGNATURES : getCheckStatus());
}

void CMailBoxVerificationResult::describe(CReportElements& report) const {
    if (m_items.empty()) return;
    report.open("mailboxparts");
    for (int number = 0; const auto& item : m_items) {
        report.property("id", std::to_string(++number));
        report.open("mailboxpart");
        item->describe(report);
        report.close();
    }
    report.close();
}

}
