#pragma once

#include <wx/object.h>
#include <wx/string.h>

#include <atomic>
#include <memory>
#include <mutex>

#include "apiext/src/AlgorithmSuitability.h"
#include "apiext/src/CertRaw.h"
#include "apiext/src/DeMailVerificationResult.h"
#include "apiext/src/DssCertItem.h"
#include "apiext/src/ErrorCodeResolver.h"
#include "apiext/src/ProxySettings.h"
#include "apiext/src/RevokationCache.h"
#include "apiext/src/Setting.h"
#include "apiext/src/SignHash.h"
#include "apiext/src/SignSession.h"
#include "apiext/src/SignatureDescriptor.h"
#include "apiext/src/SignatureStatus.h"
#include "apiext/src/SingleVerificationResults.h"

struct SigPosStruct;  // pdf/SigPos.h

namespace cordelapi::core {

class CRemoteSignCertificate;
class IProgressMonitor;

// The way to certificates, keys, signatures and checks for everything above this library.
//
// The flat signing APIs below keep process-wide settings (the time-stamp server among them), so one lock is
// held around every call that signs, or opens or closes a key. Calls from several threads wait for each
// other.
class CSignatureProvider : public wxObject {
public:
    // Where the signing key lies.
    enum KeyMode { CERTIFICATE_STORE = 0, SMARTCARD_MODULE = 1, PKCS12_FILE = 2 };

    explicit CSignatureProvider(const wxString& clientName = wxString());
    CSignatureProvider(const CSignatureProvider&) = delete;
    CSignatureProvider& operator=(const CSignatureProvider&) = delete;
    ~CSignatureProvider() override;

    static wxString getVersion();
    static void SetLanguage(const wxString& code);  // "de", "en", "sv", "pl"; others change nothing
    static void SetCallerIsService(bool service);

    // Borrowed: they must outlive their use here.
    bool AttachErrorCodeResolver(const IErrorCodeResolver* resolver);
    bool AttachAlgorithmSuitability(CAlgorithmSuitability* suitability);
    bool AttachTrustedCertList(CTrustedCertList* list);
    // The answers of responders and list servers, which several providers may share as long as only one of
    // them checks at a time. Null brings back the provider's own.
    void setRevocationList(CRevokationCache* cache) { m_revocations = cache ? cache : &m_ownRevocations; }
    CRevokationCache* getRevocationList() const { return m_revocations; }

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

    // Named in the results of checks.
    void SetClientName(const wxString& name) { m_clientName = name; }
    void SetHostName(const wxString& name) { m_hostName = name; }
    void SetUserID(const wxString& id) { m_userID = id; }

    void SetDssInfosOCSPRetryCount(int count);  // attempts, 1 to 10
    int GetDssInfosOCSPRetryCount() const { return m_ocspRetryCount; }
    bool IsDoDssInfosOCSPRetry() const { return m_ocspRetryCount > 1; }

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
    std::unique_ptr<CCertRaw> GetCertificate(int index) const;  // always of the store
    std::unique_ptr<CCertRaw> GetCertificate(int reader, int index) const;
    std::unique_ptr<CCertRaw> GetCertificate(const wxString& serialNumber) const;
    std::unique_ptr<CCertRaw> GetSoftwareCertificate(const wxString& file, const wxString& password) const;
    CSignatureStatus CheckP12File() const;  // whether the configured file opens with its password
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
    // Who made the last time stamp: that of TimestampDocument, or of a PDF that a key of the SSL flavour
    // signed. Null when the last document has none.
    std::shared_ptr<const CCertRaw> GetTimeStampSignCert() const;
    // Bare signatures and decryption, with keys of the SSL flavour only. The results are touched on success.
    CSignatureStatus SignHash(const CSignHashInput& input, const CCertRaw& certificate,
                              CSignHashResult& result, const CSignSession* session);
    CSignatureStatus SignData(const CSignHashInput& input, const CCertRaw& certificate,
                              CSignHashResult& result, const CSignSession* session);
    CSignatureStatus RSADecrypt(platform::ByteView data, const CCertRaw& certificate, platform::Bytes& plain,
                                const CSignSession* session);

    // PDF signatures that a remote service makes. The first step writes a copy that holds everything but the
    // signature value, so the service is to sign the digest of that whole file. The second puts the value
    // in; both need the same room for it.
    CSignatureStatus SignDocumentRemotePrepare(const wxString& inputFile, const wxString& outputFile,
                                               const CSignatureDescriptor& descriptor,
                                               const CRemoteSignCertificate& certificate,
                                               unsigned long reservedSize, uint32_t& insertionOffset);
    CSignatureStatus SignDocumentRemoteComplete(const wxString& file, platform::ByteView signature,
                                                unsigned long reservedSize, unsigned long insertionOffset);

