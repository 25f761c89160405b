#include "apiext/src/RemoteSignCertificate.h"

#include "apiext/src/CertRaw.h"

namespace cordelapi::core {

void CRemoteSignCertificate::setCertRaw(platform::ByteView der, int kind) {
    m_certificate = der.empty() ? nullptr : std::make_shared<CCertRaw>(der, kind, CCertRaw::Source());
}

void CRemoteSignCertificate::setCertRaw(const CCertRaw* certificate) {
    m_certificate = certificate ? std::make_shared<CCertRaw>(*certificate) : nullptr;
}

wxString CRemoteSignCertificate::getCertFingerPrint() const {
    return m_certificate ? m_certificate->getHashSHA1() : getFingerPrint();
}

wxString CRemoteSignCertificate::getCertSerialNum() const {
    return m_certificate ? m_certificate->getSerialNum() : getSerialNumber();
}

wxDateTime CRemoteSignCertificate::getCertValidFrom() const {
    return m_certificate ? m_certificate->getValidFrom() : getValidFrom();
}

wxDateTime CRemoteSignCertificate::getCertValidTo() const {
    return m_certificate ? m_certificate->getValidTo() : getValidTo();
}

wxString CRemoteSignCertificate::getIssuerCommonName() const {
    return m_certificate ? m_certificate->getIssuerCN() : getIssuerName();
}

wxString CRemoteSignCertificate::getSubjectCommonName() const {
    return m_certificate ? m_certificate->getDisplayname() : getCommonName();
}

wxString CRemoteSignCertificate::getSubjectDisplayname() const {
    return m_certificate ? m_certificate->getDisplayname() : getDisplayName();
}

wxString CRemoteSignCertificate::getSubjectEMail() const {
    return m_certificate ? m_certificate->getSubject("emailAddress") : getEmail();
}

wxString CRemoteSignCertificate::getSubjectOrganization() const {
    return m_certificate ? m_certificate->getSubject("organizationName") : getOrganization();
}

wxString CRemoteSignCertificate::getSubjectOrganizationalUnit() const {
    return m_certificate ? m_certificate->getSubject("organizationalUnitName") : getOrganizationalUnit();
}

bool CRemoteSignCertificate::isValidSigningTime(const wxDateTime& time, bool useCertificate,
                                                int offsetMinutes, wxString* reason) const {
    wxDateTime from = useCertificate ? getCertValidFrom() : getValidFrom();
    wxDateTime to = useCertificate ? getCertValidTo() : getValidTo();
    if (offsetMinutes > 0 && from.IsValid() && to.IsValid()) {
        from -= wxTimeSpan::Minutes(offsetMinutes);
        to += wxTimeSpan::Minutes(offsetMinutes);
    }
    return CCertRaw::isInsideValidity(from, to, time, reason);
}

}
