#pragma once

#include <wx/datetime.h>
#include <wx/string.h>

#include <memory>
#include <vector>

#include "apiext/src/CertRaw.h"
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

    // Of the first signer. His certificate is null when the message doesn't carry it.
    const std::shared_ptr<CCertRaw>& getSignerCert() const { return m_signer; }
    // Everybody who signed. The time is the first signer's, and of whoever names none.
    std::vector<CordelCrypto::CPKCS7::SignedBy> getSigners(const wxDateTime& time) const;
    int getDigestAlgo() const;  // by HashNumber
    wxDateTime getSigningTime() const { return m_signingTime; }
    bool isTimestampSigningTime() const { return m_timeFromStamp; }

    // Write a certificate as DER: of any signer, or of his attributes. -1: there is none, or no room for it.
    int WriteSignerCert(int index, const wxString& path) const;
    int WriteAttrCert(int index, const wxString& path) const;

    platform::Bytes getTimeStamp() const;  // the token that the first signer's signature was given, if any

    const std::vector<CCertRaw>& getAttrCerts() const { return m_attributeCerts; }

    // The document as the message carries it; none: it is elsewhere.
    const std::optional<platform::ByteView>& getContent() const { return m_message.content; }
    // The digest of the document. In the old PDF form `contentIsHash` it is the content of the message.
    SignedHash getSignedHash(bool contentIsHash = false) const;
    // Whether all signatures verify, over a document with these digests.
    bool fits(const CordelCrypto::CPKCS7::Digests& digestOfDocument, bool contentIsHash = false) const;

private:
    void readTime(bool ssl, const wxString& caPath);

    const platform::Bytes m_bytes;  // where the next two lead
    const platform::ByteView m_der;
    platform::CmsMessage m_message;
    int m_error;
    bool m_isTimeStamp = false;
    std::shared_ptr<CCertRaw> m_signer;
    std::vector<CCertRaw> m_attributeCerts;
    wxDateTime m_signingTime{time_t(0)};
    bool m_timeFromStamp = false;
};

}
