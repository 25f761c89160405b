#include "crypto-ssl/cards/CardKey.h"

#include "platform/Log.h"
#include "platform/Ssl.h"

namespace CordelCryptoSSL {

namespace {

using platform::HashAlg;
using platform::Pad;

const platform::Logger logger("CordelCryptoSSL.CSignMessage");

// Another program may have selected the folder of another key meanwhile, and the card takes that one: then
// there is a result, but not ours. Without one the card may just not be able to do it, and that is no reason
// to risk the PIN.
template <class Work>
bool useKey(const CSCM_Interface& card, const Bytes& result, Work work) {
    if (work()) return true;
    if (card.NeedsPIN() || (result.empty() && card.IsPINLocal())) return false;
    card.GetProfile().card().startAnew();
    return work();
}

}

Pad CardKey::padding() const {
    switch (m_card->GetProfile().signAlgo) {
        case CSC_Profile::RSASSA_PSS:
            return Pad::pss;
        case CSC_Profile::ECDSA:
            return Pad::ecdsa;
        default:
            return Pad::pkcs1;
    }
}

std::optional<Bytes> CardKey::sign(Pad pad, HashAlg hash, ByteView digest) const {
    const CSC_Profile& profile = m_card->GetProfile();
    if ((pad == Pad::ecdsaDer ? Pad::ecdsa : pad) != padding()) return {};
    if (!profile.IsHashAlgoSupported(static_cast<int>(hash))) {
        const bool knowsSha256 = profile.IsHashAlgoSupported(static_cast<int>(HashAlg::sha256));
        throw platform::KeyRefused(knowsSha256 ? onlySha256 : noDigest, "the card doesn't sign this digest");
    }
    const CardUse use(profile);
    const bool hadPin = !m_card->NeedsPIN();
    Bytes signature;
    const bool isSigned = useKey(*m_card, signature, [&] {
        return m_card->SignData(hash, digest, pad == Pad::pkcs1, signature) == SC_OK &&
               (m_certificate.empty() || platform::verify(m_certificate, padding(), hash, digest, signature));
    });
    if (!isSigned) {
        logger.error(hadPin ? "the card didn't sign" : "the card wants its PIN before it signs again");
        return {};
    }
    return pad == Pad::ecdsaDer ? platform::ssl::derEcdsa(signature) : signature;
}

std::optional<Bytes> CardKey::decrypt(ByteView cryptogram) const {
    const CardUse use(m_card->GetProfile());
    Bytes plain;
    if (!useKey(*m_card, plain, [&] { return m_card->RSADecrypt(cryptogram, plain) == SC_OK; })) return {};
    return plain;
}

}
