#include "crypto-ssl/cards/CardSigning.h"

#include <utility>

#include "crypto-ssl/cards/DeviceAuthentication.h"

namespace CordelCryptoSSL {

using Card = CSC_Profile_Base;
using platform::HashAlg;

CardSigning::CardSigning(CSC_Profile_Base& card, const FCardKeyEntry& key)
    : m_card(card), m_key(key), m_keyPath(normalisePath(key.keyPath)) {}

CardResult CardSigning::SCSignData(HashAlg hash, ByteView digest, bool asPkcs1, Bytes& signature) {
    PreSigning();
    if (!m_card.channel && !InitSM(m_card, m_keyPath)) return SC_CMD_FAILED;
    return run(signingSteps(hash, digest, asPkcs1), signature);
}

CardResult CardSigning::SCDecipher(ByteView cryptogram, Bytes& plain) {
    PreSigning();
    if (!m_card.channel && !InitSM(m_card, m_keyPath)) return SC_CMD_FAILED;
    return run(decipheringSteps(cryptogram), plain);
}

CardResult CardSigning::run(Steps steps, Bytes& result) {
    if (steps.empty()) return SC_CMD_FAILED;
    const CardType type = m_card.GetCardType();
    const bool keepsEnvironment = type == CardType::StarCos34 || type == CardType::StarCos35;
    const Bytes environment = keepsEnvironment ? steps.front().apdu.encode() : Bytes();
    if (keepsEnvironment && environment == std::exchange(m_card.environment, {})) steps.erase(steps.begin());

    std::optional<Answer> answer;
    for (const Step& step : steps) {
        answer =
            step.rule == Step::protectedOne ? m_card.SendProtected(step.apdu) : m_card.SendToCard(step.apdu);
        if (!answer || (!answer->ok() && step.rule != Step::tried)) break;
    }
    const bool isDone = answer && answer->ok() && !answer->data.empty();
    if (isDone) {
        m_card.environment = environment;
        result = std::move(answer->data);
    }
    PostSigning();
    if (isDone) return SC_OK;
    const uint16_t status = answer ? answer->status : 0;
    const bool isForbidden = status == 0x6982 || (status == 0x6A88 && isCardOS(type)) ||
                             (status == 0x6985 && type == CardType::StarCos34);
    return isForbidden ? SC_NOT_ALLOWED : SC_CMD_FAILED;
}

// Selects the folder of the key. Not every path leads to something that can be selected; then the card finds
// the key by its reference.
void CardSigning::PreSigning() {
    const int kind = m_key.profileNumber;
    unsigned how = Card::reselect;
    switch (m_card.GetCardType()) {
        case CardType::CardOS43b:
        case CardType::CardOS44:
            if (!m_card.SelectPath(m_keyPath, how)) m_card.SelectPath(m_keyPath, how | Card::force);
            return;
        case CardType::SetCos441:
        case CardType::SetCos442:
        case CardType::StarCos35:
            how = 0;
            break;
        case CardType::StarCos32:
            break;
        case CardType::StarCos34:
            how = Card::lastIsDF;
            break;
        case CardType::StarCos37DGN:
        case CardType::StarCos37DTrust:
            how = Card::byAID;
            break;
        default:
            if (kind == 20) return;
            if (kind == 75 || kind == 100 || kind == 101) how |= Card::byAID;
            // Selected with the PIN, which another selection might forget.
            if (kind == 15) how |= m_keyPath == "3F001FFF" ? Card::byAID : Card::force | Card::lastIsDF;
            if (kind == 16) how |= m_keyPath == "3F000101" ? Card::byAID : Card::force | Card::lastIsDF;
    }
    m_card.SelectPath(m_keyPath, how);
}

void CardSigning::PostSigning() {
    const int kind = m_key.profileNumber;
    if (kind == 6 || kind == 8 || kind == 61) m_card.SCSelectMF();
}

}
