#pragma once

#include <wx/arrstr.h>
#include <wx/datetime.h>
#include <wx/object.h>
#include <wx/string.h>

#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "apiext/src/CertEntry.h"
#include "apiext/src/OcspEntries.h"
#include "apiext/src/ReportSettings.h"
#include "apiext/src/Revokation.h"
#include "apiext/src/TrustedCertList.h"

namespace cordelapi::core {

class CReportElements;
class CRevokationCache;
class CXMLWriter;

// A certificate handle of the SSL flavour; every copy is a duplicate of its own.
class X509Duplicate {
public:
    explicit X509Duplicate(void* original = nullptr);
    X509Duplicate(const X509Duplicate& other) : X509Duplicate(other.m_handle) {}
    X509Duplicate& operator=(X509Duplicate other) {
        std::swap(m_handle, other.m_handle);
        return *this;
    }
    ~X509Duplicate();

    void* get() const { return m_handle; }

private:
    void* m_handle;
};

// A revocation list as the results of checks carry it.
class CCRL : public wxObject {
public:
    explicit CCRL(std::span<const unsigned char> der) : m_der(der.begin(), der.end()) {}

    const unsigned char* getBlob() const { return m_der.data(); }
    uint32_t getSize() const { return uint32_t(m_der.size()); }

private:
    std::vector<unsigned char> m_der;
};

// One certificate, or a reference to one, with its fields read once at construction.
// A copy is full and independent. Bytes that can't be read leave the fields empty.
class CCertRaw : public wxObject {
public:
    enum Kind { CERT = 0, SIGNER = 1, ATTRIBUTE = 2, CIPHER = 4 };
    enum KeyUsage {
        ENCIPHER_ONLY = 1,
        CRL_SIGN = 2,
        KEY_CERT_SIGN = 4,
        KEY_AGREEMENT = 8,
        DATA_ENCIPHERMENT = 16,
        KEY_ENCIPHERMENT = 32,
        NON_REPUDIATION = 64,
        DIGITAL_SIGNATURE = 128,
        DECIPHER_ONLY = 256
    };
    using List = std::vector<std::unique_ptr<CCertRaw>>;

    // Where the key of a certificate lies.
    struct Source {
        int readerID = -1;
        int slotID = -1;
        wxString certID;       // on the card
        bool ssl = false;      // served by the SSL flavour of the flat signing API
        int storeIndex = -1;   // in the certificate store
        void* x509 = nullptr;  // handle of the SSL flavour, stays the caller's
    };
    CCertRaw(std::span<const unsigned char> der, int kind, const Source& source);
    CCertRaw(std::span<const unsigned char> der, int kind, bool ssl, const wxString& caPath);
    // Null gives an empty record.
    explicit CCertRaw(const CCertRaw* other) {
        if (other) *this = *other;
    }

    const unsigned char* getCertblob() const { return m_der.data(); }
    int getCertsize() const { return int(m_der.size()); }
    std::span<const unsigned char> der() const { return m_der; }
    int getCerttype() const { return m_kind; }

    wxString getVersion() const { return m_version; }
    wxDateTime getValidFrom() const { return m_validFrom; }
    wxDateTime getValidTo() const { return m_validTo; }
    wxString getSerialNum() const { return m_serialNum; }
    wxString getSubjectSerial() const { return m_subjectSerial; }

    // The whole name, or the values of one part such as "commonName", joined with ", ".
    wxString getSubject(const wxString& part = wxString()) const;
    wxString getIssuer(const wxString& part = wxString()) const;
    wxString getDisplayname() const { return m_displayname; }
    wxString getIssuerCN() const { return getIssuer("commonName"); }
    wxString getSignerCN() const;  // ends at the first comma
    wxString getRestriction() const;

    // Fingerprints in upper-case hexadecimal.
    wxString getHashMD5() const { return m_md5; }
    wxString getHashRIPEMD() const { return m_ripemd; }
    wxString getHashSHA1() const { return m_sha1; }
    wxString getHashSHA256() const { return m_sha256; }

    wxString getPublicKeyOID() const { return m_publicKeyOID; }
    wxString getPublicKeyOIDdesc() const { return m_publicKeyOIDdesc; }
    wxString getPublicKeyExpo() const { return m_publicKeyExpo; }  // of an EC key: the curve's OID
    wxString getPublicKeyMod() const { return m_publicKeyMod; }
    int getPublicKeyLen() const { return m_publicKeyLen; }  // bits
    bool isPkEcc() const;
    wxString getSignaturOID() const { return m_signaturOID; }
    wxString getSignaturOIDdesc() const { return m_signaturOIDdesc; }
    wxString getCertsigOID() const { return m_certsigOID; }
    wxString getCertsigOIDdesc() const { return m_certsigOIDdesc; }
    wxString getCertsigValue() const { return m_certsigValue; }

    int getAttributeNum() const { return int(m_attributes.size()); }
    const std::vector<CCertAttribute>& getAttribute() const { return m_attributes; }
    int getExtensionNum() const { return int(m_extensions.size()); }
    const std::vector<CCertExtension>& getExtension() const { return m_extensions; }

