// What a certificate record reads out of distinguished names.
#include "apiext/src/CertRaw.h"
#include "apiext/src/Text.h"
#include "der/Asn1.h"
#include "platform/Certificates.h"

namespace cordelapi::core {

namespace {

// Joins values and is also where getSignerCN cuts.
const wxString separator = ", ";

const char restriction[] = "1.3.36.8.3.8";

// The name that an element holds, at whatever depth: holders and issuers of attribute certificates are lists
// of names, references begin with one.
platform::ByteView nameIn(CASN1::Cursor element) {
    // A name is a sequence that begins with a set. In a reference the outer sequence begins with
    // another sequence, so the walk goes down one level and finds the set there. The result is a
    // view into the record's bytes.
    while (element) {
        const CASN1::Cursor first(element.content());
        if (element.tag() == CASN1::Sequence && first.tag() == CASN1::Set) return element.element();
        element = first;
    }
    return {};
}

// The values of one attribute, by its name or identifier, in order.
std::vector<wxString> valuesOf(platform::ByteView name, const wxString& attribute) {
    // Trim changes its string in place, hence the copy; it drops blanks at the end, so "commonName
    // " works too.
    const std::string wanted = text::utf8(wxString(attribute).Trim());
    std::vector<wxString> values;
    for (const auto& part : platform::nameParts(name))
        if (CASN1::getOIDDescrOrOID(part.oid) == wanted && !part.value.empty())
            values.push_back(text::fromUtf8(part.value));
    return values;
}

wxString joined(const std::vector<wxString>& values) {
    wxString text;
    // Text still empty marks the first value, which works because valuesOf leaves out empty ones.
    for (const wxString& value : values) text += (text.empty() ? wxString() : separator) + value;
    return text;
}

}

// A reference names no subject, so it gets an empty cursor and an empty name.
platform::ByteView CCertRaw::subjectName() const {
    return nameIn(m_kind == ATTRIBUTE ? CASN1::getAttrCertField(m_der, CASN1::SubjectField)
                  : m_kind == CERT    ? CASN1::getCertField(m_der, CASN1::SubjectField)
                                      : CASN1::Cursor());
}

platform::ByteView CCertRaw::issuerName() const {
    return nameIn(m_kind == ATTRIBUTE ? CASN1::getAttrCertField(m_der, CASN1::IssuerField)
                  : m_kind == CERT    ? CASN1::getCertField(m_der, CASN1::IssuerField)
                                      : CASN1::Cursor(m_der));
}

wxString CCertRaw::getSubject(const wxString& part) const {
    // A part is parsed anew from the DER at each call; the whole name is the text the API gave.
    return part.empty() ? m_subject : joined(valuesOf(subjectName(), part));
}

wxString CCertRaw::getIssuer(const wxString& part) const {
    return part.empty() ? m_issuer : joined(valuesOf(issuerName(), part));
}

wxString CCertRaw::getSignerCN() const {
    const auto names = valuesOf(subjectName(), "commonName");
    // Only the first common name counts, cut at a comma followed by a blank: "Unit 4, North" gives
    // "Unit 4", but "Unit 4,North" stays whole.
    return names.empty() ? wxString() : names[0].substr(0, names[0].find(separator));
}

wxString CCertRaw::getRestriction() const {
    wxString text;
    for (const CCertExtension& extension : m_extensions) {
        // The last matching extension wins, while attributes are appended without a separator:
        // extension "A" with attributes "B" and "C" gives "ABC".
        if (extension.getOID() == restriction) text = extension.getValue();
    }
    for (const CCertAttribute& attribute : m_attributes) {
        if (attribute.getOID() == restriction) text += attribute.getValue();
    }
    return text;
}

}
