#pragma once

#include "der/Asn1Base.h"

#include <memory>
#include <optional>

// AlgorithmIdentifier: an OID with optional parameters.
class CAsn1_AlgoIdent : public CAsn1Base {
public:
    CAsn1_AlgoIdent() : CAsn1Base(CASN1::Sequence) {}
    explicit CAsn1_AlgoIdent(std::span<const uint8_t> encoding) : CAsn1_AlgoIdent() { load(encoding); }
    // Without parameters it is written with NULL ones.
    explicit CAsn1_AlgoIdent(CAsn1_Oid oid, std::unique_ptr<CAsn1Base> parameters = nullptr);
    bool decode() override;
    bool encode() override;

    std::string getAlgorithmOID() const { return m_oid ? m_oid->getText() : std::string(); }
    // A CAsn1_Oid (named curve) or a CAsn1_Universal; a CAsn1_NullTag when the identifier ends after its OID;
    // null when it holds an explicit NULL.
    const CAsn1Base* getParameters() const { return m_parameters.get(); }
    int getDigestLength() const;  // 32 for an unknown digest

private:
    std::optional<CAsn1_Oid> m_oid;
    std::unique_ptr<CAsn1Base> m_parameters;
};

// The parameters of RSASSA-PSS as this system writes them.
class CAsn1_AlgoIdent_Params : public CAsn1Base {
public:
    CAsn1_AlgoIdent_Params(CAsn1_Oid hash, CAsn1_Oid maskGeneration, CAsn1_Oid maskHash,
                           CAsn1_Int saltLength);
    bool encode() override;

    const std::string& getHashAlgorithmOID() const { return m_hashAlgorithm.getText(); }
    const std::string& getMaskGenAlgorithmOID() const { return m_maskGenAlgorithm.getText(); }
    const std::string& getMaskGenHashOID() const { return m_maskGenHash.getText(); }
    int getSaltLength() const { return m_saltLength.getValue(); }

private:
    CAsn1_Oid m_hashAlgorithm;
    CAsn1_Oid m_maskGenAlgorithm;
    CAsn1_Oid m_maskGenHash;
    CAsn1_Int m_saltLength;
};
