/*
 * Reads a public key from its DER and reports its kind and size. CAsn1_PublicKey walks the outer
 * sequence, keeps the algorithm identifier and lets its OID decide whether the element behind it
 * is parsed as an RSA or an EC key. The order matters, because isRSA and isEC look at the
 * algorithm stored just before. The size comes from the modulus for RSA and from the named curve
 * for EC.
 */
#include "der/PublicKey.h"

#include <utility>

#include "platform/Algorithms.h"

bool CAsn1_PublicKeyRSA::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::BitString)) return false;
    c.into();
    if (c.tag() != CASN1::Sequence) return fail();
    c.into();
    if (c.tag() != CASN1::Integer) return fail();
    m_modulus.emplace(c.element());
    c.next();
    if (c.tag() != CASN1::Integer) return fail();
    m_exponent.emplace(c.element());
    return true;
}

int CAsn1_PublicKeyRSA::getKeyBits() const {
    if (!m_modulus) return 0;
    std::span<const uint8_t> modulus = CASN1::Cursor(m_modulus->getEncoding()).content();
    // DER puts a zero octet before a number whose top bit is set. Counted in, it would make a
    // 2048-bit modulus 257 octets and so 2056 bits.
    if (!modulus.empty() && modulus[0] == 0) modulus = modulus.subspan(1);
    return static_cast<int>(modulus.size()) * 8;
}

bool CAsn1_PublicKeyEC::decode() {
    const CASN1::Cursor c = cursor();
    m_elementLength = static_cast<int>(c.length());
    // Another tag is no error here: the object then has no point, and its getters give 0 or null.
    if (c.tag() == CASN1::BitString) m_point.emplace(c.element());
    return true;
}

std::unique_ptr<CAsn1_OctetString> CAsn1_PublicKeyEC::getPointAsOctetString() const {
    return m_point ? std::make_unique<CAsn1_OctetString>(CAsn1_OctetString::of(m_point->getValue()))
                   : nullptr;
}

bool CAsn1_PublicKey::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::Sequence)) return false;
    if (!c.into() || !c) return fail();
    m_algorithm.emplace(c.element());
    if (!c.next()) return fail();
    // With any other OID both keys stay empty, decoding still succeeds and getKeySize gives 0.
    if (isRSA()) m_rsaKey.emplace(c.element());
    if (isEC()) m_ecKey.emplace(c.element());
    return true;
}

std::string CAsn1_PublicKey::getAlgorithmOID() const {
    return m_algorithm ? m_algorithm->getAlgorithmOID() : "UNKNOWN";
}

bool CAsn1_PublicKey::isRSA() const {
    const std::string oid = getAlgorithmOID();
    return oid == "1.2.840.113549.1.1.1" || oid == platform::rsaPssOid;
}

bool CAsn1_PublicKey::isEC() const {
    return getAlgorithmOID() == "1.2.840.10045.2.1";
}

int CAsn1_PublicKey::getKeySize() const {
    static constexpr std::pair<std::string_view, int> curves[] = {
        {"1.3.132.0.9", 160},           {"1.3.132.0.8", 160},           {"1.3.132.0.30", 160},
        {"1.3.36.3.3.2.8.1.1.1", 160},  {"1.3.36.3.3.2.8.1.1.2", 160},  {"1.3.132.0.31", 192},
        {"1.2.840.10045.3.1.1", 192},   {"1.3.36.3.3.2.8.1.1.3", 192},  {"1.3.36.3.3.2.8.1.1.4", 192},
        {"1.3.132.0.32", 224},          {"1.3.132.0.33", 224},          {"1.3.36.3.3.2.8.1.1.5", 224},
        {"1.3.36.3.3.2.8.1.1.6", 224},  {"1.3.132.0.10", 256},          {"1.2.840.10045.3.1.7", 256},
        {"1.3.36.3.3.2.8.1.1.7", 256},  {"1.3.36.3.3.2.8.1.1.8", 256},  {"1.2.250.1.223.101.256.1", 256},
        {"1.3.36.3.3.2.8.1.1.9", 320},  {"1.3.36.3.3.2.8.1.1.10", 320}, {"1.3.132.0.34", 384},
        {"1.3.36.3.3.2.8.1.1.11", 384}, {"1.3.36.3.3.2.8.1.1.12", 384}, {"1.3.36.3.3.2.8.1.1.13", 512},
        {"1.3.36.3.3.2.8.1.1.14", 512}, {"1.3.132.0.35", 521}};
    if (m_rsaKey) return m_rsaKey->getKeyBits();
    if (!m_ecKey) return 0;
    // m_ecKey is set only after isEC matched, which needs m_algorithm, so that is not tested
    // again. Parameters that are not an OID, such as a curve written out in full, give 0.
    const auto* curve = dynamic_cast<const CAsn1_Oid*>(m_algorithm->getParameters());
    if (!curve) return 0;
    for (const auto& [dotted, bits] : curves)
        if (dotted == curve->getText()) return bits;
    return 0;
}