    wxString getKeyUsage() const;
    static wxString getKeyUsageName(int bit);
    const wxArrayString& getKeyUsageList() const { return m_keyUsageNames; }
    long getKeyUsageRaw() const { return m_keyUsage; }
    bool hasKeyUsage(int mask) const { return (m_keyUsage & mask) == mask; }
    bool isCaCert() const { return hasKeyUsage(CRL_SIGN) || hasKeyUsage(KEY_CERT_SIGN); }

    bool isSelfsigned() const { return !m_subject.empty() && m_issuer == m_subject; }
    bool isExpired() const;
    bool isValid() const { return !isExpired(); }
    // The reason is left alone unless the time lies outside the validity.
    bool isValidSigningTime(const wxDateTime& time, wxString* reason = nullptr) const;
    static bool isInsideValidity(const wxDateTime& from, const wxDateTime& to, const wxDateTime& time,
                                 wxString* reason = nullptr);

    // Qualification by the certificate's own statements or its issuer.
    bool isQualified() const;
    bool isEU_QCT_eSign() const;
    bool isEU_QCT_eSeal() const;
    bool isEU_QCT_SSCD() const;
    bool isSeal() const;                    // the subject names an organisation identifier
    wxString getEU_QCT_LimitValue() const;  // of a single transaction
    enum EUQualificationLevel {
        NONE = 0,
        AES = 1,
        AESIG_QC = 3,
        AESEAL_QC = 5,
        QES = 6,
        QESIG = 7,
        QESEAL = 8,
        AESIG = 9,
        AESEAL = 10
    };
    int getEUQualificationLevel() const;
    static wxString getEUQualificationLevelDesc(int level);
    bool hasEUQESQualificationLevel() const;

    // What the trust in this certificate, or in its chain, rests on.
    enum TrustAnchor { NO_CHAIN = 0, LOCAL = 1, EUTL = 2, AATL = 3, VRLND = 4 };
    int getCertTrustAnchor(bool self) const;
    int getCertChainTrustAnchor() const;  // of the chain that buildCertChainList found
    static wxString getCertChainTrustAnchorDesc(int anchor);

    // Issuers are looked up in the certificate store, or in the CA folder for the SSL flavour.
    int GetChainSize() const;
    // Of a renewed authority the certificate that was valid at the time.
    static std::unique_ptr<CCertRaw> GetCaCert(const CCertRaw* cert, const CTrustedCertList* list = nullptr,
                                               const wxDateTime& time = wxDateTime::Now());
    bool CheckCertSignature(const CCertRaw& cert, const CCertRaw& issuer) const;
    int CheckChain(int model, const wxDateTime& time, const CTrustedCertList* list = nullptr) const;  // flags
    bool CheckChain(const CTrustedCertList* list) const;
    bool CheckChainSignatures(const CTrustedCertList* list) const;
    std::vector<CCertRaw> GetCertChain(bool excludeRoot, const CTrustedCertList* list = nullptr) const;
    bool buildCertChainList(const CTrustedCertList* list = nullptr);
    const std::vector<CCertRaw>& getCertChainList() const { return m_chain; }

    // How a revocation check asks, and what it needs for that.
    struct RevocationCheck {
        // 0 no check, 1 stored list, 2 lists that the certificate names, 4 list at url, 8 OCSP
        int method = 0;
        wxString url{};  // of the list or the responder; empty: the responder that the certificate names
        wxString user{}, password{}, domain{};  // for the list at url and for the own domain's directory
        unsigned long timeout = 15000;          // milliseconds
        bool noOpenSSL = false;                 // never ask through the SSL flavour, which knows no proxy
        int fallbackMethod = 0;                 // when no responder answers
        wxString proxy{};
    };
    // 0, or 0x80000000 with the reasons: compare it as uint32_t. What was found stays with the certificate.
    // Servers may keep it waiting: hold no lock that others need.
    int CheckRevocation(const RevocationCheck& check, wxDateTime* revocationTime = nullptr);
    int GetCrlNum() const;
    wxString GetCrlUri(int index) const;  // where the certificate says its lists are
    wxString GetOcspUri() const;
    const CRevokation* getRevokation() const { return m_revokation ? &*m_revokation : nullptr; }
    void setRevokation(std::optional<CRevokation> revokation) { m_revokation = std::move(revokation); }

    // The element "certificate" of a report, or one for each issuer. A level above 1 adds tabs to the text.
    void describe(CReportElements& report, const CReportSettings* settings, bool selfAnchor) const;
    wxString toXML(int level, const CReportSettings* settings, bool selfAnchor) const;
    void appendToXMLWriter(CXMLWriter* writer, const CReportSettings* settings, bool selfAnchor) const;
    wxString CertChainListToXML(int level, const CReportSettings* settings) const;
    void appendCertChainListToXMLWriter(CXMLWriter* writer, const CReportSettings* settings) const;
    wxString ChainToXML(int level, const CReportSettings* settings, const CTrustedCertList* list) const;
    void appendChainToXMLWriter(CXMLWriter* writer, const CReportSettings* settings,
                                const CTrustedCertList* list) const;

