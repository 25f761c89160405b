/*
 * Turns the DER bytes of a certificate, an attribute certificate or a reference into text, dates
 * and numbers. The constructors that take bytes copy them and call readFields, which picks a
 * reader by the kind and then adds display name and digests. The readers put their questions
 * through Questions, and FLAVOUR picks the SSL or the plain function by m_source.ssl, so that flag
 * must be set before anything is read. Key usage found among the extensions becomes a bit mask and
 * a list of names. The remaining methods answer from these fields.
 */
#include "apiext/src/CertRaw.h"

#include <algorithm>

#include "apiext/src/FlatApi.h"
#include "apiext/src/Messages.h"
#include "apiext/src/Text.h"
#include "apiext/src/Time.h"
#include "apiext/src/XMLTools.h"
#include "der/MessageDigest.h"

namespace cordelapi::core {

namespace {

const char keyUsageExtension[] = "2.5.29.15";
const char ellipticCurveKey[] = "1.2.840.10045.2.1";

// The order here is the order of the names in the key usage list and its text, whatever the order
// of the bits in the certificate.
const struct {
    int bit;
    I18N::CMsg::Id name;
} keyUsages[] = {
    {CCertRaw::ENCIPHER_ONLY, I18N::CMsg::ONLY_ENCRYPTION},
    {CCertRaw::CRL_SIGN, I18N::CMsg::SIGN_REVOCATION_LIST},
    {CCertRaw::KEY_CERT_SIGN, I18N::CMsg::SIGN_CERTIFICATE},
    {CCertRaw::KEY_AGREEMENT, I18N::CMsg::KEY_AGREEMENT},
    {CCertRaw::DATA_ENCIPHERMENT, I18N::CMsg::DATA_ENCRYPTION},
    {CCertRaw::KEY_ENCIPHERMENT, I18N::CMsg::KEY_ENCRYPTION},
    {CCertRaw::NON_REPUDIATION, I18N::CMsg::LEGALLY_BINDING},
    {CCertRaw::DIGITAL_SIGNATURE, I18N::CMsg::ELECTRONIC_SIGNATURE},
    {CCertRaw::DECIPHER_ONLY, I18N::CMsg::ONLY_DECRYPTION},
};

// Asks the functions of the flat signing APIs about one certificate.
struct Questions {
    // Only a view: the record's bytes must outlive the questions, so these objects stay local to a
    // reader.
    std::span<const unsigned char> der;

