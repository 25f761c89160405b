/*
 * Writes the "signature" element of a report: the status with its flags, the details and the
 * certificate chain. describe drives it: it opens and closes the elements in order, lets the
 * caller's function add its own details, and hands the same error code to tables that pair an
 * element name with a test. The report is a stack of open elements, so each open needs its close
 * on the same path.
 */
#include "apiext/src/VerificationResultSign.h"

#include <optional>

#include "apiext/src/ReportElements.h"
#include "apiext/src/SignatureAlgorithms.h"
#include "apiext/src/XMLTools.h"

namespace cordelapi::core {

namespace {

using Error = CVerificationError;

// Pairs an element name with the CVerificationError test that fills it. The tables also fix the
// order in the report, and a new row needs no other change because addFlags takes the array's
// length from its type.
struct Flag {
    const char* name;
    bool (*test)(int code);
};
const Flag integrityFlags[] = {{"integrityFailed", Error::IsintegrityWrong},
                               {"certificateInvalid", Error::IscertCheckFailed},
                               {"signAfterCertValidity", Error::IssignNotInTime},
                               {"signAfterCACertValidity", Error::IssignNotInCATime},
                               {"certRevokedAfterSign", Error::IsrevokedAfterSign}};
const Flag chainFlags[] = {{"rootCertMissing", Error::IscaCertNotFound},
                           {"certIntegrityFailed", Error::IscertSignatWrong},
                           {"certChainIntegrityFailed", Error::IscertChainFailed},
                           {"certSubjectWrong", Error::IscertSubjectWrong},
                           {"certTimeWrong", Error::IscertTimeWrong}};
const Flag serverFlags[] = {{"serverConnectionFailed", Error::IsserverConnFailed}};
const Flag crlFlags[] = {{"failed", Error::IscrlCheckFailed},
                         {"unreadable", Error::IscrlUnreadable},
                         {"expired", Error::IscrlExpired},
                         {"mismatch", Error::IscrlMismatchError}};
const Flag ocspFlags[] = {{"communicationError", Error::IsocspCommError},
                          {"wrongResponse", Error::IsocspWrongResponse},
                          {"responseError", Error::IsocspError},
                          {"responderUrlMissing", Error::IsnoOCSPUrl}};

template <size_t N>
void addFlags(CReportElements& report, int code, const Flag (&flags)[N]) {
    for (const Flag& flag : flags) report.add(flag.name, flag.test(code));
}

template <size_t N>
void addGroup(CReportElements& report, const char* name, int code, const Flag (&flags)[N]) {
    report.open(name);
    addFlags(report, code, flags);
    report.close();
}

void addAlgorithm(CReportElements& report, const char* name, const SignatureAlgorithms::Algorithm& algorithm,
                  const CReportSettings* settings) {
    report.open(name);
    report.add("name", algorithm.name);
    // The same algorithm gets two dates, one for making signatures and one for checking them.
    report.add("securitysuitable", CVerificationResultSign::suitability(algorithm.signing, settings));
    report.add("securitysuitableverify", CVerificationResultSign::suitability(algorithm.checking, settings));
    report.close();
}

}

wxString CVerificationResultSign::decodeResult(int status) {
    return status == CHECK_VALID ? "SUCCESS" : status == CHECK_WARNING ? "WARNING" : "FAILURE";
}

wxString CVerificationResultSign::dateTime(const wxDateTime& time, const CReportSettings* settings) {
    // IsValid has to come first, since the value of an invalid time may not be read. A value of 0,
    // the start of 1970 in UTC, also counts as no time.
    if (!time.IsValid() || time.GetValue() == 0) return {};
    return XMLTools::DateTimeToXML(time, "%d.%m.%Y, %H:%M:%S", settings, false);
}

wxString CVerificationResultSign::suitability(const wxDateTime& time, const CReportSettings* settings) {
    return time.IsValid() ? XMLTools::DateToXML(time, "%d.%m.%Y", settings, false, true) : wxString();
}

void CVerificationResultSign::describeStatus(CReportElements& report) const {
    report.open("status");
    // A warning still reads VALID here, and only checkresult tells it apart: status 1 gives VALID
    // with WARNING, status 2 gives INVALID with FAILURE.
    report.add("signature", status == CHECK_INVALID ? "INVALID" : "VALID");
    report.add("checkresult", decodeResult(status));
    report.add("resultcode", resultCode(code));
    // The description is const, so a copy is trimmed, first on the right and then on the left.
    report.add("resultdescription", wxString(description).Trim().Trim(false));
    report.open("checkflags");
    addGroup(report, "integrity", code, integrityFlags);
    addGroup(report, "certificatechain", code, chainFlags);
    report.open("revocation");
    // The connection flag stands directly in "revocation", while the crl and ocsp flags get groups
    // of their own.
    addFlags(report, code, serverFlags);
    addGroup(report, "crl", code, crlFlags);
    addGroup(report, "ocsp", code, ocspFlags);
    report.close();
    // "revocation" is closed by now, so this lands in "checkflags". The two closes below end
    // "checkflags" and "status".
    if (isInDocument) report.add("sigcoversdoc", signature->sigCoversDoc());
    report.close();
    report.close();
}

void CVerificationResultSign::describe(CReportElements& report, const std::function<void()>& own) const {
    const CReportSettings* settings = result.getSettings().getReportSettings();
    // The borrowed certificate is const, so the chain is built in a local object. It stays empty
    // without a certificate, and the uses below must test for that.
    std::optional<CCertRaw> signer;
    if (certificate) signer.emplace(certificate).buildCertChainList(result.getTrustedCertList());

    report.property("id", std::to_string(id));
    report.open("signature");
    describeStatus(report);
    report.open("details");
    // Runs while "details" is open, so what the caller adds comes before the algorithms. It must
    // close whatever it opens.
    own();
    const SignatureAlgorithms algorithms(signature, certificate, result.getAlgorithmSuitability());
    report.open("algorithms");
    addAlgorithm(report, "digest", algorithms.digest, settings);
    addAlgorithm(report, "cipher", algorithms.cipher, settings);
    report.close();
    if (isSigned) {
        report.comment(
            "signature qualification level: NONE, AES, AESig-QC, AESeal-QC, QES, QESig, QESeal, AESeal");
        report.add("qualification",
                   CCertRaw::getEUQualificationLevelDesc(signer ? signer->getEUQualificationLevel() : 0));
    }
    report.comment("certificate trust anchor: NONE, LOCAL, EUTL, AATL");
    // The anchor is named for a fully valid result only. With a warning, as without a certificate,
    // level 0 is described.
    report.add("trustanchor", CCertRaw::getCertChainTrustAnchorDesc(
                                  signer && status == CHECK_VALID ? signer->getCertChainTrustAnchor() : 0));
    report.close();

    // Written even without a signer, and then empty.
    report.open("certchain");
    if (signer) {
        signer->describe(report, settings, false);
        const CPkcs7info* message = signature ? signature->getPkcs7Info() : nullptr;
        // Thousands of fields may name one signature, and that as many attribute certificates.
        if (message && (!isRepeated || message->getAttrCertNum() == 1)) {
            // With three attribute certificates the first item writes three elements and a
            // repeated one none; with a single one, both write it.
            for (int i = 0; i < message->getAttrCertNum(); ++i) {
                report.open("attrcerts");
                message->getAttrCert(i)->describe(report, settings, false);
                report.close();
            }
        }
        report.open("cacerts");
        for (const CCertRaw& issuer : signer->getCertChainList()) issuer.describe(report, settings, true);
        report.close();
    }
    report.close();
    report.close();
}

}