    bool ConvertImage(const wxString& imageFile, const wxString& pdfFile);

    // Signatures with a certificate of the store, SHA-1 and without a time stamp, for programs that keep to
    // these old forms: beside the input with ".p7s" behind its name, or in a PDF, of which the visible one
    // has a field of 250 by 50 on the first page.
    CSignatureStatus CreateDetachedSignature(const wxString& inputFile, const CCertRaw& certificate) const;
    CSignatureStatus CreateEmbeddedSignature(const wxString& inputFile, const wxString& outputFile,
                                             const wxString& reason, const wxString& location,
                                             const CCertRaw& certificate,
                                             const CSignSession* session = nullptr) const;
    CSignatureStatus CreateEmbeddedVisSignature(const wxString& inputFile, const wxString& outputFile,
                                                const wxString& reason, const wxString& location, int anchor,
                                                int x, int y, const CCertRaw& certificate) const;

    // PDFs: puts a file into one, joins several (null: none of this kind), and finds a text. For the hits the
    // count says how many there is room for, then how many there are. The codes are those of PdfError.
    static bool AttachFile(const wxString& pdfFile, const wxString& file);
    static int CreatePdfCollection(const char* output, const char* cover, const char* document,
                                   const char* signature, const char* xml, const char* secondPdf,
                                   const char* xmlTimestamp, const char* secondPdfTimestamp, int unused,
                                   bool coverActive);
    static int SearchSigPosInPDF(const wxString& pdfFile, int* count, SigPosStruct* hits,
                                 const wxString& text);

    // Kinds of files.
    static bool isPDFDocument(const wxString& file);  // by its name and its beginning
    static bool isDeMailFile(const wxString& file);
    static bool isPkcs7mFile(const wxString& file);  // a signature that holds its document
    static bool isTimestampFile(const wxString& file);

    // Whether the signers of a message have signed it, whatever its document is: 0, else it is broken.
    static int VerifyPKCS7(platform::ByteView message);

    // Checks, never null. They hold no lock: each reads its document for itself. A monitor may be null.
    std::unique_ptr<CVerificationResult> CheckEmbeddedSignatures(const CInputDescriptor& input,
                                                                 const CVerificationDescriptor& settings,
                                                                 IProgressMonitor* monitor = nullptr) const;
    // One signature of a PDF, counted from 0.
    std::unique_ptr<CVerificationResult> CheckEmbeddedSignature(const CInputDescriptor& input, int index,
                                                                const CVerificationDescriptor& settings,
                                                                IProgressMonitor* monitor = nullptr) const;
    static bool CheckEmbeddedSignatureIntegrity(const wxString& file, int index,
                                                IProgressMonitor* monitor = nullptr);
    std::unique_ptr<CVerificationResult> CheckTiffSignatures(const CInputDescriptor& input,
                                                             const CVerificationDescriptor& settings) const;
    // A signature or time stamp in a file of its own; CheckEnvelopedSignature: one that holds the document.
    std::unique_ptr<CDetachedVerificationResult> CheckDetachedSignature(
        const CInputDescriptor& input, const CVerificationDescriptor& settings) const;
    std::unique_ptr<CDetachedVerificationResult> CheckEnvelopedSignature(
        const CInputDescriptor& input, const CVerificationDescriptor& settings) const;
    std::unique_ptr<CDetachedVerificationResult> CheckTSR(const CInputDescriptor& input,
                                                          const CVerificationDescriptor& settings) const {
        return CheckDetachedSignature(input, settings);
    }
    std::unique_ptr<CCertificateVerificationResult> CheckCertificate(
        const CInputDescriptor& input, const CCertRaw& certificate,
        const CVerificationDescriptor& settings) const {
        return CheckCertificateAt(input, certificate, settings, wxDateTime::Now());
    }
    // Attempts: for responders that don't answer, a second apart. Answers that were as old as `answerAge` at
    // the time will do.
    std::unique_ptr<CCertificateVerificationResult> CheckCertificateAt(
        const CInputDescriptor& input, const CCertRaw& certificate, const CVerificationDescriptor& settings,
        const wxDateTime& time, int attempts = 1, const wxTimeSpan& answerAge = {}) const;
    std::unique_ptr<CCertificateVerificationResult> CheckCertificateFileAt(
        const CInputDescriptor& input, const CVerificationDescriptor& settings, const wxDateTime& time) const;
    std::unique_ptr<CCertificateVerificationResult> CheckCertificateFile(
        const CInputDescriptor& input, const CVerificationDescriptor& settings) const {
        return CheckCertificateFileAt(input, settings, wxDateTime::Now());
    }
    // Without a part the file holds one message.
    std::unique_ptr<CDeMailVerificationResult> CheckDeMail(const CInputDescriptor& input,
                                                           const CVerificationDescriptor& settings,
                                                           const CMailBoxItem* part = nullptr,
                                                           IProgressMonitor* monitor = nullptr) const;
    std::unique_ptr<CMailBoxVerificationResult> CheckMailBox(const CInputDescriptor& input,
                                                             const CVerificationDescriptor& settings,
                                                             IProgressMonitor* monitor = nullptr) const;
    static std::vector<CMailBoxItem> GetMailBoxItemList(const wxString& file);
    static int GetMailBoxItemCount(const wxString& file) { return int(GetMailBoxItemList(file).size()); }
    static bool SaveDeMailFromMailBox(const wxString& mailbox, const wxString& target,
                                      const CMailBoxItem& part);

