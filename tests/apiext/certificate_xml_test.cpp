/*
 * Compares the two ways in which CCertRaw writes itself as XML, through a CXMLWriter and as a
 * text, and checks the XML and name parsing of the older CCertificate. valuesOf is the common
 * path: it stores a report, has xmllint check it, loads it and lets flatten turn it into lines of
 * name and text. Two reports can thus be compared without regard to their layout.
 */
#include <gtest/gtest.h>
#include <wx/xml/xml.h>

#include "apiext/src/CertRaw.h"
#include "apiext/src/Certificate.h"
#include "apiext/src/Text.h"
#include "apiext/src/XMLFile.h"
#include "apiext/src/XMLWriter.h"
#include "tests/lab/Lab.h"

using namespace cordelapi::core;

namespace {

// Names and texts of all elements, without what only the form of a report decides.
void flatten(const wxXmlNode* node, wxString& out) {
    // Goes through the siblings in a loop and the children by recursion, so the lines keep the
    // order of the document. A null node, as for an element without children, adds nothing.
    for (; node; node = node->GetNext()) {
        if (node->GetType() != wxXML_ELEMENT_NODE || node->GetName() == "certhashvalue") continue;
        // Trim drops the white space at the end of a text, such as the line breaks and indentation
        // before a child element.
        out += node->GetName() + "=" + node->GetNodeContent().Trim() + "\n";
        flatten(node->GetChildren(), out);
    }
}

wxString valuesOf(const std::string& xml) {
    auto& lab = lab::get();
    lab::writeFile(lab.file("report.xml"), platform::bytesOf(xml));
    // A second parser judges the form, so a mistake that the loader tolerates is still noticed.
    const auto lint = lab::run({"xmllint", "--noout", lab.file("report.xml")});
    EXPECT_EQ(lint.code, 0) << lint.text;
    const auto document = LoadXmlFile(lab.file("report.xml"));
    wxString values;
    if (document) flatten(document->GetRoot(), values);
    return values;
}

}

TEST(CertificateXml, BothFormsSayTheSame) {
    auto& lab = lab::get();
    // The subject holds what XML has to escape, letters outside ASCII and a control character,
    // which XML 1.0 can't carry even when escaped.
    const auto made = lab::run({"openssl",
                                "req",
                                "-config",
                                "/dev/null",
                                "-x509",
                                "-nodes",
                                "-utf8",
                                "-newkey",
                                "ec",
                                "-pkeyopt",
                                "ec_paramgen_curve:P-256",
                                "-subj",
                                "/O=Müller & Söhne <GmbH>/2.5.4.45=U-7/CN=Jörg \"X\" Groß\x01",
                                "-keyout",
                                "/dev/null",
                                "-out",
                                lab.file("special.pem"),
                                "-addext",
                                "subjectAltName=DNS:a.example",
                                "-addext",
                                "keyUsage=digitalSignature"});
    ASSERT_EQ(made.code, 0) << made.text;
    for (const char* name : {"special", "revoked"}) {
        CCertRaw cert(lab.der(name), CCertRaw::CERT, CCertRaw::Source());
        // Revocation and chain are looked up before either form is written, so that both have the
        // same results to report.
        cert.CheckRevocation({.method = 8});
        cert.buildCertChainList();
        CXMLWriter writer;
        cert.appendToXMLWriter(&writer, nullptr, false);
        const wxString written = valuesOf(writer.encodedXML());
        EXPECT_EQ(written, valuesOf(cordelapi::text::utf8(cert.toXML(3, nullptr, false))));
        // The name has to end where the control character stood. BeforeFirst returns the whole
        // name if there is none, so the line suits both certificates.
        EXPECT_TRUE(written.Contains("cn=" + cert.getDisplayname().BeforeFirst(1) + "\n"));
        EXPECT_FALSE(written.Contains("a.example"));
        const bool isRevoked = cert.getRevokation() != nullptr;
        EXPECT_EQ(written.Contains("revokation="), isRevoked);
        EXPECT_EQ(written.Contains("responsecert="), isRevoked);
        EXPECT_EQ(written.Contains("trustanchor=LOCAL"), isRevoked);
    }
    EXPECT_EQ(CCertRaw(lab.der("special"), CCertRaw::CERT, CCertRaw::Source()).getSubject("uniqueIdentifier"),
              "U-7");
    const CCertRaw signer(lab.der("rsa"), CCertRaw::CERT, CCertRaw::Source());
    // ChainToXML returns the certificates side by side, and a document needs a single root element
    // around them.
    const wxString chain =
        valuesOf("<chain>" + cordelapi::text::utf8(signer.ChainToXML(1, nullptr, nullptr)) + "</chain>");
    EXPECT_TRUE(chain.Contains("cn=Test Ca\n") && chain.Contains("cn=Test Root\n"));
}

TEST(CertificateXml, TheOlderRecordReadsTexts) {
    // "Boss, Dr. Eva" has a comma that doesn't begin a new attribute, the organisation is in
    // quotes that must go, and "O =Unknown" has a blank before its sign.
    const CCertificate::Texts texts{"CN=Boss, Dr. Eva, O=\"A & B\", C=DE",
                                    "Eva",
                                    "CN=Ca, O =Unknown",
                                    "2015.01.02 03:04:05",
                                    "2015.12.31 23:59:58",
                                    "AB",
                                    "1"};
    CCertificate cert(CCertificate::SslPlace{nullptr, 1, 2, "x"}, texts, true);
    EXPECT_EQ(cert.getUser().getCommonName(), "Boss, Dr. Eva");
    EXPECT_EQ(cert.getUser().getOrganization(), "A & B");
    EXPECT_EQ(cert.getUser().getCountry(), "DE");
    EXPECT_EQ(cert.getIssuer().getCommonName(), "Ca");
    // Permission to sign is independent of time: it remains although the certificate expired in
    // 2015 and is no longer valid.
    EXPECT_TRUE(cert.isExpired() && cert.isSigningPermitted() && !cert.isValid());
    // 0xC0 has two bits set, hence two usages.
    cert.setKeyusage(0xC0);
    EXPECT_EQ(cert.getKeyusage().size(), 2u);
    EXPECT_TRUE(valuesOf(cordelapi::text::utf8(cert.toXML())).Contains("end=31.12.2015, 23:59:58"));
    // A date without a time of day isn't completed with midnight; it gives an invalid date.
    EXPECT_FALSE(CCertificate(0, {"", "", "", "", "2015.12.31", "", ""}, true).getValidTo().IsValid());
}
