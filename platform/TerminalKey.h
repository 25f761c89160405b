#pragma once
// The RSA key of 1024 bits by which TCOS 3.0 cards know this installation. The settings name its file:
// "TerminalKey" below "Software\Vorlund\Minidriver", the user's before the machine's.

#include "platform/Ssl.h"

namespace platform {

ssl::Key terminalKey();   // null: none, or one of another kind
Bytes terminalModulus();  // its public half, 128 octets; the exponent is 65537. Empty: no key

}
