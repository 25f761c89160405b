#include "apiext/src/SingleVerificationResults.h"

#include "apiext/src/ReportElements.h"
#include "apiext/src/VerificationResultSign.h"

namespace cordelapi::core {

void CDetachedVerificationResult::describe(CReportElements& report) const {
    const CReportSettings* settings = getSettings().getReportSettings();
    const CVerificationResultSign element{.result = *this,
                                          .code = m_code,
                                          .status = getResult(),
                                          .description = getDescription(),
                                          .certificate = getCertificate(),
                                          .signature = m_signature.get()};
    report.open("signatures");
    element.describe(report, [&] {
        report.add("timestamp", CVerificationResultSign::dateTime(
                                    getPKCS7() ? getPKCS7()->getSigningTime() : wxDateTime(), settings));
        report.add("signer", getCertificate() ? getCertificate()->getDisplayname() : wxString());
        report.add("issuer", getCertificate() ? getCertificate()->getIssuerCN() : wxString());
        report.add("location", "");
        report.add("reason", "");
    });
    report.close();
}

void CCertificateVerificationResult::describe(CReportElements& report) const {
    const CReportSettings* settings = getSettings().getReportSettings();
    const CVerificationResultSign element{.result = *this,
                                          .id = 0,
                                          .code = m_code,
                                          .status = getResult(),
                                          .description = getDescription(),
                                          .certificate = getCertificate()};
    report.open("signatures");
    element.describe(report, [&] {
        report.add("timestamp",
                   CVerificationResultSign::dateTime(m_certificate.getSignatureTime(), settings));
        report.add("signer", "");
        report.add("subject", m_certificate.getDisplayname());
        report.add("issuer", m_certificate.getIssuerCN());
        report.add("location", "");
        report.add("reason", "");
    });
    report.close();
}

}
