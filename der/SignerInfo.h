#pragma once

#include "der/AlgorithmIdentifier.h"
#include "der/Attributes.h"
#include "der/Certificate.h"

#include <optional>

// Names the certificate of a signer.
class CAsn1_IssuerAndSerial : public CAsn1Base {
public:
    explicit CAsn1_IssuerAndSerial(std::span<const uint8_t> encoding) : CAsn1Base(CASN1::Sequence) {
        load(encoding);
    }
    explicit CAsn1_IssuerAndSerial(const CAsn1_Cert& certificate);
    bool decode() override;

    std::string getIssuer() const;        // "countryName=DE, …"
    std::string getSerialNumber() const;  // in hex
};

// One signer of a message.
class CAsn1_SignerInfo : public CAsn1Base {
public:
    explicit CAsn1_SignerInfo(std::span<const uint8_t> encoding) : CAsn1Base(CASN1::Sequence) {
        load(encoding);
    }
    CAsn1_SignerInfo(CAsn1_IssuerAndSerial id, CAsn1_AlgoIdent digestAlgorithm,
                     CAsn1_AuthAttributes signedAttributes, CAsn1_AlgoIdent signatureAlgorithm,
                     CAsn1_OctetString signature);
    bool decode() override;
    bool encode() override;

    int getVersion() const { return m_version; }
    const CAsn1_IssuerAndSerial* getId() const { return m_id ? &*m_id : nullptr; }
    const CAsn1_AuthAttributes* getSignedAttributes() const {
        return m_signedAttributes ? &*m_signedAttributes : nullptr;
    }
    bool isECDSA() const;
    bool isRSASSA_PSS() const;

    // As the message holds it, without its tag.
    std::span<const uint8_t> getSignature() const;
    // The two numbers of an ECDSA signature side by side, 32 octets each: for 256-bit curves only, others
    // give none. Other signatures as they are.
    std::vector<uint8_t> getPlainSignature() const;
    void setSignature(CAsn1_OctetString signature);

private:
    int m_version = 1;
    std::optional<CAsn1_IssuerAndSerial> m_id;
    std::optional<CAsn1_AlgoIdent> m_digestAlgorithm;
    std::optional<CAsn1_AuthAttributes> m_signedAttributes;
    std::optional<CAsn1_AlgoIdent> m_signatureAlgorithm;
    std::optional<CAsn1_OctetString> m_signature;
    std::optional<CAsn1_UnauthAttributes> m_unsignedAttributes;
};