    // Adds a Document Security Store. Input and output may be the same file; nothing happens for an empty
    // list.
    CSignatureStatus AppendDSSInformationToPDF(const wxString& inputFile, const wxString& outputFile,
                                               const CDSSCertItemList& items) const;

    // For SMARTCARD_MODULE
    CONFIG_SETTING(int, getSSLReaderID, setSSLReaderID, -1);
    CONFIG_SETTING(int, getSSLSlotID, setSSLSlotID, -1);
    CONFIG_SETTING(int, getSSLCertID, setSSLCertID, 1);
    // For PKCS12_FILE
    CONFIG_SETTING(wxString, getSoftcertP12File, setSoftcertP12File);
    CONFIG_SETTING(wxString, getSoftcertPassword, setSoftcertPassword);
    // Certificate and key in files of their own. Kept for callers, no key mode signs with them
    CONFIG_SETTING(wxString, getSoftcertFile, setSoftcertFile);
    CONFIG_SETTING(wxString, getSoftcertKey, setSoftcertKey);
    // Signatures
    CONFIG_SETTING(int, getSignHashAlgo, setSignHashAlgo, 1);  // numbered as in the descriptor
    CONFIG_SETTING(wxString, getCApath, setCApath);
    CONFIG_SETTING(wxString, getCAfile, setCAfile);
    CONFIG_SETTING(bool, IsAddCertChainToSignature, SetAddCertChainToSignature, false);
    CONFIG_SETTING(unsigned long, GetDefReservedSignContentSize, SetDefReservedSignContentSize, 30720);
    // Validation data in signed PDFs
    CONFIG_SETTING(bool, IsAddDSSInformationToPDF, SetAddDSSInformationToPDF, false);
    CONFIG_SETTING(bool, IsAddCACertDSSInformationToPDF, SetAddCACertDSSInformationToPDF, false);
    // For the revocation lists that a check loads
    CONFIG_SETTING(bool, IsUseProxy, SetUseProxy, false);
    CONFIG_SETTING(wxString, GetCRLProxy, SetCRLProxy);

public:
    // What an error code means, in words.
    CSignatureStatus status(int code) const;

private:
    // SignatureProviderVerification.cpp. The results are codes of CVerificationError.
    void attachTo(CVerificationResultBase& result, const CVerificationDescriptor& settings) const;
    std::unique_ptr<CVerificationResult> checkDocument(const CInputDescriptor& input,
                                                       const CVerificationDescriptor& settings, bool isTiff,
                                                       IProgressMonitor* monitor,
                                                       std::optional<int> index = {}) const;
    // With a monitor each look is a step, from this one on.
    int checkSignature(const CSignatureInfoItem& signature, const CVerificationDescriptor& settings,
                       IProgressMonitor* monitor = nullptr, int step = 0) const;
    int checkCertRevocation(CCertRaw& certificate, const CVerificationDescriptor& settings,
                            const wxDateTime& signingTime, const wxTimeSpan& answerAge = {}) const;
    wxString revocationProxy() const;  // empty: the one of the process
    void keepTimeStamp(platform::ByteView token);
    // SignatureProviderDss.cpp
    struct SignedPdf {
        const wxString& file;
        const CCertRaw& signer;
        const CSignSession* session;
        wxDateTime signingTime;
    };
    CSignatureStatus addValidationData(const SignedPdf& pdf) const;

    wxString m_clientName;
    wxString m_hostName;
    wxString m_userID;
    const IErrorCodeResolver* m_errorCodes = nullptr;
    CAlgorithmSuitability* m_suitability = nullptr;
    CTrustedCertList* m_trustedCerts = nullptr;
    int m_keyMode = CERTIFICATE_STORE;
    bool m_sslActive = false;
    bool m_softcertActive = false;
    int m_ocspRetryCount = 0;
    std::unique_ptr<CProxySettings> m_proxy;
    mutable std::mutex m_revocationsInUse;
    CRevokationCache m_ownRevocations;
    CRevokationCache* m_revocations = &m_ownRevocations;
    std::atomic<std::shared_ptr<const platform::Bytes>> m_timeStamp;  // of the last document
};

}
