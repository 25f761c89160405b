#include "apiext/src/VerifySettings.h"

#include <algorithm>

namespace cordelapi::core {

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
