#pragma once

#include <wx/object.h>
#include <wx/string.h>

#include <memory>

#include "apiext/src/AlgorithmSuitability.h"
#include "apiext/src/CertRaw.h"
#include "apiext/src/ErrorCodeResolver.h"
#include "apiext/src/ProxySettings.h"
#include "apiext/src/Revokation.h"
#include "apiext/src/SignSession.h"
#include "apiext/src/SignatureDescriptor.h"
#include "apiext/src/SignatureStatus.h"
#include "apiext/src/VerificationResult.h"

class IProgressMonitor;

namespace cordelapi::core {

// The way to certificates, keys, signatures and checks for everything above this library.
//
// The flat signing APIs below keep process-wide settings (the time-stamp server among them), so one lock is
// held around every call that signs, opens or closes a key, or checks. Calls from several threads wait for
// each other.
class CSignatureProvider : public wxObject {
public:
    // Where the signing key lies.
    enum KeyMode { CERTIFICATE_STORE = 0, SMARTCARD_MODULE = 1, PKCS12_FILE = 2 };

    explicit CSignatureProvider(const wxString& clientName = wxString());
    CSignatureProvider(const CSignatureProvider&) = delete;
    CSignatureProvider& operator=(const CSignatureProvider&) = delete;
    ~CSignatureProvider() override;

    static wxString getVersion();
    static void SetLanguage(const wxString& code);  // "de", "en", "sv"; others change nothing
    static void SetCallerIsService(bool service);

    // Borrowed: they must outlive their use here.
    bool AttachErrorCodeResolver(const IErrorCodeResolver* resolver);
    bool AttachAlgorithmSuitability(CAlgorithmSuitability* suitability);
    bool AttachTrustedCertList(CTrustedCertList* list);
    void setRevocationList(CRevokationCache* cache) { m_revocationCache = cache; }
    CRevokationCache* getRevocationList() const { return m_revocationCache; }

    // Modes other than the certificate store need the SSL flavour; refused, the mode is 0. Change it only
    // while no session is open.
    static bool SSLSupport();
    bool SetSignCSPMode(int mode);
    bool SetSignCSPMode_Windows_CSP() { return SetSignCSPMode(CERTIFICATE_STORE); }
    bool SetSignCSPMode_VorlundCSP(int reader, int slot, int certificate);
    bool SetSignCSPMode_PKCS12File(const wxString& file, const wxString& password);
    int GetSignCSPMode() const { return m_keyMode; }
    int ComputeSignCSPMode() const;
    void setSSLActive(bool active);
    bool getSSLActive() const { return m_sslActive; }
    bool setSSLSoftcertActive(bool active);
    bool getSSLSoftcertActive() const { return m_softcertActive; }

    // Key mode 1.
    void setSSLReaderID(int id) { m_readerID = id; }
    int getSSLReaderID() const { return m_readerID; }
    void setSSLSlotID(int id) { m_slotID = id; }
    int getSSLSlotID() const { return m_slotID; }
    void setSSLCertID(int id) { m_certID = id; }
    int getSSLCertID() const { return m_certID; }
    // Key mode 2.
    void setSoftcertP12File(const wxString& file) { m_p12File = file; }
    wxString getSoftcertP12File() const { return m_p12File; }
    void setSoftcertPassword(const wxString& password) { m_p12Password = password; }
    wxString getSoftcertPassword() const { return m_p12Password; }
    // Certificate and key in files of their own. Kept for callers, no key mode signs with them.
    void setSoftcertFile(const wxString& file) { m_softcertFile = file; }
    wxString getSoftcertFile() const { return m_softcertFile; }
    void setSoftcertKey(const wxString& file) { m_softcertKey = file; }
    wxString getSoftcertKey() const { return m_softcertKey; }

    // Named in the results of checks.
    void SetClientName(const wxString& name) { m_clientName = name; }
    void SetHostName(const wxString& name) { m_hostName = name; }
    void SetUserID(const wxString& id) { m_userID = id; }

    void setSignHashAlgo(int algo) { m_hashAlgo = algo; }  // numbered as in the descriptor
    int getSignHashAlgo() const { return m_hashAlgo; }
    void setCApath(const wxString& folder) { m_caPath = folder; }
    wxString getCApath() const { return m_caPath; }
    void setCAfile(const wxString& file) { m_caFile = file; }
    wxString getCAfile() const { return m_caFile; }
    void SetAddCertChainToSignature(bool add) { m_addChain = add; }
    bool IsAddCertChainToSignature() const { return m_addChain; }
    void SetDefReservedSignContentSize(unsigned long size) { m_reservedSize = size; }
    unsigned long GetDefReservedSignContentSize() const { return m_reservedSize; }

    // Validation data in signed PDFs.
    void SetAddDSSInformationToPDF(bool add) { m_addDSS = add; }
    bool IsAddDSSInformationToPDF() const { return m_addDSS; }
    void SetAddCACertDSSInformationToPDF(bool add) { m_addCACertDSS = add; }
    bool IsAddCACertDSSInformationToPDF() const { return m_addCACertDSS; }
    void SetDssInfosOCSPRetryCount(int count);  // 1 to 10
    int GetDssInfosOCSPRetryCount() const { return m_ocspRetryCount; }
    bool IsDoDssInfosOCSPRetry() const { return m_ocspRetryCount > 1; }

