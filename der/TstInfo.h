#pragma once

#include "der/AlgorithmIdentifier.h"

#include <optional>

// What a time stamp was given for: a digest and its algorithm.
class CAsn1_MessageImprint : public CAsn1Base {
public:
    explicit CAsn1_MessageImprint(std::span<const uint8_t> encoding) : CAsn1Base(CASN1::Sequence) {
        load(encoding);
    }
    bool decode() override;

    std::string getHashAlgorithmOID() const {
        return m_hashAlgorithm ? m_hashAlgorithm->getAlgorithmOID() : std::string();
    }
    std::span<const uint8_t> getHashedMessage() const {
        return m_hashedMessage ? m_hashedMessage->getValue() : std::span<const uint8_t>();
    }

private:
    std::optional<CAsn1_AlgoIdent> m_hashAlgorithm;
    std::optional<CAsn1_OctetString> m_hashedMessage;
};

// The content of a time-stamp token (RFC 3161).
class CAsn1_TSTInfo : public CAsn1Base {
public:
    explicit CAsn1_TSTInfo(std::span<const uint8_t> encoding) : CAsn1Base(CASN1::Sequence) { load(encoding); }
    bool decode() override;

    // yyyymmddhhmmss in UTC; empty if it was not read
    std::string getGenTime() const { return m_genTime ? m_genTime->getTimeText() : std::string(); }
    const CAsn1_MessageImprint* getMessageImprint() const {
        return m_messageImprint ? &*m_messageImprint : nullptr;
    }
    std::span<const uint8_t> getNonce() const { return m_nonce; }  // octets of the INTEGER; empty: none

private:
    std::optional<CAsn1_MessageImprint> m_messageImprint;
    std::optional<CAsn1_GeneralizedTime> m_genTime;
    std::vector<uint8_t> m_nonce;
};
