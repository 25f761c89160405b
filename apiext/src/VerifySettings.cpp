#include "apiext/src/VerifySettings.h"

#include <algorithm>

namespace cordelapi::core {

void CVerificationDescriptor::setCRLCheck(bool check) {
    setVerificationObject(INTEGRITY | SIGNER_NAME | CHAIN | TIME | (check ? REVOCATION : 0));
    setVerificationMethod(check ? CRL : CRL_STORE);
}

void CVerificationDescriptor::setOCSPCheck(bool check) {
    setVerificationObject(INTEGRITY | CHAIN | TIME | (check ? REVOCATION : 0));
    setVerificationMethod(check ? OCSP : CRL_STORE);
}

void CVerificationDescriptor::setOcspUrl(const std::vector<COcspURLTable>& entries) {
    m_ocspUrls.insert(m_ocspUrls.end(), entries.begin(), entries.end());
}

wxString CVerificationDescriptor::findOcspUrl(const wxString& issuer) const {
    const auto found = std::find_if(m_ocspUrls.begin(), m_ocspUrls.end(), [&](const auto& entry) {
        return entry.isEnabled() && !issuer.empty() && entry.getIssuer().IsSameAs(issuer, false);
    });
    return found == m_ocspUrls.end() ? wxString() : found->getUrl();
}

wxString CVerificationDescriptor::getRevocationCheckURL(const wxString& issuer) const {
    return hasVerificationMethod(OCSP) ? findOcspUrl(issuer) : getURL();
}

}
