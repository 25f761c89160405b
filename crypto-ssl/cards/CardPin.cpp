/*
 * Verifies, changes and unblocks a PIN, which is typed on the computer or on the reader's keys.
 * Before the card gets the command, the folder of the PIN is selected where that matters, and a
 * change or unblocking first starts the card anew. CPIN_Interface shows the prompts, PinPad or the
 * SC functions deal with the card, and the outcome comes back as a CardResult. After Verify,
 * wasCancelled and isInDoubt tell more about that last attempt.
 */
#include "crypto-ssl/cards/CardPin.h"

#include <openssl/crypto.h>

#include "crypto-ssl/cards/ModuleTexts.h"
#include "crypto-ssl/cards/PinCommands.h"
#include "crypto-ssl/cards/PinDialog.h"
#include "crypto-ssl/cards/PinPad.h"

namespace CordelCryptoSSL {

namespace {

using Card = CSC_Profile_Base;

// Module texts
enum Prompt {
    verifyOnPad = 100,
    oldOnPad = 101,
    newOnPad = 103,
    repeatOnPad = 104,
    oldTyped = 106,
    newTyped = 107,
    repeatTyped = 108,
    pukTyped = 109,
    verifyTyped = 110
};

// An error within the card, or one that it can't name. Readers use the first group for what is typed on them.
bool isBreakdown(uint16_t status) {
    // The high octet decides: 0x6581 gives 0x65, a breakdown, while 0x63C2 gives 0x63 and isn't
    // one.
    const int group = status >> 8;
    return group == 0x64 || group == 0x65 || group == 0x6F;
}

}

CardPin::Secret::~Secret() {
    // OPENSSL_cleanse, unlike a plain memset, isn't optimised away for a string that is about to
    // die.
    OPENSSL_cleanse(data(), size());
}

CardPin::CardPin(CSC_Profile_Base& card, std::string path, uint8_t reference, std::string name, int role)
    : m_card(card), m_path(std::move(path)), m_reference(reference), m_name(std::move(name)), m_role(role) {}

bool CardPin::select() {
    const unsigned how = m_card.cardSubType == 52 && !m_card.pathEnd() ? Card::lastIsDF : m_card.pathEnd();
    // The second try forces the selection and leaves out byAID.
    return m_card.SelectPath(m_path, how) ||
           m_card.SelectPath(m_path, (how & ~unsigned{Card::byAID}) | Card::force);
}

bool CardPin::selectToChange() {
    if (!m_card.takesPins()) return false;
    // Where another program has left the card, a PIN with the same number may be a different one.
    m_card.startAnew();
    return select();
}

bool CardPin::ask(Secret& pin) const {
    CPIN_Interface dialog(m_card, CPIN_Interface::keyboard, m_role);
    auto typed = dialog.AskPIN(GetModuleText(verifyTyped, m_name));
    if (typed) pin.swap(*typed);
    return typed.has_value();
}

CardResult CardPin::askToChange(Secret& oldPin, Secret& newPin) const {
    return askFor(oldPin, oldTyped, &newPin);
}

CardResult CardPin::askFor(Secret& secret, int prompt, Secret* newPin) const {
    CPIN_Interface dialog(m_card, CPIN_Interface::keyboard, m_role, true);
    auto known = dialog.AskPIN(GetModuleText(prompt, m_name));
    if (!known) return SC_CMD_FAILED;
    secret.swap(*known);
    if (!newPin) return SC_OK;
    auto first = dialog.AskPIN(GetModuleText(newTyped, m_name));
    const auto second = first ? dialog.AskPIN(GetModuleText(repeatTyped, m_name)) : std::nullopt;
    if (!second) return SC_CMD_FAILED;
    // By now `secret` is already filled, but newPin stays as it was when the two entries differ.
    if (*first != *second) return SC_PINS_DIFFER;
    newPin->swap(*first);
    return SC_OK;
}

CardResult CardPin::Verify(std::string_view pin, bool onReader) {
    constexpr uint8_t local = 0x80;  // known only within its folder
    m_wasCancelled = m_isInDoubt = false;
    // Reference 0x81 has the local bit, so its folder must be selected first; 0x01 needs that just
    // on StarCos37DGN.
    const bool isLocal = (m_reference & local) || m_card.GetCardType() == CardType::StarCos37DGN;
    CardResult result = SC_CMD_FAILED;
    if (m_card.takesPins() && (!isLocal || select()) && !m_card.isSilent()) {
        result = onReader ? verifyOnReader() : SCVerify(m_card, m_reference, pin);
        // Set only once the command has been tried, so a failure before it leaves no doubt. On the
        // reader the groups of isBreakdown can come from the typing, so there only a silent card
        // counts.
        m_isInDoubt = m_card.isSilent() || (!onReader && isBreakdown(m_card.lastStatus()));
    }
    return LeaveWithResult("CSC_Profile_Base::Verify", result);
}

CardResult CardPin::verifyOnReader() {
    CPIN_Interface dialog(m_card, CPIN_Interface::pinPad, m_role);
    dialog.ShowPrompt(GetModuleText(verifyOnPad, m_name));
    const auto answer = PinPad(m_card).verify(m_path, m_reference, [&](uint8_t key) {
        if (key == PinPad::cancel) m_wasCancelled = true;
        dialog.OnKey(key);
    });
    return answer ? returnResult(m_card, answer->status) : SC_CMD_FAILED;
}

CardResult CardPin::ChangeRef(std::string_view oldPin, std::string_view newPin, bool onReader) {
    CardResult result = SC_CMD_FAILED;
    if (selectToChange())
        result = onReader ? changeOnReader() : SCChangeRef(m_card, m_reference, oldPin, newPin);
    return LeaveWithResult("CSC_Profile_Base::ChangeRef", result);
}

CardResult CardPin::changeOnReader() {
    PinPad pad(m_card);
    if (!pad.canModify()) return SC_CMD_FAILED;
    CPIN_Interface dialog(m_card, CPIN_Interface::pinPad, m_role, true);
    dialog.ShowPrompt(GetModuleText(oldOnPad, m_name));
    int entries = 0;
    const auto answer = pad.modify(m_path, m_reference, [&](uint8_t key) {
        if (key != PinPad::ok) return dialog.OnKey(key);
        // The first OK brings the prompt for the new PIN, the second the one for its repetition;
        // the third ends the entry and needs no further prompt.
        if (++entries == 3) return;
        dialog.ShowPrompt(GetModuleText(entries == 1 ? newOnPad : repeatOnPad, m_name));
        dialog.OnKey(PinPad::clear);
    });
    return answer ? changeResult(m_card, answer->status) : SC_CMD_FAILED;
}

CardResult CardPin::UnblockRef(std::string_view puk, std::string_view newPin) {
    const bool keepsPin = unblocksWithoutNewPin(m_card.GetCardType());
    Secret typedPuk, typedNew;
    CardResult result = SC_OK;
    // Typing comes before selectToChange, so that the time at the keyboard doesn't lie between the
    // selection and the command that relies on it.
    if (puk.empty() && (keepsPin || newPin.empty())) {
        result = askFor(typedPuk, pukTyped, keepsPin ? nullptr : &typedNew);
        // Both views now point into typedPuk and typedNew, which must live until the command is
        // done.
        puk = typedPuk;
        newPin = typedNew;
    }
    if (result == SC_OK && !selectToChange()) result = SC_CMD_FAILED;
    if (result == SC_OK)
        result = keepsPin ? SCUnblockPin2(m_card, m_reference, puk)
                          : SCUnblockPin(m_card, m_reference, puk, newPin);
    return LeaveWithResult("CSC_Profile_Base::UnblockRef", result);
}

}
