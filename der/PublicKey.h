#pragma once

#include "der/AlgorithmIdentifier.h"

#include <memory>
#include <optional>

// The subjectPublicKey BIT STRING of an RSA key.
class CAsn1_PublicKeyRSA : public CAsn1Base {
public:
    explicit CAsn1_PublicKeyRSA(std::span<const uint8_t> encoding) : CAsn1Base(CASN1::Sequence) {
        load(encoding);
    }
    bool decode() override;

    int getKeyBits() const;

private:
    std::optional<CAsn1_Int> m_modulus;
    std::optional<CAsn1_Int> m_exponent;
};

// The subjectPublicKey BIT STRING of an EC key: its public point.
class CAsn1_PublicKeyEC : public CAsn1Base {
public:
    explicit CAsn1_PublicKeyEC(std::span<const uint8_t> encoding) : CAsn1Base(CASN1::Sequence) {
        load(encoding);
    }
    bool decode() override;

    int getPointLength() const { return m_point ? static_cast<int>(m_point->getValue().size()) : 0; }
    std::unique_ptr<CAsn1_OctetString> getPointAsOctetString() const;  // null without a point

private:
    std::optional<CAsn1_BitString> m_point;
};

// SubjectPublicKeyInfo
class CAsn1_PublicKey : public CAsn1Base {
public:
    CAsn1_PublicKey() : CAsn1Base(CASN1::Sequence) {}
    explicit CAsn1_PublicKey(std::span<const uint8_t> encoding) : CAsn1_PublicKey() { load(encoding); }
    bool decode() override;

    std::string getAlgorithmOID() const;  // "UNKNOWN" without an algorithm
    bool isRSA() const;
    bool isEC() const;
    int getKeySize() const;  // in bits; 0 for an unknown kind or curve
    const CAsn1_PublicKeyEC* getEcKey() const { return m_ecKey ? &*m_ecKey : nullptr; }

private:
    std::optional<CAsn1_AlgoIdent> m_algorithm;
    std::optional<CAsn1_PublicKeyRSA> m_rsaKey;
    std::optional<CAsn1_PublicKeyEC> m_ecKey;
};
