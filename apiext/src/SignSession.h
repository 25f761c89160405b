#pragma once

#include <wx/datetime.h>
#include <wx/string.h>

#include <vector>

#include "apiext/src/CertRaw.h"
#include "crypto/CertBlob.h"

namespace cordelapi::core {

// An opened key, so that one PIN entry serves many signatures, with the signer's chain as the flat signing
// APIs take it. Deleting a session closes it.
class CSignSession {
public:
    CSignSession();
    CSignSession(const CSignSession&) = delete;
    CSignSession& operator=(const CSignSession&) = delete;
    ~CSignSession();

    // A session whose chain was asked for and can't be built is closed again at once.
    void openSession(const CCertRaw* certificate, unsigned long* handle, bool addChain,
                     const wxString& caPath, int errorCode);
    bool buildChertPath(const CCertRaw& certificate, const wxString& caPath);
    int closeSession();

    bool isSessionOpen() const { return m_handle != nullptr; }
    unsigned long* getSessionHandle() const { return m_handle; }
    const CCertRaw* getCertificate() const { return m_certificate; }
    const std::vector<CCertRaw>& getCertificateChain() const { return m_chain; }
    const std::vector<_ASN1_CERT_BLOB>& getCertificateChainList() const { return m_chainBlobs; }
    int getCertificateChainListSize() const { return int(m_chain.size()); }
    bool hasErrorOnBuildCertificateChain() const { return m_chainError; }
    int getErrorCode() const { return m_errorCode; }
    wxDateTime getStartedAt() const { return m_startedAt; }
    int getSignatureCount() const { return m_signatureCount; }
    void incSignatureCount() { ++m_signatureCount; }

private:
    void clearCertificateChain();

    int m_signatureCount = 0;
    wxDateTime m_startedAt;
    const CCertRaw* m_certificate = nullptr;  // the caller's
    bool m_ssl = false;  // remembered at opening: the certificate may be gone when the session closes
    unsigned long* m_handle = nullptr;
    std::vector<CCertRaw> m_chain;
    std::vector<_ASN1_CERT_BLOB> m_chainBlobs;
    bool m_chainError = false;
    int m_errorCode = -1422;
};

}
