/*
 * Takes one key of a card from its PIN to a signature or decryption. take() finds the key, its PIN
 * and the signing object in a profile. From then on the PIN's `verified` flag carries the state:
 * VerifyPIN and ChangePIN set it, use() demands it for SignData and RSADecrypt and clears it when
 * the card drops the PIN. PINs are typed outside the CardUse blocks, so the card may be reset
 * meanwhile; connectAgain() then changes to a newly read profile, if the certificate is still the
 * same.
 */
#include "crypto-ssl/cards/ScmInterface.h"

#include "crypto-ssl/cards/ConfigSC.h"
#include "crypto-ssl/cards/ModuleLog.h"
#include "crypto-ssl/cards/ModuleTexts.h"
#include "crypto-ssl/cards/Pace.h"
#include "crypto-ssl/cards/PinDialog.h"

namespace CordelCryptoSSL {

namespace {

using Params = FPINDialogCallBackParams;

// Module texts
enum Message { initialPinActive = 301, pinIsWrong, pinIsBlocked, cancelledOnPad = 305, cancelledTyped };

}

CSCM_Interface::CSCM_Interface(std::shared_ptr<CSC_Profile> profile, int slot, ReadCard readAgain)
    : m_slot(slot), m_readAgain(std::move(readAgain)) {
    take(std::move(profile));
}

// Key, PIN and signing object all come from the profile and must change together with it. A slot
// without a key leaves m_key and m_pin null, which makes HasKey() false.
void CSCM_Interface::take(std::shared_ptr<CSC_Profile> profile) {
    m_pProfile = std::move(profile);
    m_key = m_pProfile->FindKeyEntry(m_slot);
    m_pin = m_key ? m_pProfile->FindPinObject(m_key->pinPath, m_key->pinRef) : nullptr;
    if (m_key) m_signing.emplace(m_pProfile->card(), *m_key);
}

Bytes CSCM_Interface::GetCertificate() const {
    return m_pProfile->readCert(m_slot).value_or(CCertInfoSC()).data;
}

// If that is necessary. Another card may be there by now, and this isn't its PIN.
void CSCM_Interface::connectAgain(const Bytes& certificate) {
    // An empty certificate couldn't tell this card from another, so the old profile stays, and the
    // next command shows that the card is gone.
    if (!m_readAgain || certificate.empty() || m_pProfile->card().link()->isAlive()) return;
    auto profile = m_readAgain();
    const auto now = profile ? profile->readCert(m_slot) : std::nullopt;
    if (now && now->data == certificate) take(std::move(profile));
}

bool CSCM_Interface::IsReaderPACECapable() const {
    return IsPACECard() && IsPACEReader(m_pProfile->card());
}

bool CSCM_Interface::InitPACE(const std::string& accessNumber) {
    return !IsPACECard() || CordelCryptoSSL::InitPACE(m_pProfile->card(), accessNumber);
}

bool CSCM_Interface::hasPinPad() const {
    // The keys of these are not for PINs.
    return !m_pProfile->card().GetReaderSystemName().starts_with("ACS CCID USB Reader") &&
           m_pProfile->card().readerFeatures().hasPinPad();
}

// Callers check m_pin first. That covers m_key too, as take() finds a PIN only for a key.
CardPin CSCM_Interface::cardPin(const std::string& name) const {
    return {m_pProfile->card(), m_key->pinPath, m_key->pinRef, name, m_pin->role};
}

// Each round gets a PIN, has the card judge it in one CardUse and then reports. Only a wrong PIN
// that wasn't given by the caller can lead to another round.
bool CSCM_Interface::VerifyPIN(std::string_view pin, const std::function<bool()>& prepare) {
    if (!m_pin) return true;
    // With PACE the reader's own abilities decide, even if a PIN was given. Other cards use the
    // pad only when none was given and the keyboard isn't preferred.
    const bool mayUsePad = IsPACECard() ? IsReaderPACECapable() : !config().keyboardPIN && pin.empty();
    const bool onReader = mayUsePad && hasPinPad();
    const bool asks = pin.empty() && !onReader;
    // Read before the dialog, while the card is still known to be the right one, for
    // connectAgain() to compare.
    const Bytes certificate = asks ? GetCertificate() : Bytes();
    if (asks && IsPACECard()) {  // nobody types a PIN that the card wouldn't get
        // Ends with this block, so that others can use the card during the dialog. Hence `prepare`
        // runs again before the actual attempt.
        const CardUse use(*m_pProfile);
        const bool isReady = !prepare || prepare();
        m_wasGone = m_pProfile->card().isSilent();
        if (!isReady) return false;
    }

    CardResult result;
    bool again;
    do {
        again = false;
        result = SC_CMD_FAILED;
        CardPin::Secret typed;
        bool isCancelled = asks && !cardPin(m_pin->pinLabel).ask(typed);
        if (asks && !isCancelled) connectAgain(certificate);
        // Taken only now: connectAgain() may have replaced the profile, and a reference from
        // before would mean the old card.
        CSC_Profile_Base& card = m_pProfile->card();
        if (!isCancelled) {
            const CardUse use(*m_pProfile);
            // Cleared first, so that NeedsPIN() stays true if `prepare` refuses or the attempt
            // fails.
            m_pin->verified = false;
            const bool isReady = !prepare || prepare();
            CardPin known = cardPin(m_pin->pinLabel);
            if (isReady) result = known.Verify(pin.empty() ? typed : pin, onReader);
            m_pin->verified = result == SC_OK;
            m_wasGone = card.isSilent();
            m_isPinInDoubt = known.isInDoubt();
            if (!isReady) return false;
            isCancelled = known.wasCancelled();
        }
        // The order of the cases matters: a cancelled or unanswered attempt also leaves `result`
        // at SC_CMD_FAILED and would otherwise be shown as a wrong PIN.
        CPIN_Interface dialog(card, onReader ? CPIN_Interface::pinPad : CPIN_Interface::keyboard,
                              m_pin->role);
        if (isCancelled) {
            dialog.ShowError(Params::cancelled, GetModuleText(onReader ? cancelledOnPad : cancelledTyped));
        } else if (m_wasGone) {
            // Nobody has judged the PIN.
        } else if (result == SC_INITIAL_PIN) {
            dialog.ShowError(Params::initialPin, GetModuleText(initialPinActive));
        } else if (!pin.empty()) {
            // The caller knows which PIN that was, and tells.
        } else if (result == SC_PIN_NOT_USABLE || result == SC_CMD_COUNTERFAILED) {
            dialog.ShowError(Params::blockedPin, GetModuleText(pinIsBlocked));
        } else if (result != SC_OK && result != SC_NOT_ALLOWED) {
            again = dialog.ShowError(Params::wrongPin, GetModuleText(pinIsWrong));
        }
    } while (again);
    return result == SC_OK;
}

bool CSCM_Interface::ChangePIN(std::string_view oldPin, std::string_view newPin) {
    if (config().isService || !m_pin || !m_pProfile->card().takesPins()) return false;
    // The reader would speak past a protected channel.
    const bool onReader = !IsPACECard() && !config().keyboardPIN && oldPin.empty() && newPin.empty() &&
                          m_pProfile->card().readerFeatures().hasPinPad();

    // Declared out here because oldPin and newPin become views of them and are still read by
    // ChangeRef after the dialog's block.
    CardPin::Secret typedOld, typedNew;
    CardResult result = SC_OK;
    if (!onReader && oldPin.empty() && newPin.empty()) {
        const Bytes certificate = GetCertificate();
        // If this doesn't give SC_OK, the card gets no command, and the PIN's `verified` flag
        // stays as it was.
        result = cardPin(m_key->pinName).askToChange(typedOld, typedNew);
        oldPin = typedOld;
        newPin = typedNew;
        if (!IsPACECard()) connectAgain(certificate);  // a channel would be gone
    }
    CSC_Profile_Base& card = m_pProfile->card();
    if (result == SC_OK) {
        const CardUse use(*m_pProfile);
        result = cardPin(m_key->pinName).ChangeRef(oldPin, newPin, onReader);
        // The new PIN counts as verified after a change; after a failure it has to be verified
        // again, even if it was before.
        m_pin->verified = result == SC_OK;
        m_wasGone = card.isSilent();
    }
    const bool isBlocked = result == SC_PIN_NOT_USABLE || result == SC_CMD_COUNTERFAILED;
    if (!m_wasGone && (isBlocked || result == SC_PINS_DIFFER || result == SC_CMD_FAILED))
        CPIN_Interface(card, CPIN_Interface::keyboard, m_pin->role, true)
            .ShowError(isBlocked ? Params::blockedPin : Params::noError,  // no question whether to try again
                       GetModuleText(isBlocked ? pinIsBlocked : pinIsWrong));
    return result == SC_OK;
}

bool CSCM_Interface::NeedsPIN() const {
    return !m_pin || !m_pin->verified;
}

// Runs a key operation in one turn, and only with a verified PIN; otherwise the card isn't
// bothered.
template <class Work>
CardResult CSCM_Interface::use(Work work) {
    if (NeedsPIN()) return SC_CMD_FAILED;
    const CardTurn turn(m_pProfile->card().link());
    const CardResult result = work();
    if (m_key->singleSign) WriteModuleLog(3, "singleSign Card found. Reseting PIN status.");
    // Cards also forget a PIN when another of their keys is used meanwhile.
    if (m_key->singleSign || result == SC_NOT_ALLOWED) m_pin->verified = false;
    return result;
}

CardResult CSCM_Interface::SignData(platform::HashAlg hash, ByteView digest, bool asPkcs1, Bytes& signature) {
    // A SHA-256 digest must have 32 octets; one of 20 is turned down before it can use up the PIN
    // of a singleSign key.
    if (digest.size() != platform::digestSize(hash)) return SC_CMD_FAILED;
    return use([&] { return m_signing->SCSignData(hash, digest, asPkcs1, signature); });
}

CardResult CSCM_Interface::RSADecrypt(ByteView cryptogram, Bytes& plain) {
    return use([&] { return m_signing->SCDecipher(cryptogram, plain); });
}

}
