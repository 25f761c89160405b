/*
 * Holds the parts of a certificate's name and writes them as XML, and pairs an attribute's OID and
 * value with a description looked up through the API. Entries are filled by addValue, one key at a
 * time, before toXML is called.
 */
#include "apiext/src/CertEntry.h"

#include "apiext/src/FlatApi.h"
#include "apiext/src/Text.h"
#include "apiext/src/XMLTools.h"

namespace cordelapi::core {

CCertAttribute::CCertAttribute(const wxString& oid, const wxString& value)
    : m_oid(oid),
      m_value(value),
      m_description(text::fromLatin1(
          callOr(static_cast<const char*>(nullptr), api().ASN1_getOIDDescr, text::utf8(oid).c_str()))) {}

// The table refers to the members themselves, so assigning to a field changes the entry. Other
// keys are ignored, and a repeated one replaces the earlier value: of two "OU" the last remains.
void CCertEntry::addValue(const wxString& key, const wxString& value) {
    const struct {
        const char* key;
        wxString& field;
    } fields[] = {
        {"C", m_country},
        {"S", m_state},
        {"L", m_location},
        {"O", m_organization},
        {"OU", m_organizationalUnit},
        {"CN", m_commonName},
        {"E", m_email},
    };
    for (const auto& entry : fields) {
        if (key.IsSameAs(entry.key, false)) entry.field = value;
    }
}

wxString CCertEntry::toXML(const wxString& id) const {
    const struct {
        const char* element;
        const wxString& value;
    } fields[] = {
        {"commonname", m_commonName},
        {"email", m_email},
        {"country", m_country},
        {"state", m_state},
        {"location", m_location},
        {"organization", m_organization},
        {"organizationalunit", m_organizationalUnit},
    };
    wxString xml = "\t\t\t\t<certentry id=\"" + id + "\">\n";
    for (const auto& field : fields) {
        // Fields that were never set still appear, as empty elements. The value is passed as an
        // argument, so a percent sign in it isn't taken for a format.
        xml += wxString::Format("\t\t\t\t\t<%s>%s</%s>\n", field.element,
                                XMLTools::replaceSpecialChars(field.value), field.element);
    }
    return xml + "\t\t\t\t</certentry>\n";
}

}