    bool getSSLActive() const { return m_source.ssl; }
    void setSSLActive(bool active) { m_source.ssl = active; }
    wxString getSSLCertID() const { return m_source.certID; }
    void setSSLCertID(const wxString& id) { m_source.certID = id; }
    int getSSLSlotID() const { return m_source.slotID; }
    void setSSLSlotID(int id) { m_source.slotID = id; }
    int getSSLReaderID() const { return m_source.readerID; }
    void setSSLReaderID(int id) { m_source.readerID = id; }
    int getCryptoApiID() const { return m_source.storeIndex; }
    void setCryptoApiID(int index) { m_source.storeIndex = index; }
    void* getSSLx509Cert() const { return m_x509.get(); }
    X509Duplicate getSSLx509CertDup() const { return m_x509; }
    wxString getSSLCaPath() const { return m_caPath; }
    void setSSLCaPath(const wxString& path) { m_caPath = path; }

    // State of later checks.
    wxDateTime getSignatureTime() const { return m_signatureTime; }
    void setSignatureTime(const wxDateTime& time) { m_signatureTime = time; }
    CRevokationCache* getRevocationList() const { return m_revocationCache; }
    void setRevocationList(CRevokationCache* cache) { m_revocationCache = cache; }  // borrowed
    const std::vector<COcspRequestCacheEntry>& getOcspCache() const { return m_ocspCache; }
    void setOcspCache(const std::vector<COcspRequestCacheEntry>& entries) { m_ocspCache = entries; }
    wxTimeSpan getOcspCacheValidity() const { return m_ocspCacheValidity; }
    void setOcspCacheValidity(const wxTimeSpan& validity) { m_ocspCacheValidity = validity; }
    const CTrustedCertListItem* getTrustedCertListItem() const {
        return m_trustedItem ? &*m_trustedItem : nullptr;
    }
    void setTrustedCertListItem(const CTrustedCertListItem* item);
    bool isOnTrustedCertList() const { return m_trustedItem.has_value(); }
    bool isOnEUTLTrustedList() const { return isOnList(CTrustedCertListItem::EUTL); }
    bool isOnAATLTrustedList() const { return isOnList(CTrustedCertListItem::AATL); }
    bool isOnVRLNDTrustedList() const { return isOnList(CTrustedCertListItem::VRLND); }

private:
    // Certificates that issue each other would go round for ever.
    static constexpr int longestChain = 20;

    void readFields();
    void readCertificate();
    void readReference();
    void readAttributeCertificate();
    void decodeKeyUsage(long bits);
    // In DER; empty if there is none.
    std::span<const unsigned char> subjectName() const;
    std::span<const unsigned char> issuerName() const;
    wxString qcStatements() const;
    bool hasQcStatement(const char* oid) const;
    std::vector<wxString> locations(const char* extension) const;
    uint32_t askResponder(const RevocationCheck& check, CRevokationCache& cache);
    uint32_t checkLists(int method, const RevocationCheck& check, CRevokationCache& cache);
    uint32_t findInList(const wxString& url, const CRevokation::Response& list);
    CRevokation::Response storedList(bool ssl) const;
    void describeChain(CReportElements& report, const CReportSettings* settings,
                       const CTrustedCertList* list) const;
    // An authority that changed its key has certificates with its own name that another key has signed.
    bool isRoot() const { return isSelfsigned() && CheckCertSignature(*this, *this); }
    bool isOnList(int list) const { return m_trustedItem && m_trustedItem->getCertListType() == list; }
    bool isInside(const wxDateTime& time) const { return m_validFrom <= time && time <= m_validTo; }

    std::vector<unsigned char> m_der;
    int m_kind = CERT;
    Source m_source;
    X509Duplicate m_x509;
    wxString m_caPath;
    wxString m_version;
    wxDateTime m_validFrom{time_t(0)};
    wxDateTime m_validTo{time_t(0)};
    wxString m_subject;
    wxString m_subjectSerial;
    wxString m_displayname;  // kept, since each signature names it
    wxString m_issuer;
    wxString m_serialNum;
    wxString m_md5;
    wxString m_ripemd;
    wxString m_sha1;
    wxString m_sha256;
    wxString m_publicKeyOID;
    wxString m_publicKeyOIDdesc;
    wxString m_publicKeyExpo;
    wxString m_publicKeyMod;
    int m_publicKeyLen = 0;
    wxString m_signaturOID;
    wxString m_signaturOIDdesc;
    wxString m_certsigOID;
    wxString m_certsigOIDdesc;
    wxString m_certsigValue;
    std::vector<CCertAttribute> m_attributes;
    std::vector<CCertExtension> m_extensions;
    long m_keyUsage = 0;
    wxArrayString m_keyUsageNames;
    std::vector<CCertRaw> m_chain;
    wxDateTime m_signatureTime{time_t(0)};
    CRevokationCache* m_revocationCache = nullptr;
    std::vector<COcspRequestCacheEntry> m_ocspCache;
    wxTimeSpan m_ocspCacheValidity;
    std::optional<CTrustedCertListItem> m_trustedItem;
    std::optional<CRevokation> m_revokation;
};

}
