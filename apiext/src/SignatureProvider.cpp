/*
 * Works with two flat signing libraries, api() for the certificate store and apiSSL() for cards
 * and PKCS#12 files, and hands them proxy and caller settings. SetSignCSPMode turns the wanted
 * mode into m_sslActive and m_softcertActive, and these flags decide later where certificates and
 * keys are looked for. A library may lack a function, so pointers are tested or go through callOr
 * with a fallback. Proxy calls run under signingLock(), and m_proxy remembers what to take out
 * again.
 */
#include "apiext/src/SignatureProvider.h"

#include <algorithm>

#include "apiext/src/FlatApi.h"
#include "apiext/src/Messages.h"
#include "apiext/src/Text.h"
#include "platform/Log.h"

namespace cordelapi::core {

namespace {

const platform::Logger logger("CordelAPIExt.CSignatureProvider");

}

CSignatureProvider::CSignatureProvider(const wxString& clientName) : m_clientName(clientName) {
    logger.info("Creating a SignatureProvider object");
    // Missing libraries shall be noticed now and not with the first document.
    api();
    apiSSL();
}

CSignatureProvider::~CSignatureProvider() {
    // The body runs while m_proxy still exists, which ResetProxySettings needs to know which
    // library to reset.
    ResetProxySettings();
    if (m_sslActive && apiSSL().sslCleanUpCAStore) apiSSL().sslCleanUpCAStore();
    logger.info("Deleting a SignatureProvider object");
}

wxString CSignatureProvider::getVersion() {
    char product[cordelapi_room::productText] = {};
    return text::fromLatin1(callOr(static_cast<char*>(nullptr), api().GetCordelAPIVersion, product));
}

void CSignatureProvider::SetLanguage(const wxString& code) {
    using I18N::CMsg;
    if (code.IsSameAs("de", false)) CMsg::setLanguage(CMsg::GERMAN);
    // There are no Polish texts, and the server's own are English then.
    if (code.IsSameAs("en", false) || code.IsSameAs("pl", false)) CMsg::setLanguage(CMsg::ENGLISH);
    if (code.IsSameAs("sv", false)) CMsg::setLanguage(CMsg::SWEDISH);
}

void CSignatureProvider::SetCallerIsService(bool service) {
    if (apiSSL().SC_SetCallerIsService) apiSSL().SC_SetCallerIsService(service);
}

int CSignatureProvider::SSLChangePIN(int reader, const wxString& oldPin, const wxString& newPin) {
    // The converted strings are temporaries that live until the call returns. Without the function
    // the answer is -1, which differs from the 0 of a changed PIN.
    return callOr(-1, apiSSL().SC_ChangePIN, reader, text::latin1(oldPin).c_str(),
                  text::latin1(newPin).c_str());
}

bool CSignatureProvider::AttachErrorCodeResolver(const IErrorCodeResolver* resolver) {
    m_errorCodes = resolver;
    return true;
}

bool CSignatureProvider::AttachAlgorithmSuitability(CAlgorithmSuitability* suitability) {
    m_suitability = suitability;
    return true;
}

bool CSignatureProvider::AttachTrustedCertList(CTrustedCertList* list) {
    m_trustedCerts = list;
    return true;
}

bool CSignatureProvider::SSLSupport() {
    return apiSSL().GetCertX509 != nullptr;
}

bool CSignatureProvider::SetSignCSPMode(int mode) {
    const bool accepted = mode == CERTIFICATE_STORE || SSLSupport();
    // A refused mode falls back to the store, and the flags follow m_keyMode, not the request.
    // With the SSL flavour, mode 1 sets the flags to true and false, mode 2 sets both to true;
    // without it, mode 2 ends as 0 with both false.
    m_keyMode = accepted ? mode : CERTIFICATE_STORE;
    setSSLActive(m_keyMode != CERTIFICATE_STORE);
    setSSLSoftcertActive(m_keyMode == PKCS12_FILE);
    return accepted;
}

bool CSignatureProvider::SetSignCSPMode_VorlundCSP(int reader, int slot, int certificate) {
    if (!SetSignCSPMode(SMARTCARD_MODULE)) return false;
    setSSLReaderID(reader);
    setSSLSlotID(slot);
    setSSLCertID(certificate);
    return true;
}

bool CSignatureProvider::SetSignCSPMode_PKCS12File(const wxString& file, const wxString& password) {
    if (!SetSignCSPMode(PKCS12_FILE)) return false;
    setSoftcertP12File(file);
    setSoftcertPassword(password);
    // No reader belongs to a file; OpenSignSession tells a file's certificate from a card's by the
    // same -1.
    setSSLReaderID(-1);
    return true;
}

int CSignatureProvider::ComputeSignCSPMode() const {
    // Works from the flags, since setSSLActive and setSSLSoftcertActive can change them without
    // touching m_keyMode.
    if (!SSLSupport() || !m_sslActive) return CERTIFICATE_STORE;
    return m_softcertActive ? PKCS12_FILE : SMARTCARD_MODULE;
}

void CSignatureProvider::setSSLActive(bool active) {
    m_sslActive = active && apiSSL().GetNumCertSSL;
}

bool CSignatureProvider::setSSLSoftcertActive(bool active) {
    m_softcertActive = active && apiSSL().GetNumCertSSL;
    return active;
}

void CSignatureProvider::SetDssInfosOCSPRetryCount(int count) {
    // 0 becomes 1, a single attempt without retry, and 25 becomes 10.
    m_ocspRetryCount = std::clamp(count, 1, 10);
}

CSignatureStatus CSignatureProvider::status(int code) const {
    return CSignatureStatus(code, m_errorCodes ? m_errorCodes->getMessage(code) : wxString(),
                            m_errorCodes ? m_errorCodes->getSeverity(code) : 3);
}

void CSignatureProvider::SetProxySettings(const CProxySettings* settings) {
    // ResetProxySettings and AssignProxySettings take this lock again on the same thread, so it
    // has to stay a recursive one.
    const std::lock_guard lock(signingLock());
    // The old proxy goes first, because m_proxy alone says which libraries were told of it; after
    // the exchange, a library that the new one doesn't use would keep the old.
    ResetProxySettings();
    m_proxy = settings ? std::make_unique<CProxySettings>(settings) : nullptr;
    AssignProxySettings();
}

void CSignatureProvider::AssignProxySettings() {
    const std::lock_guard lock(signingLock());
    if (!IsProxyActivated()) return;
    if (m_proxy->isForWindows() && api().SetProxy) api().SetProxy(m_proxy->getLoginUrl().c_str());
    if (m_proxy->isForOpenSSL() && apiSSL().SetProxySSL) {
        apiSSL().SetProxySSL(true, text::latin1(m_proxy->getUrl()).c_str(),
                             text::latin1(m_proxy->getUsername()).c_str(),
                             text::latin1(m_proxy->getPassword()).c_str(),
                             text::latin1(m_proxy->getUseragent()).c_str(), m_proxy->getProxyOptions());
    }
}

void CSignatureProvider::ResetProxySettings() {
    const std::lock_guard lock(signingLock());
    if (!IsProxyActivated()) return;
    if (m_proxy->isForWindows() && api().ResetProxy) api().ResetProxy();
    if (m_proxy->isForOpenSSL() && apiSSL().ResetProxySSL) apiSSL().ResetProxySSL();
}

void CSignatureProvider::ClearProxySettings() {
    // Doesn't ask m_proxy, so this also removes a proxy that another provider set; the copy stays
    // for AssignProxySettings.
    const std::lock_guard lock(signingLock());
    if (api().ResetProxy) api().ResetProxy();
    if (apiSSL().ResetProxySSL) apiSSL().ResetProxySSL();
}

// Responders and lists are asked for on the way that the time stamps of the own key take.
wxString CSignatureProvider::revocationProxy() const {
    if (IsUseProxy()) return GetCRLProxy();
    return m_sslActive && IsProxyActivated() && IsProxyForOpenSSL() ? m_proxy->getLoginUrl() : wxString();
}

std::unique_ptr<CProxySettings> CSignatureProvider::CloneProxySettings() const {
    return m_proxy ? std::make_unique<CProxySettings>(*m_proxy) : nullptr;
}

}
