#pragma once

#include <wx/datetime.h>
#include <wx/string.h>

#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "apiext/src/CertRaw.h"
#include "apiext/src/SignerHashAlgo.h"
#include "crypto/PKCS7.h"
#include "platform/Cms.h"

namespace cordelapi::core {

// What is said about a document by a signature or a time stamp.
struct SignedHash {
    platform::HashAlg algorithm = platform::HashAlg::sha256;
    platform::Bytes value;
};

// A CMS message with a signature, or a time-stamp token.
class CPkcs7info {
public:
    // A time-stamp response is read as its token. Certificates are handled by the SSL flavour of the flat
    // signing API if wanted, with the authorities in the folder.
    CPkcs7info(platform::Bytes message, bool ssl, const wxString& caPath);
    CPkcs7info(const CPkcs7info&) = delete;
    CPkcs7info& operator=(const CPkcs7info&) = delete;

    int getError() const { return m_error; }  // 0 or CVerificationError::UNREADABLE_MESSAGE
    bool isTimeStamp() const { return m_isTimeStamp; }
    bool isRSASSA_PSS() const;

    platform::ByteView getPkcs7blob() const { return m_der; }
    int getVersion() const { return m_message.version; }

    // What the message carries. Null for an index that it doesn't have.
    int getCertNum() const { return int(m_message.certificates.size()); }
    std::unique_ptr<CCertRaw> getCert(int index) const;
    int getCRLNum() const { return int(m_message.crls.size()); }
    std::unique_ptr<CCRL> getCRL(int index) const;
    // The signers in their order; the certificate is null, too, when the message doesn't carry it.
    int getSignerCertNum() const { return int(m_message.signers.size()); }
    std::unique_ptr<CCertRaw> getSignerCert(int index) const;
    CSignerHashAlgo getDigestAlgo(int index) const;  // unknown for a signer that doesn't exist

    // Of the first signer. His certificate is null when the message doesn't carry it.
    const std::shared_ptr<CCertRaw>& getSignerCert() const { return m_signer; }
    wxString getSignAlgoOID() const;
    // Everybody who signed. The time is the first signer's, and of whoever names none.
    std::vector<CordelCrypto::CPKCS7::SignedBy> getSigners(const wxDateTime& time) const;
    int getDigestAlgo() const;  // by HashNumber
    wxDateTime getSigningTime() const { return m_signingTime; }
    bool isTimestampSigningTime() const { return m_timeFromStamp; }

    // Write a certificate as DER: of any signer, or of his attributes. -1: there is none, or no room for it.
    int WriteSignerCert(int index, const wxString& path) const;
    int WriteAttrCert(int index, const wxString& path) const;

    platform::Bytes getTimeStamp() const;  // the token that the first signer's signature was given, if any

    int getAttrCertNum() const { return int(m_attributeCerts.size()); }
    const CCertRaw* getAttrCert(int index) const;  // stays the message's own

    // The document as the message carries it; none: it is elsewhere.
    const std::optional<platform::ByteView>& getDataValue() const { return m_message.content; }
    // The digest of the document. In the old PDF form `contentIsHash` it is the content of the message.
    SignedHash getHashValue(bool contentIsHash = false) const;
    // Whether all signatures verify, over a document with these digests.
    bool fits(const CordelCrypto::CPKCS7::Digests& digestOfDocument, bool contentIsHash = false) const;

private:
    void readTime();

    const bool m_ssl;
    const wxString m_caPath;
    const platform::Bytes m_bytes;  // where the next two lead
    const platform::ByteView m_der;
    platform::CmsMessage m_message;
    int m_error;
    bool m_isTimeStamp = false;
    std::vector<platform::ByteView> m_signerCerts;  // empty: the message doesn't carry it
    mutable std::mutex m_readingCerts;
    mutable std::map<const uint8_t*, CCertRaw> m_certs;  // of signers, who may share one
    std::shared_ptr<CCertRaw> m_signer;
    std::vector<CCertRaw> m_attributeCerts;
    wxDateTime m_signingTime{time_t(0)};
    bool m_timeFromStamp = false;
};

// A bare RSA signature with its signer.
class CPkcs1info {
public:
    CPkcs1info(platform::ByteView signature, std::shared_ptr<CCertRaw> signer,
               CordelCrypto::CPKCS7::SignedHash hash)
        : m_signature(signature.begin(), signature.end()),
          m_signer(std::move(signer)),
          m_hash(std::move(hash)) {}

    const platform::Bytes& getPkcs1blob() const { return m_signature; }
    const platform::Bytes& getDataValue() const { return m_hash.hash; }  // opened with the signer's key
    int getDigestAlgo() const { return m_hash.algorithm; }               // by HashNumber
    const std::shared_ptr<CCertRaw>& getSignerCert() const { return m_signer; }

private:
    platform::Bytes m_signature;
    std::shared_ptr<CCertRaw> m_signer;
    CordelCrypto::CPKCS7::SignedHash m_hash;
};

}
