// The issuers above a certificate.
#include "apiext/src/CertRaw.h"
#include "apiext/src/FlatApi.h"
#include "apiext/src/Text.h"
#include "apiext/src/Time.h"
#include "apiext/src/VerificationError.h"
#include "apiext/src/VerifySettings.h"
#include "platform/Chain.h"

namespace cordelapi::core {

namespace {

using Error = CVerificationError;

}

// The converted path is a temporary that lives until the call has returned, so its pointer must
// not be kept.
int CCertRaw::GetChainSize() const {
    const auto length = uint32_t(m_der.size());
    return m_source.ssl
               ? callOr(0, apiSSL().sslCERT_getChainSize, m_der.data(), length, text::path(m_caPath).c_str())
               : callOr(0, api().CERT_getChainSize, m_der.data(), length);
}

std::unique_ptr<CCertRaw> CCertRaw::GetCaCert(const CCertRaw* cert, const CTrustedCertList* list,
                                              const wxDateTime& time) {
    if (!cert) return nullptr;
    // The API writes into this fixed room and reports the length used.
    std::vector<unsigned char> buffer(cordelapi_room::certificate);
    unsigned char* der = buffer.data();
    uint32_t length = 0;
    const bool ssl = cert->getSSLActive();
    const int result = ssl ? callOr(-1, apiSSL().sslCERT_getNextChainCertAt, cert->getCertblob(),
                                    uint32_t(cert->getCertsize()), toSeconds(time), &der, &length,
                                    text::path(cert->m_caPath).c_str())
                           : callOr(-1, api().CERT_getNextChainCertAt, cert->getCertblob(),
                                    uint32_t(cert->getCertsize()), toSeconds(time), &der, &length);
    // An error, an empty answer or a length beyond the room all count as no issuer.
    if (result != 0 || length == 0 || length > buffer.size()) return nullptr;
    // The issuer inherits flavour and CA folder, so the next step up searches in the same place.
    auto issuer = std::make_unique<CCertRaw>(std::span(buffer.data(), length), CERT, ssl,
                                             ssl ? cert->m_caPath : wxString());
    // Without a list the issuer carries no trust mark, and callers can then rely only on reaching
    // a root.
    if (list) issuer->setTrustedCertListItem(list->findTrustedCertRaw(issuer.get()));
    return issuer;
}

// Flavour and CA folder come from this record, not from the two arguments. The fallback -1 makes
// an unanswered question a failed check.
bool CCertRaw::CheckCertSignature(const CCertRaw& cert, const CCertRaw& issuer) const {
    const auto length = uint32_t(cert.getCertsize());
    const auto issuerLength = uint32_t(issuer.getCertsize());
    return (m_source.ssl ? callOr(-1, apiSSL().sslCERT_checkCertSignature, cert.getCertblob(), length,
                                  issuer.getCertblob(), issuerLength, text::utf8(m_caPath).c_str())
                         : callOr(-1, api().CERT_checkCertSignature, cert.getCertblob(), length,
                                  issuer.getCertblob(), issuerLength)) == 0;
}

int CCertRaw::CheckChain(int model, const wxDateTime& time, const CTrustedCertList* list) const {
    // Goes by equal names alone and ends the check before any issuer is sought.
    if (isSelfsigned()) return int(Error::SELF_SIGNED);
    uint32_t flags = 0;
    bool trusted = false;
    wxDateTime checkTime = time;
    const CCertRaw* cert = this;
    // Owns the issuer that cert points to after the first round.
    std::unique_ptr<CCertRaw> held;
    std::vector<platform::Bytes> chain = {m_der};
    for (int left = longestChain; left > 0 && !cert->isRoot(); --left) {
        const bool isInTime = cert->isInside(checkTime);
        // In the chain model an issuer must have been valid when it issued, not when the signature was made.
        if (model == CVerificationDescriptor::CHAIN_MODEL) checkTime = cert->getValidFrom();
        auto issuer = GetCaCert(cert, list, checkTime);
        // Above an issuer already found, a gap only ends the walk; the test after the loop decides
        // whether a listed issuer makes up for the missing root.
        if (!issuer && held) break;
        if (!isInTime) flags |= Error::SIGNED_NOT_IN_CA_TIME;
        if (!issuer) return int(flags | Error::CA_CERT_NOT_FOUND);
        if (!CheckCertSignature(*cert, *issuer)) flags |= Error::CHAIN_FAILED;
        trusted |= issuer->isOnTrustedCertList();
        // This frees the previous issuer, to which cert may still point, so the signature check
        // must come before it and the new pointer right after.
        held = std::move(issuer);
        cert = held.get();
        chain.push_back(cert->m_der);
    }
    // Reached at a root, at a gap or after longestChain steps. The platform gets the chain from
    // this certificate upwards and can refuse it even when a root was found.
    if ((!cert->isRoot() && !trusted) || !platform::isPermitted(chain)) flags |= Error::CA_CERT_NOT_FOUND;
    return int(flags);
}

bool CCertRaw::CheckChain(const CTrustedCertList* list) const {
    // GetCertChain empties an untrusted chain, so any entry left means trust.
    return isRoot() || !GetCertChain(false, list).empty();
}

bool CCertRaw::CheckChainSignatures(const CTrustedCertList* list) const {
    const std::vector<CCertRaw> chain = GetCertChain(false, list);
    const CCertRaw* cert = this;
    for (const CCertRaw& issuer : chain) {
        if (!CheckCertSignature(*cert, issuer)) return false;
        cert = &issuer;
    }
    // An empty chain has no link to fail, so it passes only for a root.
    return !chain.empty() || isRoot();
}

// The certificate itself is not in the result. Below an intermediate and a root, false gives both
// and true only the intermediate.
std::vector<CCertRaw> CCertRaw::GetCertChain(bool excludeRoot, const CTrustedCertList* list) const {
    std::vector<CCertRaw> chain;
    bool trusted = false;
    auto issuer = GetCaCert(this, list);
    for (int left = longestChain; issuer && left > 0; --left) {
        const bool root = issuer->isRoot();
        trusted |= root || issuer->isOnTrustedCertList();
        if (!root || !excludeRoot) chain.push_back(*issuer);
        // The next issuer is looked up before the assignment frees the current one.
        issuer = root ? nullptr : GetCaCert(issuer.get(), list);
    }
    // All or nothing when the root is wanted; with excludeRoot the issuers found are returned
    // whether trusted or not.
    if (!excludeRoot && !trusted) chain.clear();
    return chain;
}

bool CCertRaw::buildCertChainList(const CTrustedCertList* list) {
    // Replaces the earlier list even if nothing is found, so references into it end here.
    m_chain = GetCertChain(false, list);
    return !m_chain.empty();
}

}
