#pragma once

#include <string>
#include <string_view>

#include "crypto-ssl/cards/ProfileBase.h"

namespace CordelCryptoSSL {

// Cards that talk only to someone who knows the access number printed on them (PACE).

// Opens the protected channel, in the reader where it can do that, else here. Before the first PIN. Without
// an access number the remembered one is taken; without any, a reader with keys asks for it, and otherwise
// the channel stays closed, which is no failure here: the card gets no PIN then.
bool InitPACE(CSC_Profile_Base&, std::string can);

// Whether the reader does it itself. `restricted`: and is one of those known to do it well.
bool IsPACEReader(const CSC_Profile_Base&, bool restricted = false);

// From the environment variable PACE_CANCACHE: "card number = CAN, ..."; empty: unknown card.
std::string GetCachedCAN(std::string_view cardNumber);

}
