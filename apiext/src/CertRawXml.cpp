// Certificates in reports.
#include <algorithm>

#include "apiext/src/CertRaw.h"
#include "apiext/src/ReportElements.h"
#include "apiext/src/XMLTools.h"

namespace cordelapi::core {

namespace {

// The texts end up in the report's type element; a kind without a case yields an empty one.
const char* typeName(int kind) {
    switch (kind) {
        case CCertRaw::CERT:
            return "KEYCERT";
        case CCertRaw::SIGNER:
            return "SIGNER";
        case CCertRaw::ATTRIBUTE:
            return "ATTRIBUTE";
        case CCertRaw::CIPHER:
            return "CIPHER";
        default:
            return "";
    }
}

// Pairs each report element with the bit that hasKeyUsage tests for it. The order here is the
// order in the report.
const struct {
    const char* element;
    int bit;
} keyUsages[] = {
    {"digitalSignature", CCertRaw::DIGITAL_SIGNATURE},
    {"nonRepudiation", CCertRaw::NON_REPUDIATION},
    {"keyEncipherment", CCertRaw::KEY_ENCIPHERMENT},
    {"dataEncipherment", CCertRaw::DATA_ENCIPHERMENT},
    {"keyAgreement", CCertRaw::KEY_AGREEMENT},
    {"keyCertSign", CCertRaw::KEY_CERT_SIGN},
    {"cRLSign", CCertRaw::CRL_SIGN},
    {"encipherOnly", CCertRaw::ENCIPHER_ONLY},
    {"decipherOnly", CCertRaw::DECIPHER_ONLY},
};

const char keyUsageExtension[] = "2.5.29.15";
const char subjectAltName[] = "2.5.29.17";
const char issuerAltName[] = "2.5.29.18";

// Gives texts like "description (1.2.3)", so that the identifier stays readable beside its name.
wxString withOid(const wxString& description, const wxString& oid) {
    return description + " (" + oid + ")";
}

// The pointer to a member lets one function write both subject and issuer: describe passes
// getSubject or getIssuer, and each line calls it with another attribute name.
void addName(CReportElements& report, const char* element, const CCertRaw& cert,
             wxString (CCertRaw::*name)(const wxString&) const) {
    report.open(element);
    report.add("value", (cert.*name)(""));
    report.add("cn", (cert.*name)("commonName"));
    report.add("country", (cert.*name)("countryName"));
    report.add("organization", (cert.*name)("organizationName"));
    report.add("organizationalunit", (cert.*name)("organizationalUnitName"));
    report.add("uniqueIdentifier", (cert.*name)("uniqueIdentifier"));
    report.close();
}

// Puts the remark right before its element. The remark goes into the report itself, so changing
// its wording changes the output.
template <class Value>
void add(CReportElements& report, const char* remark, const char* element, const Value& value) {
    report.comment(remark);
    report.add(element, value);
}

// These flags come straight from the statements, while the report's "qualified" element comes from
// the level derived from them and from the issuer. The two can therefore differ.
void addEidas(CReportElements& report, const CCertRaw& cert) {
    report.open("eidas");
    add(report, "qualified signature certificate according to EU regulation 910/2014 (eIDAS).", "qctesign",
        cert.isEU_QCT_eSign());
    add(report, "qualified seal certificate according to EU regulation 910/2014 (eIDAS).", "qcteseal",
        cert.isEU_QCT_eSeal());
    add(report,
        "qualified certificate statement (QCS) claiming that the private key related to the certified public "
        "key resides in a qualified electronic Signature/Seal Creation Device according to EU regulation "
        "910/2014 (eIDAS).",
        "qctsscd", cert.isEU_QCT_SSCD());
    report.close();
}

// Takes a reference, so the caller has to make sure first that there is an entry.
void addTrustedListEntry(CReportElements& report, const CTrustedCertListItem& entry) {
    report.comment("EU trusted service list according to EU regulation 910/2014 (eIDAS).");
    report.open("eutl");
    add(report, "trusted service list country.", "eutlcountry", entry.getCountry());
    add(report, "service type.", "servicetype", entry.getType());
    add(report, "service status.", "servicestatus", entry.getStatus());
    add(report, "service is for signatures.", "foresignatures", entry.isForeSignatures());
    add(report, "service is for seals.", "foreseals", entry.isForeSeals());
    add(report, "certificate is QC root.", "rootcaqc", entry.isRootCaQc());
    add(report, "certificate hashvalue.", "certhashvalue", entry.getHashHexString());
    report.close();
}

void addPublicKey(CReportElements& report, const CCertRaw& cert) {
    // For elliptic curves this getter yields the identifier of the curve, which is looked up below
    // for its description. Other keys leave it empty, and with it the algoparam element.
    const wxString curve = cert.isPkEcc() ? cert.getPublicKeyExpo() : wxString();
    report.open("publickey");
    report.add("algo", withOid(cert.getPublicKeyOIDdesc(), cert.getPublicKeyOID()));
    report.add("algoparam",
               curve.empty() ? wxString() : withOid(CCertAttribute(curve, "").getDescription(), curve));
    report.add("length", wxString::Format("%d", cert.getPublicKeyLen()));
    report.close();
}

// The value is passed apart from the attribute because describe replaces the one of the key usage
// extension.
void addAttribute(CReportElements& report, const char* element, const CCertAttribute& attribute,
                  const wxString& value) {
    report.open(element);
    report.add("oid", attribute.getOID());
    report.add("description", attribute.getDescription());
    report.add("value", value);
    report.close();
}

}

// Writes the certificate through the CReportElements interface, so the text and the writer reports
// share one structure. The order of the calls is the order of the elements, and every open needs
// its close, or all that follows is nested wrongly.
void CCertRaw::describe(CReportElements& report, const CReportSettings* settings, bool selfAnchor) const {
    const auto date = [&](const wxDateTime& time) {
        return XMLTools::DateTimeToXML(time, "%d.%m.%Y, %H:%M:%S", settings, false);
    };
    report.open("certificate");
    report.add("type", typeName(m_kind));
    report.add("version", m_version);
    addName(report, "subject", *this, &CCertRaw::getSubject);
    addName(report, "issuer", *this, &CCertRaw::getIssuer);
    report.add("serialnumber", m_serialNum);
    report.add("fingerprint", m_sha1);
    report.add("fingerprint_sha256", m_sha256);
    report.add("qualified", hasEUQESQualificationLevel());
    addEidas(report, *this);
    report.comment("certificate trust anchor: NONE, LOCAL, EUTL, AATL");
    // With selfAnchor the certificate's own entry in a trusted list counts, otherwise the first
    // listed member of its chain.
    report.add("trustanchor", getCertChainTrustAnchorDesc(getCertTrustAnchor(selfAnchor)));
    // The test guards the dereference of m_trustedItem.
    if (isOnEUTLTrustedList()) addTrustedListEntry(report, *m_trustedItem);

    report.open("signaturealgo");
    report.add("oid", m_signaturOID);
    report.add("description", m_signaturOIDdesc);
    report.close();
    report.open("certsigalgo");
    report.add("oid", m_certsigOID);
    report.add("description", m_certsigOIDdesc);
    report.add("value", m_certsigValue);
    report.close();
    if (m_kind == CERT) addPublicKey(report, *this);
    report.open("validityperiod");
    report.add("beginning", date(m_validFrom));
    report.add("end", date(m_validTo));
    report.close();

    // Present only once CheckRevocation has obtained an answer; a certificate that was never
    // checked has no such element.
    if (m_revokation) {
        report.open("revokation");
        // askResponder sets a date for every answer, so the status has to decide whether it is a
        // revocation date.
        if (m_revokation->getStatus() == CRevokation::REVOKED)
            report.add("date", date(m_revokation->getDate()));
        report.add("url", m_revokation->getUrl());
        report.add("response", m_revokation->getResponseHexStr());
        // The responder's certificate is described by the same method, one level deeper.
        // askResponder creates it without checking its revocation, so this doesn't go on from
        // responder to responder.
        if (const CCertRaw* responder = m_revokation->getResponseCert()) {
            report.open("responsecert");
            responder->describe(report, settings, false);
            report.close();
        }
        report.close();
    }

    report.open("keyusage");
    // Every usage gets an element, also those the certificate lacks, so a reader can tell "no"
    // from "not reported".
    for (const auto& usage : keyUsages) report.add(usage.element, hasKeyUsage(usage.bit));
    report.close();
    report.add("restriction", getRestriction());
    report.open("attributes");
    for (const CCertAttribute& attribute : m_attributes)
        addAttribute(report, "attribute", attribute, attribute.getValue());
    report.close();
    report.open("extensions");
    for (const CCertExtension& extension : m_extensions) {
        const wxString oid = extension.getOID();
        // The alternative names of subject and issuer are left out of this list; all other
        // extensions appear.
        if (oid == subjectAltName || oid == issuerAltName) continue;
        // For the key usage the readable names come first, with the extension's own value in
        // parentheses.
        addAttribute(
            report, "extension", extension,
            oid == keyUsageExtension ? withOid(getKeyUsage(), extension.getValue()) : extension.getValue());
    }
    report.close();
    report.close();
}

// Starts at the issuer: the certificate itself is not part of the output. Without a known issuer
// nothing is written.
void CCertRaw::describeChain(CReportElements& report, const CReportSettings* settings,
                             const CTrustedCertList* list) const {
    auto issuer = GetCaCert(this, list);
    // The count ends the walk even if certificates name each other as issuers in a circle.
    for (int left = longestChain; issuer && left > 0; --left) {
        issuer->describe(report, settings, false);
        // The present issuer stays alive during the lookup, because the pointer is replaced only
        // after the call returns.
        issuer = GetCaCert(issuer.get(), list);
    }
}

namespace {

// Levels below 1 count as 1: levels 0 and 1 both give 4, level 2 gives 5.
CTextElements textAt(int level) {
    return CTextElements(std::max(level, 1) + 3);
}

}

wxString CCertRaw::toXML(int level, const CReportSettings* settings, bool selfAnchor) const {
    CTextElements report = textAt(level);
    describe(report, settings, selfAnchor);
    return report.text();
}

// Without a writer nothing happens. Otherwise the writer is wrapped so that describe can serve it
// just as it serves the text report in toXML.
void CCertRaw::appendToXMLWriter(CXMLWriter* writer, const CReportSettings* settings, bool selfAnchor) const {
    if (!writer) return;
    CWriterElements report(*writer);
    describe(report, settings, selfAnchor);
}

// Writes the chain stored in m_chain, with each member showing the anchor of its own list entry.
// ChainToXML instead looks the issuers up anew and shows the anchors of their chains.
wxString CCertRaw::CertChainListToXML(int level, const CReportSettings* settings) const {
    CTextElements report = textAt(level);
    for (const CCertRaw& cert : m_chain) cert.describe(report, settings, true);
    return report.text();
}

void CCertRaw::appendCertChainListToXMLWriter(CXMLWriter* writer, const CReportSettings* settings) const {
    // A missing writer needs no test here, as appendToXMLWriter makes it for each certificate.
    for (const CCertRaw& cert : m_chain) cert.appendToXMLWriter(writer, settings, true);
}

wxString CCertRaw::ChainToXML(int level, const CReportSettings* settings,
                              const CTrustedCertList* list) const {
    CTextElements report = textAt(level);
    describeChain(report, settings, list);
    return report.text();
}

void CCertRaw::appendChainToXMLWriter(CXMLWriter* writer, const CReportSettings* settings,
                                      const CTrustedCertList* list) const {
    // Has to come before the next line, which dereferences the writer.
    if (!writer) return;
    CWriterElements report(*writer);
    describeChain(report, settings, list);
}

}
