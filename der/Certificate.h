#pragma once

#include "der/PublicKey.h"

// An X.509 certificate with the parts that a signature needs.
class CAsn1_Cert : public CAsn1Base {
public:
    explicit CAsn1_Cert(std::span<const uint8_t> encoding) : CAsn1Base(CASN1::Sequence) { load(encoding); }

    // Whole elements, ready to be copied into a signer identifier.
    std::span<const uint8_t> getIssuer() const;
    std::span<const uint8_t> getSerialNumber() const;

    // Decoded anew by each call; an unreadable one is of no kind.
    CAsn1_PublicKey getPublicKey() const;
};
