#pragma once

#include "crypto-ssl/cards/ScmInterface.h"

namespace CordelCryptoSSL {

// A key on a card as the rest of the system sees keys.
class CardKey : public platform::PrivateKey {
public:
    static constexpr int onlySha256 = -88;  // of those that one may ask for
    static constexpr int noDigest = -89;

    explicit CardKey(std::unique_ptr<CSCM_Interface> card) : m_card(std::move(card)) {}

    platform::Pad padding() const override;
    std::optional<Bytes> sign(platform::Pad, platform::HashAlg, ByteView digest) const override;
    std::optional<Bytes> decrypt(ByteView cryptogram) const override;

private:
    const std::unique_ptr<CSCM_Interface> m_card;
};

}