    // For the revocation lists that a check loads.
    void SetUseProxy(bool use) { m_useProxy = use; }
    bool IsUseProxy() const { return m_useProxy; }
    void SetCRLProxy(const wxString& proxy) { m_crlProxy = proxy; }
    wxString GetCRLProxy() const { return m_crlProxy; }

    // Keeps a copy and tells the flat signing APIs; null takes the proxy out again.
    void SetProxySettings(const CProxySettings* settings);
    void AssignProxySettings();  // tells them again
    void ResetProxySettings();   // takes the proxy out, the copy stays
    void ClearProxySettings();   // takes any proxy out
    std::unique_ptr<CProxySettings> CloneProxySettings() const;
    bool HasProxySettings() const { return m_proxy != nullptr; }
    wxString GetProxyHost() const { return m_proxy ? m_proxy->getHost() : wxString(); }
    int GetProxyPort() const { return m_proxy ? m_proxy->getPort() : 0; }
    bool IsProxyActivated() const { return m_proxy && m_proxy->isActivated(); }
    bool IsProxyForOpenSSL() const { return m_proxy && m_proxy->isForOpenSSL(); }
    bool IsProxyForWindows() const { return m_proxy && m_proxy->isForWindows(); }

    // Card readers.
    static int getMaxReader();
    static int getNumReaders();
    static wxString getReaderName(int reader);
    static int getNumCertSSL(int reader);
    static int getReaderPINPADSupport(int reader);
    static wxString getCertFieldSSL(int reader, int index, const char* field);
    static unsigned char* getCertSSLRaw(void* certificate);  // released with FreeOpenSSL
    static int getCertSSLRawLength(void* certificate);
    static int SSLChangePIN(int reader, const wxString& oldPin, const wxString& newPin);  // 0 when changed

    // Certificates of the current key mode, in the order of their source.
    CCertRaw::List GetCertificates(bool withoutCA) const;
    std::unique_ptr<CCertRaw> GetCertificate(int index) const;
    std::unique_ptr<CCertRaw> GetCertificate(int reader, int index) const;
    std::unique_ptr<CCertRaw> GetCertificate(const wxString& serialNumber) const;
    std::unique_ptr<CCertRaw> GetSoftwareCertificate(const wxString& file, const wxString& password) const;
    std::unique_ptr<CCertRaw> GetCertificateP12(const wxString& file);  // asks for a missing password
    static wxString GetPassword();                                      // from the terminal, without echo

    // The trusted certificates of the SSL flavour: those of the CA folder and, when wanted, of the stores.
    int InitSSLCertStore(bool addStores, bool systemStore, bool localMachine);
    int CountSSLCertStoreCerts(bool addStores, bool systemStore, bool localMachine) const;

    // Never null: ask the session whether it is open. Without the silent form the key source asks for the
    // PIN.
    std::unique_ptr<CSignSession> OpenSignSession(const CCertRaw* certificate, const wxString& pacePIN);
    std::unique_ptr<CSignSession> OpenSignSessionSilent(const CCertRaw* certificate, const wxString& pin,
                                                        const wxString& pacePIN);
    int CloseSignSession(std::unique_ptr<CSignSession> session);  // 0 when closed or null

    CSignatureStatus SignDocument(const wxString& inputFile, const wxString& outputFile,
                                  const CSignatureDescriptor* descriptor, const CCertRaw* certificate,
                                  CSignSession* session);
    // Writes a time stamp of the input, asked from the descriptor's server.
    CSignatureStatus TimestampDocument(const wxString& inputFile, const wxString& outputFile,
                                       const CSignatureDescriptor* descriptor);
    bool ConvertImage(const wxString& imageFile, const wxString& pdfFile);

    // Signer of the last time stamp; null when the last signature has none.
    const CCertRaw* GetTimeStampSignCert() const { return m_timeStampSigner.get(); }
    void SetTimeStampSignCert(const CCertRaw* certificate);

    std::unique_ptr<CDetachedVerificationResult> CheckDetachedSignature(
        const CInputDescriptor& input, const CVerificationDescriptor& settings);
    std::unique_ptr<CVerificationResult> CheckEmbeddedSignatures(const CInputDescriptor& input,
                                                                 const CVerificationDescriptor& settings,
                                                                 IProgressMonitor* monitor = nullptr);
    std::unique_ptr<CVerificationResult> CheckTiffSignatures(const CInputDescriptor& input,
                                                             const CVerificationDescriptor& settings);

private:
    CSignatureStatus status(int code) const;

    wxString m_clientName;
    wxString m_hostName;
    wxString m_userID;
    const IErrorCodeResolver* m_errorCodes = nullptr;
    CAlgorithmSuitability* m_suitability = nullptr;
    CTrustedCertList* m_trustedCerts = nullptr;
    CRevokationCache* m_revocationCache = nullptr;
    int m_hashAlgo = 1;
    int m_keyMode = CERTIFICATE_STORE;
    bool m_sslActive = false;
    bool m_softcertActive = false;
    int m_readerID = -1;
    int m_slotID = -1;
    int m_certID = 1;
    wxString m_softcertFile;
    wxString m_softcertKey;
    wxString m_p12File;
    wxString m_p12Password;
    wxString m_caPath;
    wxString m_caFile;
    bool m_addChain = false;
    unsigned long m_reservedSize = 30720;
    bool m_addDSS = false;
    bool m_addCACertDSS = false;
    int m_ocspRetryCount = 0;
    bool m_useProxy = false;
    wxString m_crlProxy;
    std::unique_ptr<CCertRaw> m_timeStampSigner;
    std::unique_ptr<CProxySettings> m_proxy;
};

}
