// What a certificate record reads out of distinguished names.
#include <algorithm>

#include "apiext/src/CertRaw.h"

namespace cordelapi::core {

namespace {

const wxString separator = ", ";

const char restriction[] = "1.3.36.8.3.8";
const char* const attributeNames[] = {
    "emailAddress",  "aliasedEntryName",  "knowldgeinformation",
    "commonName",    "surname",           "serialNumber",
    "countryName",   "localityName",      "stateOrProvinceName",
    "streetAddress", "organizationName",  "organizationalUnitName",
    "title",         "description",       "postalAddress",
    "givenname",     "pseudonym",         "subjectAltName",
    "issuerAltName", "nameDistinguisher",
};

// A value may hold ", " itself. It goes on until a usual attribute name, or any word or dotted OID before a
// "=".
bool startsAttribute(const wxString& text) {
    for (const char* name : attributeNames) {
        if (text.Left(wxStrlen(name)).IsSameAs(name, false)) return true;
    }
    const auto end = std::find_if_not(text.begin(), text.end(), [](wxUniChar c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '.';
    });
    return end != text.begin() && wxString(end, text.end()).Trim(false).StartsWith("=");
}

// The values of one attribute, in order, joined like the name itself.
wxString valuesOf(const wxString& name, const wxString& attribute) {
    const wxString wanted = wxString(attribute).Trim();
    if (wanted.empty()) return name;
    wxString values;
    for (size_t start = 0; start < name.length();) {
        size_t end = name.find(separator, start);
        while (end != wxString::npos && !startsAttribute(name.Mid(end + separator.length()))) {
            end = name.find(separator, end + 1);
        }
        const wxString part = name.substr(start, end == wxString::npos ? end : end - start);
        const wxString value = part.AfterFirst('=');
        if (part.BeforeFirst('=').Trim() == wanted && !value.empty()) {
            values += (values.empty() ? wxString() : separator) + value;
        }
        if (end == wxString::npos) break;
        start = end + separator.length();
    }
    return values;
}

}

wxString CCertRaw::getSubject(const wxString& part) const {
    return valuesOf(m_subject, part);
}

wxString CCertRaw::getIssuer(const wxString& part) const {
    return valuesOf(m_issuer, part);
}

wxString CCertRaw::getSignerCN() const {
    const wxString key = "commonName=";
    const size_t start = m_subject.find(key);
    if (start == wxString::npos) return {};
    const size_t end = m_subject.find(separator, start);
    return m_subject.substr(start, end == wxString::npos ? end : end - start).Mid(key.length());
}

wxString CCertRaw::getRestriction() const {
    wxString text;
    for (const CCertExtension& extension : m_extensions) {
        if (extension.getOID() == restriction) text = extension.getValue();
    }
    for (const CCertAttribute& attribute : m_attributes) {
        if (attribute.getOID() == restriction) text += attribute.getValue();
    }
    return text;
}

}
