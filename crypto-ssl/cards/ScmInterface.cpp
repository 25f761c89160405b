#include "crypto-ssl/cards/ScmInterface.h"

#include "crypto-ssl/cards/CardPin.h"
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

CSCM_Interface::CSCM_Interface(std::shared_ptr<CSC_Profile> profile, int slot)
    : m_pProfile(std::move(profile)),
      m_key(m_pProfile->FindKeyEntry(slot)),
      m_pin(m_key ? m_pProfile->FindPinObject(m_key->pinPath, m_key->pinRef) : nullptr) {
    if (m_key) m_signing.emplace(m_pProfile->card(), *m_key);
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

bool CSCM_Interface::VerifyPIN(std::string_view pin, const std::function<bool()>& prepare) {
    if (!m_pin) return true;
    CSC_Profile_Base& card = m_pProfile->card();
    const bool mayUsePad = IsPACECard() ? IsReaderPACECapable() : !config().keyboardPIN && pin.empty();
    const bool onReader = mayUsePad && hasPinPad();

    CardPin cardPin(card, m_key->pinPath, m_key->pinRef, m_pin->pinLabel, m_pin->role);
    CardResult result;
    bool again;
    do {
        again = false;
        result = SC_CMD_FAILED;
        CardPin::Secret typed;
        bool isCancelled = pin.empty() && !onReader && !cardPin.ask(typed);
        if (!isCancelled) {
            const CardUse use(*m_pProfile);
            m_pin->verified = false;
            const bool isReady = !prepare || prepare();
            if (isReady) result = cardPin.Verify(pin.empty() ? typed : pin, onReader);
            m_pin->verified = result == SC_OK;
            m_wasGone = card.isSilent();
            if (!isReady) return false;
            isCancelled = cardPin.wasCancelled();
        }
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
    if (config().isService || !m_pin) return false;
    CSC_Profile_Base& card = m_pProfile->card();
    // The reader would speak past a protected channel.
    const bool onReader = !IsPACECard() && !config().keyboardPIN && oldPin.empty() && newPin.empty() &&
                          card.readerFeatures().hasPinPad();

    CardPin cardPin(card, m_key->pinPath, m_key->pinRef, m_key->pinName, m_pin->role);
    CardPin::Secret typedOld, typedNew;
    CardResult result = SC_OK;
    if (!onReader && oldPin.empty() && newPin.empty()) {
        result = cardPin.askToChange(typedOld, typedNew);
        oldPin = typedOld;
        newPin = typedNew;
    }
    if (result == SC_OK) {
        const CardUse use(*m_pProfile);
        result = cardPin.ChangeRef(oldPin, newPin, onReader);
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
    if (digest.size() != platform::digestSize(hash)) return SC_CMD_FAILED;
    return use([&] { return m_signing->SCSignData(hash, digest, asPkcs1, signature); });
}

CardResult CSCM_Interface::RSADecrypt(ByteView cryptogram, Bytes& plain) {
    return use([&] { return m_signing->SCDecipher(cryptogram, plain); });
}

}
