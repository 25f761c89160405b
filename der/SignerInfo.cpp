/*
 * Reads and builds the record of one signer, together with the issuer and serial number that name
 * the certificate. decode takes the fields in their fixed order, with signed attributes optional
 * in the middle and unsigned ones at the end, and encode joins the same members again. The OID of
 * the signature algorithm tells the kinds of signature apart, which getPlainSignature needs to
 * turn an ECDSA pair into numbers of fixed width.
 */
#include "der/SignerInfo.h"

#include <utility>

#include "platform/Algorithms.h"

// Wraps the certificate's own fields in a sequence and passes it to the constructor that loads
// DER, so both ways of construction go through load.
CAsn1_IssuerAndSerial::CAsn1_IssuerAndSerial(const CAsn1_Cert& certificate)
    : CAsn1_IssuerAndSerial(std::span<const uint8_t>(
          CASN1::encodeElement(CASN1::Sequence, {certificate.getIssuer(), certificate.getSerialNumber()},
                               CASN1::Lengths::Steps255))) {}

bool CAsn1_IssuerAndSerial::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::Sequence)) return false;
    c.into();
    if (c.tag() != CASN1::Sequence) return fail();
    c.next();
    return c.tag() == CASN1::Integer || fail();
}

std::string CAsn1_IssuerAndSerial::getIssuer() const {
    // Nothing is kept from decode: this and getSerialNumber walk the encoding again on each call.
    CASN1::Cursor c = cursor();
    c.into();
    return CASN1::getNameText(c);
}

std::string CAsn1_IssuerAndSerial::getSerialNumber() const {
    CASN1::Cursor c = cursor();
    c.into();
    c.next();
    return CASN1::contentToHex(c);
}

CAsn1_SignerInfo::CAsn1_SignerInfo(CAsn1_IssuerAndSerial id, CAsn1_AlgoIdent digestAlgorithm,
                                   CAsn1_AuthAttributes signedAttributes, CAsn1_AlgoIdent signatureAlgorithm,
                                   CAsn1_OctetString signature)
    : CAsn1Base(CASN1::Sequence),
      m_id(std::move(id)),
      m_digestAlgorithm(std::move(digestAlgorithm)),
      m_signedAttributes(std::move(signedAttributes)),
      m_signatureAlgorithm(std::move(signatureAlgorithm)),
      m_signature(std::move(signature)) {
    encode();
}

bool CAsn1_SignerInfo::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::Sequence)) return false;
    // The end of the whole signer, taken before the cursor steps inside and its end becomes that
    // of an inner element.
    const uint8_t* const limit = c.end();
    c.into();
    if (c.tag() != CASN1::Integer) return fail();
    m_version = CASN1::getIntValue(c);
    c.next();
    if (c.tag() != CASN1::Sequence) return fail();
    m_id.emplace(c.element());
    c.next();
    if (c.tag() != CASN1::Sequence) return fail();
    m_digestAlgorithm.emplace(c.element());
    c.next();
    if (c.identifier() == 0xA0) {
        m_signedAttributes.emplace(c.element());
        c.next();
    }
    if (c.tag() != CASN1::Sequence) return fail();
    m_signatureAlgorithm.emplace(c.element());
    c.next();
    if (c.tag() != CASN1::OctetString) return fail();
    m_signature.emplace(c.element());
    c.next();
    // The signature may be the last field. The cursor then stands behind this signer, and without
    // the limit the octets there could be taken for its attributes.
    if (c.before(limit) && c.identifier() == 0xA1) m_unsignedAttributes.emplace(c.element());
    return true;
}

bool CAsn1_SignerInfo::encode() {
    // Both kinds of attributes may be missing. A failed call returns before m_data is touched, so
    // the former encoding stays.
    if (!m_id || !m_digestAlgorithm || !m_signatureAlgorithm || !m_signature) return false;
    const auto part = [](const auto& object) {
        return object ? object->getEncoding() : std::span<const uint8_t>();
    };
    // Version 1 goes with a signer named by issuer and serial number.
    m_data = CASN1::encodeElement(
        CASN1::Sequence,
        {CAsn1_Int(1).getEncoding(), part(m_id), part(m_digestAlgorithm), part(m_signedAttributes),
         part(m_signatureAlgorithm), part(m_signature), part(m_unsignedAttributes)},
        CASN1::Lengths::Steps255);
    return true;
}

bool CAsn1_SignerInfo::isECDSA() const {
    if (!m_signatureAlgorithm) return false;
    const std::string oid = m_signatureAlgorithm->getAlgorithmOID();
    // Prefixes cover the variants for each hash: 1.2.840.10045.4.3.2, ECDSA with SHA-256, matches
    // the first. The second is the arc for plain signatures, whose numbers already stand side by
    // side.
    return oid.starts_with("1.2.840.10045.4") || oid.starts_with("0.4.0.127.0.7.1.1.4.1");
}

bool CAsn1_SignerInfo::isRSASSA_PSS() const {
    return m_signatureAlgorithm && m_signatureAlgorithm->getAlgorithmOID().starts_with(platform::rsaPssOid);
}

std::span<const uint8_t> CAsn1_SignerInfo::getSignature() const {
    return m_signature ? m_signature->getValue() : std::span<const uint8_t>();
}

std::vector<uint8_t> CAsn1_SignerInfo::getPlainSignature() const {
    constexpr size_t half = 32;
    const std::span<const uint8_t> value = getSignature();
    CASN1::Cursor c(value);
    // A plain signature may happen to begin with the octet of a sequence, so the sequence must
    // also fill the whole value.
    const bool isPair = isECDSA() && c.tag() == CASN1::Sequence && c.length() == value.size();
    if (!isPair) return {value.begin(), value.end()};
    c.into();
    std::vector<uint8_t> plain;
    for (int i = 0; i < 2; ++i, c.next()) {
        std::span<const uint8_t> number = c.content();
        if (c.tag() != CASN1::Integer) return {};
        // A number with its top bit set comes as 33 octets, the first one zero.
        if (number.size() == half + 1 && number[0] == 0) number = number.subspan(1);
        if (number.size() > half) return {};
        // DER drops leading zeros. A number of 31 octets gets one zero in front, so the second
        // number always starts at offset 32.
        plain.resize(plain.size() + half - number.size());
        plain.insert(plain.end(), number.begin(), number.end());
    }
    return plain;
}

void CAsn1_SignerInfo::setSignature(CAsn1_OctetString signature) {
    m_signature = std::move(signature);
    // Renews this signer only; a message that contains it has to be encoded again as well.
    encode();
}
