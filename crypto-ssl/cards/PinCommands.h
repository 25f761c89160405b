#pragma once

#include <string_view>

#include "crypto-ssl/cards/ProfileBase.h"

namespace CordelCryptoSSL {

// The commands of a card that carry a PIN, in the form in which its operating system wants it. The PIN's
// folder must be selected. What can't be a PIN of this card is refused without a command.
CardResult SCVerify(CSC_Profile_Base&, uint8_t reference, std::string_view pin);
CardResult SCChangeRef(CSC_Profile_Base&, uint8_t reference, std::string_view oldPin,
                       std::string_view newPin);
CardResult SCUnblockPin(CSC_Profile_Base&, uint8_t reference, std::string_view puk, std::string_view newPin);
CardResult SCUnblockPin2(CSC_Profile_Base&, uint8_t reference, std::string_view puk);  // keeps the PIN
bool unblocksWithoutNewPin(CardType);

// What a card says to a PIN.
CardResult returnResult(const CSC_Profile_Base&, uint16_t status);
CardResult changeResult(const CSC_Profile_Base&, uint16_t status);  // when it is to be changed

}
