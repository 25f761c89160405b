// What a verification report says about the check and the document, and about the signatures in a document.
#include "apiext/src/AlgorithmSuitability.h"
#include "apiext/src/FileHash.h"
#include "apiext/src/ReportElements.h"
#include "apiext/src/Text.h"
#include "apiext/src/Time.h"
#include "apiext/src/TrustedCertList.h"
#include "apiext/src/VerificationResult.h"
#include "apiext/src/VerificationResultSign.h"
#include "apiext/src/XMLTools.h"
#include "apiext/src/XMLWriter.h"
#include "pdf/PdfHelper.h"

namespace cordelapi::core {

namespace {

using Settings = CVerificationDescriptor;
const auto dateTime = CVerificationResultSign::dateTime;

// If several methods are set, the first in this order is reported: URL, OCSP, CRL. describeSummary
// adds the address when the answer is "URL".
const char* revocationMethod(const Settings& settings) {
    if (!settings.isCRLCheck()) return "NONE";
    return settings.hasVerificationMethod(Settings::CRL_URL) ? "URL"
           : settings.hasVerificationMethod(Settings::OCSP)  ? "OCSP"
           : settings.hasVerificationMethod(Settings::CRL)   ? "CRL"
                                                             : "NONE";
}

// Without a policy the element is still written, but empty, so the report keeps its structure.
void describePolicy(CReportElements& report, const CAlgorithmSuitability* policy) {
    report.open("algorithmsuitabilitypolicy");
    if (policy) {
        report.add("policyname", policy->getPolicyname());
        report.add("policyversion", policy->getPolicyversion());
        report.add("policyurl", policy->getPolicyurl());
        report.add("publisher", policy->getPublischer());
        report.add("policyissuedate", policy->getPolicyissuedate());
        report.add("usage", policy->getUsage());
        report.add("policymodel", policy->getModelName());
    }
    report.close();
}

void describeTrustedList(CReportElements& report, const CTrustedCertList* list,
                         const CReportSettings* settings) {
    report.open("trustedcertificatelist");
    // As with the policy, a missing list leaves an empty element.
    if (list) {
        report.add("timestamp", list->getInfoTimestamp());
        report.add("countries", list->getInfoCountries());
        report.add("filter", list->getInfoFilter());
        // The number that the list states about itself, not a count of the entries read.
        report.add("entries", std::to_string(list->getInfoCertificates()));
        report.add("certhashalgo", list->getInfoHashalgo());
        report.open("trustedcertificatelistvalidations");
        // These six tell which checks were switched on for the list; the validator sets them
        // before it runs the first one.
        report.add("certcount", list->IsCheckedCertcount());
        report.add("digest", list->IsCheckedDigest());
        report.add("integrity", list->IsCheckedSignature());
        report.add("certchain", list->IsCheckedCertchain());
        report.add("revocation", list->IsCheckedCertcrl());
        report.add("signer", list->IsCheckedSigner());
        report.close();
        // The signer's data is filled in after a signature check, so without one there is nothing
        // to show.
        if (list->IsCheckedSignature()) {
            report.open("signatureinfo");
            report.add("signersubject", list->getSignerSubject());
            report.add("signerissuer", list->getSignerIssuer());
            // Present only if the validator was told to keep a copy of the certificate.
            if (list->getSignerCert()) {
                report.open("signercert");
                list->getSignerCert()->describe(report, settings, true);
                report.close();
            }
            report.add("signingtime", dateTime(list->getSigningTime(), settings));
            report.add("digestalgo", list->getSignatureDigestAlgo());
            const platform::Bytes digest = list->getSignatureDigestValue();
            report.add("digestvalue", XMLTools::BinaryToHex(digest.data(), int(digest.size())));
            report.close();
        }
    }
    report.close();
}

// A PDF date as the signer's clock showed it, with its zone: 14.01.2008, 16:16:58 +01'00"
wxString signingDate(const wxString& text, const CReportSettings* settings) {
    // Parsed even if the digits are copied below, so that text which is no date gives an empty
    // string.
    const auto seconds = CPdfHelper::AdobeDateString2Time(text::latin1(text));
    if (!seconds) return {};
    // With report settings the moment is formatted like the other dates; without them the digits
    // are taken over as they stand and no zone is converted.
    if (settings) return dateTime(fromSeconds(*seconds), settings);
    // Positions count from the "D:" in front. In D:20080114161658+01'00' the year is at 2, the
    // month at 6, the day at 8, the time from 10, the sign at 16, and the zone's hours and minutes
    // at 17 and 20.
    const auto digits = [&](size_t position, size_t count = 2) { return text.Mid(position, count); };
    // A date that ends before the zone's digits gets zeros: D:20080114161658Z is shown with
    // +00'00".
    const auto zone = [&](size_t position) {
        return text.length() > position ? digits(position) : wxString("00");
    };
    return digits(8) + "." + digits(6) + "." + digits(2, 4) + ", " + digits(10) + ":" + digits(12) + ":" +
           digits(14) + " " + (digits(16, 1) == "-" ? "-" : "+") + zone(17) + "'" + zone(20) + "\"";
}

}

// Reads the encoding from the XML declaration: <?xml version="1.0" encoding="UTF-8"?> gives UTF-8.
// The result is empty if there is no declaration or it names none in double quotes.
wxString CVerificationResultBase::getXMLEncodingFromXML(const wxString& xml) {
    const wxString name = "encoding=\"";
    const size_t end = xml.StartsWith("<?") ? xml.find("?>") : xml.npos;
    const size_t start = xml.find(name);
    // The name must stand before the end of the declaration; an attribute of the same name further
    // down doesn't count.
    if (end == xml.npos || start == xml.npos || start > end) return {};
    // The length can't become negative: the name holds no question mark, so if it starts before
    // the "?>" it also ends before it.
    const wxString value = xml.substr(start + name.length(), end - start - name.length());
    // Without the closing quote the value is incomplete and is dropped.
    return value.Contains('"') ? value.BeforeFirst('"') : wxString();
}

// The header comes from an XML writer that is used for nothing else, the elements from a text
// report that starts at level 0.
wxString CVerificationResultBase::toXML() const {
    CXMLWriter header;
    header.setFileEncoding(encodeXMLEncoding());
    header.setStylesheet(XMLTools::replaceSpecialChars(getStylesheet()));
    CTextElements report(0);
    describeAll(report);
    wxString xml = header.getXMLHeader();
    for (const wxUniChar c : report.text()) {
        // XML readers turn a bare carriage return into a line feed, so it is written as a
        // reference. Characters above 0xFF don't fit into one byte and become references unless
        // the report is UTF-8: the euro sign gives &#8364;, while "ü" (0xFC) stays.
        if (c == '\r' || (c.GetValue() > 0xFF && getXMLEncoding() != UTF_8))
            xml << "&#" << unsigned(c.GetValue()) << ";";
        else
            xml += c;
    }
    return xml;
}

// Sends the same elements as toXML to a writer of the caller. The stylesheet is set before the
// first element, since it belongs in the header.
void CVerificationResultBase::appendToXMLWriter(CXMLWriter* writer) const {
    if (!writer) return;
    writer->setStylesheet(XMLTools::replaceSpecialChars(getStylesheet()));
    CWriterElements report(*writer);
    describeAll(report);
}

// Gives the result's own part alone, without the enclosing element, summary and document.
wxString CVerificationResultBase::toXMLElem(int level) const {
    CTextElements report(level);
    describe(report);
    return report.text();
}

void CVerificationResultBase::appendElemToXMLWriter(CXMLWriter* writer) const {
    if (!writer) return;
    CWriterElements report(*writer);
    describe(report);
}

wxString CVerificationResultBase::getHashvalue() const {
    // Hashed now, since most results are never reported; a file that has changed wasn't checked.
    const wxString hash = hash::CFileHash().getHashString(m_input.getFilename(), 2);
    // The facts are read after the hashing, so a change made meanwhile is noticed too. A file that
    // changed or has no recorded facts gives an empty string.
    const bool same = m_file && platform::fileFacts(text::path(m_input.getFilename())) == m_file;
    return same ? hash : wxString();
}

void CVerificationResultBase::describeAll(CReportElements& report) const {
    report.open("verification");
    describeSummary(report);
    describeDocument(report);
    // This part depends on the kind of result; CVerificationResult lists its signatures here.
    describe(report);
    report.close();
}

void CVerificationResultBase::describeSummary(CReportElements& report) const {
    const Settings& settings = getSettings();
    report.open("summary");
    report.add("status", CVerificationResultSign::decodeResult(getCheckStatus()));
    report.add("signaturecount", std::to_string(getSignatureCount()));
    report.add("checkprofile", getSigtype());
    report.open("verifier");
    report.add("host", getHost());
    report.add("application", getClient());
    if (!getUserID().empty()) report.add("user", getUserID());
    report.close();
    report.add("checktime", dateTime(wxDateTime::Now(), settings.getReportSettings()));
    // States what was asked for in the settings, not what was found; the outcome is in the status
    // above.
    report.open("validations");
    report.add("integrity", settings.hasVerificationObject(Settings::INTEGRITY));
    report.add("certchain", settings.hasVerificationObject(Settings::CHAIN));
    report.add("revocation", settings.hasVerificationObject(Settings::REVOCATION));
    report.add("trustedcerts", settings.hasVerificationObject(Settings::TRUSTED_CERTS));
    report.close();
    // A model other than the chain model is reported as SHELL.
    report.add("validitymodel", settings.getVerificationModel() == Settings::CHAIN_MODEL ? "CHAIN" : "SHELL");
    // Kept because it also decides whether the address follows.
    const wxString method = revocationMethod(settings);
    report.add("revocationcheckmethod", method);
    if (method == "URL") report.add("revocationurl", settings.getURL());
    describePolicy(report, getAlgorithmSuitability());
    describeTrustedList(report, getTrustedCertList(), settings.getReportSettings());
    report.close();
}

void CVerificationResultBase::describeDocument(CReportElements& report) const {
    const auto date = [&](int64_t seconds) {
        return dateTime(fromSeconds(seconds), getSettings().getReportSettings());
    };
    report.open("document");
    report.add("name", m_input.getDisplayname());
    // The display name of the signature goes first; its file name stands in when there is none.
    report.add("signature",
               m_input.getDisplaySigname().empty() ? m_input.getSigname() : m_input.getDisplaySigname());
    // An empty file, or one without recorded facts, is described by its names alone.
    if (m_file && m_file->size > 0) {
        // A property is given before the element that carries it: the unit goes with the size and
        // the algorithm with the hash, so these pairs must stay together.
        report.property("unit", "bytes");
        report.add("size", std::to_string(m_file->size));
        report.add("created", date(m_file->created));
        report.add("lastmodified", date(m_file->modified));
        report.property("algo", "SHA-256");
        // This reads the whole file again, which makes it the costly step of a report on a large
        // document.
        report.add("hash", getHashvalue());
    }
    report.close();
}

void CVerificationResult::describe(CReportElements& report) const {
    report.open("signatures");
    // Positions start at 1, since the counter is raised before each call; they become the ids of
    // the signatures.
    for (int position = 0; const auto& item : m_items) item->describe(report, ++position, *this);
    report.close();
}

wxString CVerificationResultItem::toXML(int position, const CVerificationResultBase& document) const {
    // The depth that a signature has in the full report, below "verification" and "signatures", so
    // the indentation is the same.
    constexpr int tabs = 2;
    CTextElements report(tabs);
    describe(report, position, document);
    return report.text();
}

void CVerificationResultItem::appendToXMLWriter(CXMLWriter* writer, int position,
                                                const CVerificationResultBase& document) const {
    // Without a writer nothing is written and no error is given.
    if (!writer) return;
    CWriterElements report(*writer);
    describe(report, position, document);
}

void CVerificationResultItem::describe(CReportElements& report, int position,
                                       const CVerificationResultBase& document) const {
    const CSignatureInfoItem& signature = *m_signature;
    // Gathers what the shared description of a signature needs. It refers to the document and the
    // signature, so it is used here and not kept.
    const CVerificationResultSign element{.result = document,
                                          .id = position,
                                          .code = m_code,
                                          .status = getResult(),
                                          .description = getDescription(),
                                          .certificate = getCertificate(),
                                          .signature = &signature,
                                          .isInDocument = true,
                                          .isRepeated = m_isRepeated};
    // The function adds the fields of a signature inside a document; the shared description
    // decides where they go.
    element.describe(report, [&] {
        report.add("timestamp",
                   signingDate(signature.getDateString(), document.getSettings().getReportSettings()));
        // Without report settings here, unlike the timestamp above, which follows those of the
        // document.
        report.add("signaturetime", dateTime(signature.getDate(), nullptr));
        report.comment(
            "source of the signature time: document (signer's computer clock), timestamptoken "
            "(embedded RFC3161 timestamp)");
        report.add("signaturetimesource", signature.isDateFromTimestamp() ? "timestamptoken" : "document");
        report.add("signer", getSignerName());
        report.add("issuer", getIssuerName());
        report.add("location", signature.getLocation());
        report.add("reason", signature.getReason());
        report.add("contactinfo", signature.getSignercontact());
        // Takes the text by value, so the signature's own strings stay as they are: "AB CD"
        // becomes "ABCD", and the PDF name "/adbe.pkcs7.detached" loses its slash.
        const auto without = [](const char* separator, wxString text) {
            text.Replace(separator, "");
            return text;
        };
        report.add("signedhash", without(" ", signature.getSignedHashStr()));
        report.add("calculatedhash", without(" ", signature.getCalculatedHashStr()));
        report.add("subfilter", without("/", signature.getSubFilter()));
    });
}

}
