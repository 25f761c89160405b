#include "crypto-ssl/cards/SCUtils.h"

#include "crypto-ssl/cards/ConfigSC.h"
#include "crypto-ssl/cards/Reader.h"
#include "crypto-ssl/cards/ScmInterface.h"

namespace CordelCryptoSSL {

bool CSCUtils::getPINPADSupport(int reader) {
    config().keyboardPIN = ConfigSC().keyboardPIN;
    return !config().keyboardPIN && CReader().GetPINPADSupport(reader);
}

int CSCUtils::GetNumCerts(int reader) {
    const auto profile = CReader().GetSCProfile(reader);
    return profile ? static_cast<int>(profile->entries.size()) : 0;
}

Bytes CSCUtils::GetX509(int reader, int slot) {
    const auto profile = CReader().GetSCProfile(reader);
    auto certificate = profile ? profile->readCert(slot) : std::nullopt;
    return certificate ? std::move(certificate->data) : Bytes();
}

CSCUtils::ChangeResult CSCUtils::ChangePIN(int reader, int slot, const std::string& oldPin,
                                           const std::string& newPin) {
    auto profile = CReader().GetSCProfile(reader);
    if (!profile) return noCard;
    if (!profile->FindKeyEntry(slot)) return noKey;
    return CSCM_Interface(std::move(profile), slot).ChangePIN(oldPin, newPin) ? changed : refused;
}

}
