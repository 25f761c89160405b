// What a certificate record reads out of distinguished names and statements.
#include <wx/tokenzr.h>

#include <algorithm>

#include "apiext/src/CertRaw.h"

namespace cordelapi::core {

namespace {

const wxString separator = ", ";

const char organizationIdentifier[] = "2.5.4.97";
const char restriction[] = "1.3.36.8.3.8";
const char qcStatements[] = "1.3.6.1.5.5.7.1.3";
const char qcDevice[] = "0.4.0.1862.1.4";
const char qcTypeSignature[] = "0.4.0.1862.1.6.1";
const char qcTypeSeal[] = "0.4.0.1862.1.6.2";

const char* const attributeNames[] = {
    "emailAddress",  "aliasedEntryName",  "knowldgeinformation",
    "commonName",    "surname",           "serialNumber",
    "countryName",   "localityName",      "stateOrProvinceName",
    "streetAddress", "organizationName",  "organizationalUnitName",
    "title",         "description",       "postalAddress",
    "givenname",     "pseudonym",         "subjectAltName",
    "issuerAltName", "nameDistinguisher",
};

// These authorities issued qualified certificates before the statements existed.
const char qualifiedIssuer[] =
    "countryName=DE, organizationName=Deutsche Telekom AG, organizationalUnitName=Produktzentrum TeleSec, "
    "%scommonName=TeleSec PKS SigG CA %s:PN";
const struct {
    const char* distinguisher;
    const char* number;
} qualifiedIssuers[] = {
    {"nameDistinguisher=1, ", "1"},
    {"nameDistinguisher=1, ", "1 1"},
    {"nameDistinguisher=1, ", "2"},
    {"nameDistinguisher=1, ", "2 1"},
    {"nameDistinguisher=1, ", "3 1"},
    {"nameDistinguisher=1, ", "13"},
    {"nameDistinguisher=1, ", "14"},
    {"nameDistinguisher=1, ", "15"},
    {"nameDistinguisher=1, ", "16"},
    {"", "17 1"},
    {"", "18 1"},
    {"", "19 1"},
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

bool CCertRaw::isQualified() const {
    return std::any_of(m_extensions.begin(), m_extensions.end(),
                       [](const auto& extension) { return extension.getOID() == qcStatements; }) ||
           std::any_of(std::begin(qualifiedIssuers), std::end(qualifiedIssuers), [&](const auto& issuer) {
               return m_issuer.IsSameAs(
                   wxString::Format(qualifiedIssuer, issuer.distinguisher, issuer.number), false);
           });
}

bool CCertRaw::hasQcStatement(const char* oid) const {
    const auto statements = std::find_if(m_extensions.begin(), m_extensions.end(), [](const auto& extension) {
        return extension.getOID() == qcStatements;
    });
    if (statements == m_extensions.end()) return false;
    const wxString name = CCertAttribute(oid, "").getDescription();
    wxStringTokenizer tokens(statements->getValue(), ",-");
    while (tokens.HasMoreTokens()) {
        const wxString token = tokens.GetNextToken().Trim().Trim(false);
        if (token == oid || (!name.empty() && token.IsSameAs(name, false))) return true;
    }
    return false;
}

bool CCertRaw::isEU_QCT_eSign() const {
    return hasQcStatement(qcTypeSignature);
}

bool CCertRaw::isEU_QCT_eSeal() const {
    return hasQcStatement(qcTypeSeal);
}

bool CCertRaw::isEU_QCT_SSCD() const {
    return hasQcStatement(qcDevice);
}

bool CCertRaw::isSeal() const {
    return !getSubject(organizationIdentifier).empty();
}

}
