#pragma once

#include <wx/object.h>
#include <wx/string.h>

namespace cordelapi::core {

// An OID of a certificate with its value and readable name (empty for an OID without one).
class CCertAttribute : public wxObject {
public:
    CCertAttribute(const wxString& oid, const wxString& value);

    wxString getOID() const { return m_oid; }
    wxString getValue() const { return m_value; }
    wxString getDescription() const { return m_description; }

private:
    wxString m_oid;
    wxString m_value;
    wxString m_description;
};

class CCertExtension : public CCertAttribute {
public:
    using CCertAttribute::CCertAttribute;
};

// A distinguished name broken into its common parts.
class CCertEntry : public wxObject {
public:
    // Keys are CN, E, C, S, L, O and OU in any case; others are ignored.
    void addValue(const wxString& key, const wxString& value);

    wxString getCommonName() const { return m_commonName; }
    wxString getEmail() const { return m_email; }
    wxString getCountry() const { return m_country; }
    wxString getState() const { return m_state; }
    wxString getLocation() const { return m_location; }
    wxString getOrganization() const { return m_organization; }
    wxString getOrganizationalUnit() const { return m_organizationalUnit; }

    wxString toXML(const wxString& id) const;

private:
    wxString m_country;
    wxString m_state;
    wxString m_location;
    wxString m_organization;
    wxString m_organizationalUnit;
    wxString m_commonName;
    wxString m_email;
};

}
