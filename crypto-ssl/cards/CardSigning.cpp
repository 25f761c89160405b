#include "crypto-ssl/cards/CardSigning.h"

#include <algorithm>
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
    const CardType type = m_card.GetCardType();
    const unsigned end = m_card.pathEnd();
    const auto isOneOf = [type](std::initializer_list<CardType> types) {
        return std::ranges::find(types, type) != types.end();
    };
    // These know a key only by the folder or application in which it lies.
    if (end == Card::byAID) return m_card.SelectPath(m_keyPath, end);
    if (isOneOf({CardType::CardOS50, CardType::CardOS54})) {
        // The folder of a signature key is selected with its PIN, which the card forgets when it is selected
        // anew.
        const bool isSelected = m_keyPath == normalisePath(m_key.pinPath);
        return m_card.SelectPath(m_keyPath, end | (isSelected ? 0u : Card::force | Card::reselect));
    }
    // The others are told which key to use, and not every path leads to something that can be selected.
    const bool isKept =
        isOneOf({CardType::SetCos441, CardType::SetCos442, CardType::StarCos34, CardType::StarCos35});
    const unsigned how = end | (isKept ? 0u : Card::reselect);
    if (!m_card.SelectPath(m_keyPath, how) && isOneOf({CardType::CardOS43b, CardType::CardOS44}))
        m_card.SelectPath(m_keyPath, how | Card::force);
    return true;
}

void CardSigning::PostSigning() {
    const int kind = m_key.profileNumber;
    if (kind == 6 || kind == 8 || kind == 61) m_card.SCSelectMF();
}

}
