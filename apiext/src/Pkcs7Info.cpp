/*
 * Reads a CMS message once and answers questions about its signers, certificates, signing time and
 * signed digest. The constructor parses the bytes, picks the signers' certificates and settles the
 * time; the other methods only read that result, apart from a locked cache of certificates. An
 * error code of 0 guarantees at least one signer and one certificate, so methods check it before
 * they touch the first signer. When reading fails the lists stay empty, and the methods with an
 * index find nothing in range. To judge a time stamp beside a signature, the class reads the
 * stamp's token with another object of its own type.
 */
#include "apiext/src/Pkcs7Info.h"

#include <algorithm>

#include "apiext/src/FlatApi.h"
#include "apiext/src/Text.h"
#include "apiext/src/Time.h"
#include "apiext/src/VerificationError.h"
#include "apiext/src/VerifySettings.h"
#include "crypto/CertInfo.h"
#include "crypto/Hash.h"
#include "der/TstInfo.h"
#include "platform/Files.h"

namespace cordelapi::core {

namespace {

using CordelCrypto::CPKCS7;
using platform::Bytes;
using platform::ByteView;

const char signedData[] = "1.2.840.113549.1.7.2";
const char tstInfo[] = "1.2.840.113549.1.9.16.1.4";
const char attributeCertificate[] = "2.5.4.58";
const char timeStampToken[] = "1.2.840.113549.1.9.16.2.14";

// Anybody can put a time stamp of his own making beside a signature, or one by a stolen key.
bool isTrustedStamp(ByteView token, const wxString& caPath) {
    // The token is itself a signed message. When it is a time stamp, its readTime() looks for no
    // further stamp, which ends the nesting.
    const CPkcs7info stamp({token.begin(), token.end()}, true, caPath);
    const auto authority = stamp.getSignerCert();
    const wxDateTime time = stamp.getSigningTime();
    if (!stamp.isTimeStamp() || !authority ||
        authority->CheckChain(CVerificationDescriptor::CHAIN_MODEL, time, nullptr) != 0)
        return false;
    // A revocation counts only if it came before the stamped time: with a stamp of 12:00, a
    // certificate revoked at 13:00 leaves the stamp valid, one revoked at 11:00 doesn't.
    wxDateTime revoked;
    const int found = authority->CheckRevocation({.method = CVerificationDescriptor::CRL_STORE}, &revoked);
    return uint32_t(found) != CVerificationError::REVOKED || revoked >= time;
}

int write(ByteView certificate, const wxString& path) {
    return !certificate.empty() && platform::writeFile(text::path(path), certificate) ? 0 : -1;
}

}

// Members are initialised in the order of their declaration, so m_bytes is in place before m_der
// views into it. The error starts as unreadable, and the early return simply leaves it so.
CPkcs7info::CPkcs7info(Bytes message, bool ssl, const wxString& caPath)
    : m_ssl(ssl),
      m_caPath(caPath),
      m_bytes(std::move(message)),
      m_der(CPKCS7::FindTimestamp(m_bytes)),
      m_error(CVerificationError::UNREADABLE_MESSAGE) {
    auto read = platform::readCms(m_der);
    // Later code uses signers[0] without asking again, which this test makes possible.
    if (!read || read->type != signedData || read->signers.empty() || read->certificates.empty()) return;
    m_message = std::move(*read);
    m_error = 0;
    m_isTimeStamp = m_message.contentType == tstInfo;

    const auto add = [&](ByteView der) {
        // Two octets that stand for nothing would fill pages of a report.
        if (CordelCrypto::CCertInfo::A_getNotAfter(der) <= 0) return;
        m_attributeCerts.emplace_back(der, CCertRaw::ATTRIBUTE, ssl, caPath);
    };
    for (const Bytes& der : m_message.attributeCertificates) add(der);
    for (const auto& attribute : m_message.signers[0].signedAttributes)
        if (attribute.oid == attributeCertificate && !attribute.values.empty()) add(attribute.values[0]);
    // Holds one view per signer in the same order, empty where the message lacks the certificate;
    // the methods with an index rely on that.
    m_signerCerts = platform::signerCertificates(m_message);
    const ByteView signer = m_signerCerts[0];
    if (!signer.empty()) m_signer = std::make_shared<CCertRaw>(signer, CCertRaw::CERT, ssl, caPath);
    // Comes last, as it needs the parsed first signer and m_isTimeStamp.
    readTime();
}

// Prefers a trusted stamp to the time that the signer states himself: stated 10:00 and stamped
// 10:05 gives 10:05. Stamps are consulted only in the SSL flavour and never for a message that is
// a stamp itself. A result of 0 means that none was found.
void CPkcs7info::readTime() {
    const platform::CmsSigner& signer = m_message.signers[0];
    int64_t time = m_isTimeStamp ? CPKCS7::GetTimestampDateTime(m_message.content.value_or(ByteView()))
                                 : CPKCS7::GetSigningTime(signer);
    const int64_t stamped =
        m_ssl && !m_isTimeStamp
            ? CPKCS7::GetStampedTime(
                  signer, [&](ByteView token, platform::FileTime) { return isTrustedStamp(token, m_caPath); })
            : 0;
    m_timeFromStamp = stamped != 0;
    if (m_timeFromStamp) time = stamped;
    m_signingTime = fromSeconds(time);
}

std::vector<CPKCS7::SignedBy> CPkcs7info::getSigners(const wxDateTime& time) const {
    return CPKCS7::GetSigners(m_message, [&](const platform::CmsSigner& signer) {
        // Compares addresses, not contents, so the callback must receive the elements of
        // m_message.signers themselves.
        const bool isFirst = &signer == m_message.signers.data();
        const int64_t own = isFirst || m_isTimeStamp ? 0 : CPKCS7::GetSigningTime(signer);
        // With 12:00 passed in, a second signer who states 10:00 is judged at 10:00, and a third
        // who states nothing at 12:00. The first signer, and everyone in a time stamp, gets the
        // passed time.
        return platform::toFileTime(own ? own : toSeconds(time));
    });
}

bool CPkcs7info::isRSASSA_PSS() const {
    return m_error == 0 && m_message.signers[0].signatureOid == platform::rsaPssOid;
}

int CPkcs7info::getDigestAlgo() const {
    return m_error == 0 ? CordelCrypto::CHash::getHashAlgo(m_message.signers[0].digestOid) : 0;
}

CSignerHashAlgo CPkcs7info::getDigestAlgo(int index) const {
    const bool exists = index >= 0 && index < getSignerCertNum();
    const std::string oid = exists ? m_message.signers[size_t(index)].digestOid : "";
    return {index, CordelCrypto::CHash::getHashAlgo(oid), text::fromLatin1(oid)};
}

std::unique_ptr<CCertRaw> CPkcs7info::getCert(int index) const {
    if (index < 0 || index >= getCertNum()) return nullptr;
    return std::make_unique<CCertRaw>(m_message.certificates[size_t(index)], CCertRaw::CERT, m_ssl, m_caPath);
}

std::unique_ptr<CCertRaw> CPkcs7info::getSignerCert(int index) const {
    if (index < 0 || index >= getSignerCertNum() || m_signerCerts[size_t(index)].empty()) return nullptr;
    const ByteView der = m_signerCerts[size_t(index)];
    // The method is const, yet it fills the cache, so parallel callers need the lock. It also
    // covers the copying of the cached certificate into the result.
    const std::lock_guard lock(m_readingCerts);
    // The key is the address of the DER bytes within the message, so signers who share a
    // certificate share one cache entry. The caller gets an object of his own.
    return std::make_unique<CCertRaw>(
        m_certs.try_emplace(der.data(), der, CCertRaw::CERT, m_ssl, m_caPath).first->second);
}

const CCertRaw* CPkcs7info::getAttrCert(int index) const {
    return index < 0 || index >= getAttrCertNum() ? nullptr : &m_attributeCerts[size_t(index)];
}

std::unique_ptr<CCRL> CPkcs7info::getCRL(int index) const {
    if (index < 0 || index >= getCRLNum()) return nullptr;
    return std::make_unique<CCRL>(m_message.crls[size_t(index)]);
}

wxString CPkcs7info::getSignAlgoOID() const {
    return m_error == 0 ? text::fromLatin1(m_message.signers[0].signatureOid) : wxString();
}

Bytes CPkcs7info::getTimeStamp() const {
    if (m_error != 0) return {};
    const ByteView token = m_message.signers[0].unsignedValue(timeStampToken);
    return {token.begin(), token.end()};
}

int CPkcs7info::WriteSignerCert(int index, const wxString& path) const {
    // Uses the size of the certificate list, which is empty after a failed reading, so the index
    // is then out of range and the result is -1.
    const bool exists = index >= 0 && size_t(index) < m_signerCerts.size();
    return write(exists ? m_signerCerts[size_t(index)] : ByteView(), path);
}

int CPkcs7info::WriteAttrCert(int index, const wxString& path) const {
    const CCertRaw* certificate = getAttrCert(index);
    return write(certificate ? certificate->der() : ByteView(), path);
}

SignedHash CPkcs7info::getHashValue(bool contentIsHash) const {
    if (m_error != 0) return {};
    const ByteView content = m_message.content.value_or(ByteView());
    // Is asked before the time stamp case and therefore wins. The content is returned as it
    // stands, labelled as SHA-1, without being hashed again.
    if (contentIsHash) return {platform::HashAlg::sha1, {content.begin(), content.end()}};
    if (m_isTimeStamp) {
        const CAsn1_TSTInfo info(content);
        const CAsn1_MessageImprint* imprint = info.getMessageImprint();
        const auto algorithm =
            imprint ? platform::hashAlgByOid(imprint->getHashAlgorithmOID()) : std::nullopt;
        // A missing imprint or an unknown algorithm gives an empty value, which fits() takes as a
        // mismatch.
        if (!algorithm) return {};
        const ByteView hash = imprint->getHashedMessage();
        return {*algorithm, {hash.begin(), hash.end()}};
    }
    return {platform::hashAlgByOid(m_message.signers[0].digestOid).value_or(platform::HashAlg::sha256),
            CPKCS7::GetHash(m_message)};
}

bool CPkcs7info::fits(const CPKCS7::Digests& digestOfDocument, bool contentIsHash) const {
    if (m_error != 0) return false;
    if (!contentIsHash && !m_isTimeStamp) return CPKCS7::VerifyContent(m_message, digestOfDocument);
    // The message signs its own content, and that speaks of the document.
    const SignedHash stated = getHashValue(contentIsHash);
    // The empty value has to be ruled out first: it would equal an empty digest, and a stated
    // value also proves that the content dereferenced below exists. Then two links must hold: the
    // content names the document's digest, and the signatures cover the content.
    return !stated.value.empty() && stated.value == digestOfDocument(stated.algorithm) &&
           CPKCS7::VerifyContent(m_message, [&](platform::HashAlg algorithm) {
               return platform::digest(algorithm, *m_message.content);
           });
}

}
