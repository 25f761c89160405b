#pragma once

#include "crypto-ssl/cards/ScmInterface.h"

namespace CordelCryptoSSL {

// A key on a card as the rest of the system sees keys.
class CardKey : public platform::PrivateKey {
public:
    static constexpr int onlySha256 = -88;  // of those that one may ask for
    static constexpr int noDigest = -89;

    // The certificate of the key, by which its values are checked; empty if the card has none.
    CardKey(std::unique_ptr<CSCM_Interface> card, Bytes certificate)
        : m_card(std::move(card)), m_certificate(std::move(certificate)) {}

    platform::Pad padding() const override;
    std::optional<Bytes> sign(platform::Pad, platform::HashAlg, ByteView digest) const override;
    bool checksValues() const override { return !m_certificate.empty(); }
    std::optional<Bytes> decrypt(ByteView cryptogram) const override;

private:
    const std::unique_ptr<CSCM_Interface> m_card;
    const Bytes m_certificate;
};

}
