/*
 * Keeps what a check examines and which services it asks, as bit sets, and works out responder
 * addresses and progress figures from them. The presets replace both sets at once, and the step
 * counts follow from the objects chosen.
 */
#include "apiext/src/VerifySettings.h"

#include <algorithm>
#include <bit>

namespace cordelapi::core {

void CVerificationDescriptor::setOcspUrl(const std::vector<COcspURLTable>& entries) {
    m_ocspUrls.insert(m_ocspUrls.end(), entries.begin(), entries.end());
}

wxString CVerificationDescriptor::findOcspUrl(const wxString& issuer, const wxString* serial) const {
    const auto found = std::find_if(m_ocspUrls.begin(), m_ocspUrls.end(), [&](const auto& entry) {
        // An empty issuer matches nothing, so entries without an issuer can't catch it. A null
        // serial skips the comparison, and entries meant for one serial number then match as well.
        return entry.isEnabled() && !issuer.empty() && entry.getIssuer().IsSameAs(issuer, false) &&
               (!serial || entry.getSerial().IsSameAs(*serial, false));
    });
    return found == m_ocspUrls.end() ? wxString() : found->getUrl();
}

wxString CVerificationDescriptor::findOcspUrl(const wxString& issuer) const {
    return findOcspUrl(issuer, nullptr);
}

wxString CVerificationDescriptor::findOcspUrl(const wxString& issuer, const wxString& serial) const {
    return findOcspUrl(issuer, &serial);
}

wxString CVerificationDescriptor::getRevocationCheckURL(const wxString& issuer) const {
    return hasVerificationMethod(OCSP) ? findOcspUrl(issuer) : getURL();
}

void CVerificationDescriptor::setCRLCheck(bool ask) {
    setVerificationObject(INTEGRITY | SIGNER_NAME | CHAIN | TIME | (ask ? REVOCATION : 0));
    setVerificationMethod(ask ? CRL : CRL_STORE);
}

void CVerificationDescriptor::setOCSPCheck(bool ask) {
    setVerificationObject(INTEGRITY | CHAIN | TIME | (ask ? REVOCATION : 0));
    setVerificationMethod(ask ? OCSP : CRL_STORE);
}

int CVerificationDescriptor::stepsOfOne() const {
    // TRUSTED_CERTS is masked out, as it is no step. setCRLCheck(true) sets 31, five steps;
    // setOCSPCheck(false) sets 13, three.
    constexpr int steps = INTEGRITY | SIGNER_NAME | CHAIN | TIME | REVOCATION;
    return std::popcount(unsigned(getVerificationObject() & steps));
}

int CVerificationDescriptor::getVerificationStepsCount() const {
    return stepsOfOne() * std::max(getItemsCount(), 1);
}

int CVerificationDescriptor::getVerificationStepsStart() const {
    // With five steps, three documents make 15 in all, and index 2 starts at 10.
    return getItemsCount() > 0 ? stepsOfOne() * std::max(getCurrItemIdx(), 0) : 0;
}

}
