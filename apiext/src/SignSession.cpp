#include "apiext/src/SignSession.h"

#include <filesystem>
#include <utility>

#include "apiext/src/FlatApi.h"
#include "apiext/src/Text.h"
#include "platform/Log.h"

namespace cordelapi::core {

namespace {

const platform::Logger logger("CordelAPIExt.CSignSession");

}

CSignSession::CSignSession() = default;

CSignSession::~CSignSession() {
    closeSession();
}

void CSignSession::openSession(const CCertRaw* certificate, SignSessionHandle handle, bool addChain,
                               const wxString& caPath, int errorCode) {
    m_certificate = certificate;
    m_ssl = certificate && certificate->getSSLActive();
    m_handle = handle;
    m_startedAt = wxDateTime::Now();
    m_signatureCount = 0;
    m_errorCode = errorCode;
    m_chainError = addChain && handle && !(certificate && buildChertPath(*certificate, caPath));
    if (m_chainError) closeSession();
}

bool CSignSession::buildChertPath(const CCertRaw& certificate, const wxString& caPath) {
    clearCertificateChain();
    CCertRaw signer(certificate);
    if (!caPath.empty()) {  // read by the SSL flavour, also for a certificate of the store
        signer.setSSLActive(true);
        signer.setSSLCaPath(caPath);
    }
    if (signer.getSSLActive() && !std::filesystem::is_directory(text::path(signer.getSSLCaPath())))
        return false;
    m_chain = signer.GetCertChain(false);
    for (const CCertRaw& issuer : m_chain) {
        logger.debug("adding cert to certchainlist: ", text::utf8(issuer.getSubject()));
        m_chainBlobs.push_back({issuer.getCertblob(), issuer.getCertsize()});
    }
    return !m_chain.empty();
}

int CSignSession::closeSession() {
    const std::lock_guard lock(signingLock());
    int result = 0;
    if (const SignSessionHandle handle = std::exchange(m_handle, nullptr)) {
        result = callOr(-1, m_ssl ? apiSSL().CloseSignSessionSSL : api().CloseSignSession, handle);
    }
    clearCertificateChain();
    m_certificate = nullptr;
    return result;
}

void CSignSession::clearCertificateChain() {
    m_chainBlobs.clear();
    m_chain.clear();
}

}
