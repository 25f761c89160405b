/*
 * Answers single questions about readers, certificates and PINs, with a new CReader each time, so
 * that the answer fits the readers that are there now. What needs the card goes through
 * GetSCProfile, which gives the profile that others share, if there is one, or else reads the
 * card. Both PIN calls run through usePin, which turns their outcome into a PinResult. The object
 * itself keeps only its reader number and the recorded certificates; the settings below live in
 * config(), common to all objects.
 */
#include "crypto-ssl/cards/SCUtils.h"

#include "crypto-ssl/cards/ConfigSC.h"
#include "crypto-ssl/cards/Reader.h"
#include "crypto-ssl/cards/ScmInterface.h"

namespace CordelCryptoSSL {

int CSCUtils::GetNumReaders() {
    return CReader().GetNumReaders();
}

std::string CSCUtils::GetReaderName(int reader) {
    return CReader().GetReaderName(reader);
}

bool CSCUtils::getPINPADSupport(int reader) {
    // Stored in config() because CSCM_Interface looks there when it decides between keyboard and
    // pad. When PINs are to be typed on the keyboard, the reader isn't even asked.
    config().keyboardPIN = ConfigSC().keyboardPIN;
    return !config().keyboardPIN && CReader().GetPINPADSupport(reader);
}

int CSCUtils::GetNumCerts() const {
    const auto profile = CReader().GetSCProfile(m_reader);
    return profile ? static_cast<int>(profile->entries.size()) : 0;
}

int CSCUtils::GetCertIDs() {
    m_certificates.clear();
    const auto profile = CReader().GetSCProfile(m_reader);
    const int slots = profile ? static_cast<int>(profile->entries.size()) : 0;
    // Positions count only readable certificates: if slot 1 of 0 to 2 is unreadable, position 1
    // holds id "2", and the result is still 3.
    for (int slot = 0, position = 0; slot < slots; ++slot)
        if (auto certificate = profile->readCert(slot))
            m_certificates[position++] = {std::to_string(slot), certificate->label,
                                          std::move(certificate->data)};
    return slots;
}

Bytes CSCUtils::GetX509(int slot) {
    const auto profile = CReader().GetSCProfile(m_reader);
    const auto certificate = profile ? profile->readCert(slot) : std::nullopt;
    if (!certificate) return {};
    m_certificates[slot] = {std::to_string(slot), certificate->label, certificate->data};
    return certificate->data;
}

std::string CSCUtils::GetCertID(int position) const {
    const auto found = m_certificates.find(position);
    return found == m_certificates.end() ? "" : found->second.id;
}

// Finds the key, lets `work` try its PIN and explains a failure: noCard when the card went silent
// meanwhile, refused otherwise.
template <class Work>
CSCUtils::PinResult CSCUtils::usePin(std::optional<int> slot, Work work) const {
    if (m_reader == noReader) return refused;
    const auto read = [this] { return CReader().GetSCProfile(m_reader); };
    const auto profile = read();
    if (!profile) return noCard;
    if (!slot) slot = profile->FindSignatureKey();
    // Without this a slot that has no key would count as accepted, since VerifyPIN returns true
    // where there is no PIN to check.
    if (!profile->FindKeyEntry(*slot)) return noKey;
    CSCM_Interface card(profile, *slot, read);
    if (work(card)) return accepted;
    return card.wasGone() ? noCard : refused;
}

CSCUtils::PinResult CSCUtils::VerifyPIN(int slot, const std::string& pin) const {
    return usePin(slot, [&](CSCM_Interface& card) {
        return card.VerifyPIN(pin, [&] {
            // The profile is fetched from `card` at each attempt, as it may have been replaced
            // while the PIN was typed.
            card.GetProfile().card().startAnew();
            return card.GetProfile().card().takesPins();
        });
    });
}

CSCUtils::PinResult CSCUtils::ChangePIN(std::optional<int> slot, const std::string& oldPin,
                                        const std::string& newPin) const {
    return usePin(slot, [&](CSCM_Interface& card) { return card.ChangePIN(oldPin, newPin); });
}

void CSCUtils::SetIsService(bool isService) {
    config().isService = isService;
}

bool CSCUtils::GetIsService() {
    return config().isService;
}

void CSCUtils::SetUsePINDialogCallback(bool use) {
    config().usePINDialogCallback = use;
}

bool CSCUtils::GetUsePINDialogCallback() {
    return config().usePINDialogCallback;
}

void CSCUtils::SetPINDialogCallbackFunc(PINDialogCallback callback) {
    config().pinDialogCallback = callback;
}

CSCUtils::PINDialogCallback CSCUtils::GetPINDialogCallbackFunc() {
    return config().pinDialogCallback;
}

bool CSCUtils::SetLanguage(int language) {
    // Relies on English being the lowest and Swedish the highest language number.
    if (language < ConfigSC::English || language > ConfigSC::Swedish) return false;
    config().language = language;
    return true;
}

int CSCUtils::GetLanguage() {
    return config().language;
}

bool CSCUtils::InitLogging(const std::string& file, int level) {
    config().logFile = file;
    config().logLevel = level;
    return true;
}

void CSCUtils::SetLogLevel(int level) {
    config().logLevel = level;
}

int CSCUtils::GetLogLevel() {
    return config().logLevel;
}

}
