#include "crypto-ssl/cards/CardSigning.h"

#include <utility>

#include "crypto-ssl/cards/DeviceAuthentication.h"

namespace CordelCryptoSSL {

using Card = CSC_Profile_Base;
using platform::HashAlg;

CardSigning::CardSigning(CSC_Profile_Base& card, const FCardKeyEntry& key)
    : m_card(card), m_key(key), m_keyPath(normalisePath(key.keyPath)) {}

CardResult CardSigning::SCSignData(HashAlg hash, ByteView digest, bool asPkcs1, Bytes& signature) {
    if (!prepare()) return SC_CMD_FAILED;
    return run(signingSteps(hash, digest, asPkcs1), signature);
}

CardResult CardSigning::SCDecipher(ByteView cryptogram, Bytes& plain) {
    if (!prepare()) return SC_CMD_FAILED;
    return run(decipheringSteps(cryptogram), plain);
}

bool CardSigning::prepare() {
    return PreSigning() && (m_card.channel || InitSM(m_card, m_keyPath));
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

// Selects the folder of the key. False: the card would use another one.
bool CardSigning::PreSigning() {
    unsigned how = Card::reselect;
    switch (m_card.GetCardType()) {
        // These know a key only by the folder or application in which it lies.
        case CardType::CardOS50:
        case CardType::CardOS54:
            // The folder of a signature key is selected with its PIN, which the card forgets when it is
            // selected anew.
            how = m_keyPath == normalisePath(m_key.pinPath) ? 0u : Card::force | Card::reselect;
            return m_card.SelectPath(m_keyPath, how | Card::lastIsDF);
        case CardType::CardOS60:
        case CardType::TCOS30V2:
        case CardType::TCOS30V3:
        case CardType::StarCos37DGN:
        case CardType::StarCos37DTrust:
            return m_card.SelectPath(m_keyPath, Card::byAID);

        // The others are told which key to use, and not every path leads to something that can be selected.
        case CardType::CardOS43b:
        case CardType::CardOS44:
            if (!m_card.SelectPath(m_keyPath, how)) m_card.SelectPath(m_keyPath, how | Card::force);
            return true;
        case CardType::SetCos441:
        case CardType::SetCos442:
        case CardType::StarCos35:
            how = 0;
            break;
        case CardType::StarCos34:
            how = Card::lastIsDF;
            break;
        default:
            break;
    }
    m_card.SelectPath(m_keyPath, how);
    return true;
}

void CardSigning::PostSigning() {
    const int kind = m_key.profileNumber;
    if (kind == 6 || kind == 8 || kind == 61) m_card.SCSelectMF();
}

}
