#pragma once

#include <memory>
#include <string_view>

#include "crypto-ssl/cards/ProfileBase.h"

namespace CordelCryptoSSL {

// TCOS 3.0 cards sign with their qualified keys only for a terminal whose key they know, and only in answer
// to a protected command.

// Makes card and terminal known to each other and sets the card's channel; nothing happens for keys that
// don't need it. False: the card refuses, or there is no terminal key.
bool InitSM(CSC_Profile_Base&, std::string_view keyPath);
bool NeedsSM(const CSC_Profile_Base&, std::string_view keyPath);

}
