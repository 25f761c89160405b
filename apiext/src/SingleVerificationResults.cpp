/*
 * Writes the reports for a signature in a file of its own and for a single certificate, and judges
 * the answer of a time-stamp server. Both reports fill a CVerificationResultSign with code, status
 * and certificate and let it write the element, adding their own fields through a callback.
 * CTsrInfo does its work while it is constructed and keeps only an error code.
 */
#include "apiext/src/SingleVerificationResults.h"

#include "apiext/src/ReportElements.h"
#include "apiext/src/Text.h"
#include "apiext/src/VerificationResultSign.h"
#include "crypto/PKCS7.h"
#include "platform/Cms.h"
#include "platform/Files.h"

namespace cordelapi::core {

void CDetachedVerificationResult::describe(CReportElements& report) const {
    const CReportSettings* settings = getSettings().getReportSettings();
    // Holds pointers into this result, so it must not outlive the call.
    const CVerificationResultSign element{.result = *this,
                                          .code = m_code,
                                          .status = getResult(),
                                          .description = getDescription(),
                                          .certificate = getCertificate(),
                                          .signature = m_signature.get()};
    report.open("signatures");
    element.describe(report, [&] {
        // Without a PKCS#7 message an invalid date is passed on to be formatted.
        report.add("timestamp", CVerificationResultSign::dateTime(
                                    getPKCS7() ? getPKCS7()->getSigningTime() : wxDateTime(), settings));
        report.add("signer", getCertificate() ? getCertificate()->getDisplayname() : wxString());
        report.add("issuer", getCertificate() ? getCertificate()->getIssuerCN() : wxString());
        report.add("location", "");
        report.add("reason", "");
    });
    report.close();
}

CTsrInfo::CTsrInfo(platform::ByteView response) {
    using CordelCrypto::CPKCS7;
    const platform::ByteView token = CPKCS7::FindTimestamp(response);
    // What isn't a time stamp is not even parsed and ends as a missing message.
    const auto message = CPKCS7::IsTimestamp(token) ? platform::readCms(token) : std::nullopt;
    // The digest is computed afresh from the content inside the token, with the algorithm that
    // VerifyContent asks for.
    const bool intact =
        message && message->content && CPKCS7::VerifyContent(*message, [&](platform::HashAlg algorithm) {
            return platform::digest(algorithm, *message->content);
        });
    // One code for all failures, from a missing token to a wrong signature.
    m_error = intact ? 0 : CPKCS7::notVerified;
}

CTsrInfo::CTsrInfo(const wxString& file)
    : CTsrInfo(platform::readFile(text::path(file)).value_or(platform::Bytes())) {
    // Runs after the other constructor, which has already judged the empty bytes as not verified;
    // this replaces that code so that callers can tell a file problem from a bad answer.
    if (!platform::isReadable(text::path(file))) m_error = UNREADABLE_FILE;
}

void CCertificateVerificationResult::describe(CReportElements& report) const {
    const CReportSettings* settings = getSettings().getReportSettings();
    const CVerificationResultSign element{.result = *this,
                                          .id = 0,
                                          .code = m_code,
                                          .status = getResult(),
                                          .description = getDescription(),
                                          .certificate = getCertificate(),
                                          .isSigned = false};
    report.open("signatures");
    element.describe(report, [&] {
        // Shows the time last set on the certificate, which a revocation check moves by its
        // answerAge.
        report.add("timestamp",
                   CVerificationResultSign::dateTime(m_certificate.getSignatureTime(), settings));
        report.add("signer", m_certificate.getDisplayname());
        report.add("subject", m_certificate.getDisplayname());
        report.add("issuer", m_certificate.getIssuerCN());
        report.add("location", "");
        report.add("reason", "");
    });
    report.close();
}

}