    // More is deduced from the function and from the arguments, so an extra argument must have
    // exactly the parameter's type; an index is an int. Result() is the fallback answer: 0 for a
    // number, null for a text.
    template <class Result, class... More>
    Result ask(Result (*function)(const unsigned char*, uint32_t, More...), More... more) const {
        return callOr(Result(), function, der.data(), uint32_t(der.size()), more...);
    }
    template <class... More>
    wxString text(const char* (*function)(const unsigned char*, uint32_t, More...), More... more) const {
        return text::fromBytes(ask(function, more...));
    }
};

wxString description(const wxString& oid) {
    return CCertAttribute(oid, "").getDescription();
}

}

// Both flavours offer the same questions.
#define FLAVOUR(Name) (m_source.ssl ? apiSSL().ssl##Name : api().Name)

// A null original gives a null handle without a call. The copy constructor comes through here too,
// so copying an empty duplicate stays harmless and each handle has one owner.
X509Duplicate::X509Duplicate(void* original)
    : m_handle(original ? callOr(X509Handle(), apiSSL().GetCertX509Dup, original) : nullptr) {}

// Assignment swaps with its by-value argument, so the replaced handle is released here as well.
X509Duplicate::~X509Duplicate() {
    if (m_handle && apiSSL().FreeCertX509) apiSSL().FreeCertX509(m_handle);
}

// m_x509 takes a duplicate of source.x509, and getSSLx509Cert hands out that duplicate, not the
// caller's handle kept in m_source.
CCertRaw::CCertRaw(std::span<const unsigned char> der, int kind, const Source& source)
    : m_der(der.begin(), der.end()), m_kind(kind), m_source(source), m_x509(source.x509) {
    readFields();
}

// Reader, slot and store index stay at -1, since only the flavour is known.
CCertRaw::CCertRaw(std::span<const unsigned char> der, int kind, bool ssl, const wxString& caPath)
    : m_der(der.begin(), der.end()), m_kind(kind), m_caPath(caPath) {
    m_source.ssl = ssl;
    readFields();
}

void CCertRaw::readFields() {
    switch (m_kind) {
        case CERT:
            readCertificate();
            break;
        case SIGNER:
        case CIPHER:
            readReference();
            break;
        case ATTRIBUTE:
            readAttributeCertificate();
            break;
        // An unknown kind gets no fields, only the digests below.
        default:
            break;
    }
    // Asking for a part parses m_der instead of using m_subject. A reference has no subject, so
    // its display name is empty, and its digests are those of the reference, not of the
    // certificate it names.
    m_displayname = getSubject("commonName");
    m_sha1 = hexDigest(HashNumber::sha1, m_der);
    m_ripemd = hexDigest(HashNumber::ripemd160, m_der);
    m_md5 = hexDigest(HashNumber::md5, m_der);
    m_sha256 = hexDigest(HashNumber::sha256, m_der);
}

void CCertRaw::readCertificate() {
    const Questions cert{m_der};
    m_version = cert.text(FLAVOUR(CERT_getVersion));
    m_subject = cert.text(FLAVOUR(CERT_getSubject));
    m_issuer = cert.text(FLAVOUR(CERT_getIssuer));
    m_serialNum = cert.text(FLAVOUR(CERT_getSerialNum));
    m_validFrom = fromSeconds(cert.ask(FLAVOUR(CERT_getNotBefore)));
    m_validTo = fromSeconds(cert.ask(FLAVOUR(CERT_getNotAfter)));
    m_publicKeyOID = cert.text(FLAVOUR(CERT_getPkOID));
    m_publicKeyLen = cert.ask(FLAVOUR(CERT_getPkLen));
    m_publicKeyExpo = cert.text(FLAVOUR(CERT_getPkExp));
    m_publicKeyMod = cert.text(FLAVOUR(CERT_getPkMod));
    m_signaturOID = cert.text(FLAVOUR(CERT_getSignaturOID));
    m_certsigOID = cert.text(FLAVOUR(CERT_getCertSigOID));
    m_certsigValue = cert.text(FLAVOUR(CERT_getCertSigValue));
    m_publicKeyOIDdesc = description(m_publicKeyOID);
    m_signaturOIDdesc = description(m_signaturOID);
    m_certsigOIDdesc = description(m_certsigOID);

    // Without an answer the count is 0 and the list stays empty.
    const int count = cert.ask(FLAVOUR(CERT_getExtensionNum));
    for (int i = 0; i < count; ++i) {
        m_extensions.emplace_back(cert.text(FLAVOUR(CERT_getExtensionOID), i),
                                  cert.text(FLAVOUR(CERT_getExtensionValue), i));
        if (m_extensions.back().getOID() != keyUsageExtension) continue;
        // The ninth bit stands at the head of a second octet.
        const wxString octets = m_extensions.back().getValue();
        // The value is hexadecimal text, two digits to an octet. With a single octet the second
        // text is empty and second stays 0.
        long first = 0, second = 0;
        octets.Left(2).ToLong(&first, 16);
        octets.Mid(2, 2).ToLong(&second, 16);
        // "A0" gives 160, DIGITAL_SIGNATURE with KEY_ENCIPHERMENT. "0680" gives 6 from the first
        // octet and 256 from the second, so 262: CRL_SIGN, KEY_CERT_SIGN and DECIPHER_ONLY. Other
        // bits of the second octet are dropped.
        decodeKeyUsage(first | (second & 0x80 ? DECIPHER_ONLY : 0));
    }
}

// The validity keeps its starting value, the epoch at both ends, so isExpired is true for a
// reference.
void CCertRaw::readReference() {
    const Questions reference{m_der};
    m_serialNum = reference.text(FLAVOUR(CERT_S_getSerial));
    m_issuer = reference.text(FLAVOUR(CERT_S_getIssuerName));
}

void CCertRaw::readAttributeCertificate() {
    const Questions cert{m_der};
    m_version = "0";
    m_subject = cert.text(FLAVOUR(CERT_A_getSubject));
    m_subjectSerial = cert.text(FLAVOUR(CERT_A_getSubjectSerial));
    m_issuer = cert.text(FLAVOUR(CERT_A_getIssuer));
    m_signaturOID = cert.text(FLAVOUR(CERT_A_getSignatureOID));
    m_serialNum = cert.text(FLAVOUR(CERT_A_getSerial));
    m_validFrom = fromSeconds(cert.ask(FLAVOUR(CERT_A_getNotBefore)));
    m_validTo = fromSeconds(cert.ask(FLAVOUR(CERT_A_getNotAfter)));
    for (int i = 0, count = cert.ask(FLAVOUR(CERT_A_getAttributeNum)); i < count; ++i) {
        m_attributes.emplace_back(cert.text(FLAVOUR(CERT_A_getAttributeOID), i),
                                  cert.text(FLAVOUR(CERT_A_getAttributeValue), i));
    }
    for (int i = 0, count = cert.ask(FLAVOUR(CERT_A_getExtensionNum)); i < count; ++i) {
        m_extensions.emplace_back(cert.text(FLAVOUR(CERT_A_getExtensionOID), i),
                                  cert.text(FLAVOUR(CERT_A_getExtensionValue), i));
    }
    // The outer signature is asked for with the functions of ordinary certificates; the fields
    // above have their own for attribute certificates.
    m_certsigOID = cert.text(FLAVOUR(CERT_getCertSigOID));
    m_certsigValue = cert.text(FLAVOUR(CERT_getCertSigValue));
    m_certsigOIDdesc = description(m_certsigOID);
    m_signaturOIDdesc = description(m_signaturOID);
}

void CCertRaw::decodeKeyUsage(long bits) {
    // Must come before the loop, since hasKeyUsage reads it. A second key usage extension would
    // replace mask and names, not add to them.
    m_keyUsage = bits;
    m_keyUsageNames.clear();
    for (const auto& usage : keyUsages) {
        if (hasKeyUsage(usage.bit)) m_keyUsageNames.push_back(I18N::CMsg::getMsgText(usage.name));
    }
}

// Takes exactly one bit: 4 gives the name of KEY_CERT_SIGN, while a combination such as 6 matches
// no entry and gives the text for an unknown usage.
wxString CCertRaw::getKeyUsageName(int bit) {
    const auto usage = std::ranges::find(keyUsages, bit, [](const auto& entry) { return entry.bit; });
    return I18N::CMsg::getMsgText(usage == std::end(keyUsages) ? I18N::CMsg::UNKNOWN_KEY_USAGE : usage->name);
}

wxString CCertRaw::getKeyUsage() const {
    wxString text;
    for (const wxString& name : m_keyUsageNames) text += (text.empty() ? "" : ", ") + name;
    return text;
}

bool CCertRaw::isPkEcc() const {
    return m_publicKeyOID == ellipticCurveKey;
}

// A certificate whose validity has not begun counts as expired too.
bool CCertRaw::isExpired() const {
    return !isInside(wxDateTime::Now());
}

bool CCertRaw::isValidSigningTime(const wxDateTime& time, wxString* reason) const {
    return isInsideValidity(m_validFrom, m_validTo, time, reason);
}

bool CCertRaw::isInsideValidity(const wxDateTime& from, const wxDateTime& to, const wxDateTime& time,
                                wxString* reason) {
    // Comparing an invalid wxDateTime is an error in wxWidgets, so this test comes first. It gives
    // false without a reason.
    if (!time.IsValid() || !from.IsValid() || !to.IsValid()) return false;
    // Both ends belong to the validity.
    if (from <= time && time <= to) return true;
    // The translated text has to take three strings in this order: begin, end and the time asked
    // about.
    if (reason) {
        const wxString format = I18N::CMsg::getMsgText(I18N::CMsg::DATE_TIME_FORMAT);
        *reason = wxString::Format(I18N::CMsg::getMsgText(I18N::CMsg::CERTIFICATE_VALIDITY),
                                   from.Format(format), to.Format(format), time.Format(format));
    }
    return false;
}

void CCertRaw::setTrustedCertListItem(const CTrustedCertListItem* item) {
    // The cast gives both branches the type void, as reset has. The item is copied, so the list it
    // came from may go; null takes the certificate off the list.
    item ? void(m_trustedItem = *item) : m_trustedItem.reset();
}

}
