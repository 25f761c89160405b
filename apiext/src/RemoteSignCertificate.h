#pragma once

#include <wx/datetime.h>
#include <wx/object.h>
#include <wx/string.h>

#include <memory>

#include "apiext/src/Setting.h"
#include "platform/Bytes.h"

namespace cordelapi::core {

class CCertRaw;

// The certificate of an account at a remote signing service, as the service describes it. When the
// certificate itself is known too, it has the last word.
class CRemoteSignCertificate : public wxObject {
public:
    CRemoteSignCertificate() = default;
    explicit CRemoteSignCertificate(const CCertRaw* certificate) { setCertRaw(certificate); }

    const CCertRaw* getCertRaw() const { return m_certificate.get(); }
    void setCertRaw(platform::ByteView der, int kind);  // without octets there is none
    void setCertRaw(const CCertRaw* certificate);       // keeps a copy

    // From the certificate if there is one, even when it has nothing to say
    wxString getCertFingerPrint() const;
    wxString getCertSerialNum() const;
    wxDateTime getCertValidFrom() const;
    wxDateTime getCertValidTo() const;
    wxString getIssuerCommonName() const;
    wxString getSubjectCommonName() const;
    wxString getSubjectDisplayname() const;
    wxString getSubjectEMail() const;
    wxString getSubjectOrganization() const;
    wxString getSubjectOrganizationalUnit() const;

    // The reason is left alone unless the time lies outside the validity.
    bool isValidSigningTime(const wxDateTime& time, bool useCertificate, int offsetMinutes,
                            wxString* reason = nullptr) const;

    // As the service says
    CONFIG_SETTING(wxString, getCountry, setCountry);
    CONFIG_SETTING(wxString, getState, setState);
    CONFIG_SETTING(wxString, getLocation, setLocation);
    CONFIG_SETTING(wxString, getOrganization, setOrganization);
    CONFIG_SETTING(wxString, getOrganizationalUnit, setOrganizationalUnit);
    CONFIG_SETTING(wxString, getCommonName, setCommonName);
    CONFIG_SETTING(wxString, getEmail, setEmail);
    CONFIG_SETTING(wxString, getDisplayName, setDisplayName);
    CONFIG_SETTING(wxString, getIssuerName, setIssuerName);
    CONFIG_SETTING(wxString, getSerialNumber, setSerialNumber);
    CONFIG_SETTING(wxString, getFingerPrint, setFingerPrint);
    CONFIG_SETTING(wxDateTime, getValidFrom, setValidFrom);
    CONFIG_SETTING(wxDateTime, getValidTo, setValidTo);
    CONFIG_SETTING(bool, getCheckCertExpired, setCheckCertExpired, false);
    CONFIG_SETTING(int, getSigningTimeOffsetSecs, setSigningTimeOffsetSecs, 0);  // added to the time of day

private:
    std::shared_ptr<const CCertRaw> m_certificate;
};

}
