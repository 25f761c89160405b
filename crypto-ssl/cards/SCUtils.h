#pragma once

#include <string>

#include "platform/Bytes.h"

namespace CordelCryptoSSL {

// What applications want of a card without keeping it open. Each call reads the card anew, which takes its
// time.
class CSCUtils {
public:
    // Whether PINs may be typed on the reader's own keys. Heeds settings that have changed.
    static bool getPINPADSupport(int reader);

    static int GetNumCerts(int reader);
    static platform::Bytes GetX509(int reader, int slot);  // empty: there is none

    enum ChangeResult { changed = 1, refused = 0, noCard = -1, noKey = -2 };
    // PINs that are not given are asked for.
    static ChangeResult ChangePIN(int reader, int slot, const std::string& oldPin, const std::string& newPin);
};

}
