#pragma once

#include <cstdint>

#include "crypto-ssl/cards/CardService.h"

namespace CordelCryptoSSL {

// What a reader can do itself (PC/SC part 10). Each is the code of its request, 0 where the reader lacks it.
struct CSC_Pcsc {
    uint32_t verifyStart = 0, verifyFinish = 0, modifyStart = 0, modifyFinish = 0, keyPressed = 0,
             verifyDirect = 0, modifyDirect = 0, executePace = 0;

    CSC_Pcsc() = default;
    explicit CSC_Pcsc(CardLink&);

    bool hasPinPad() const { return verifyDirect || modifyDirect || verifyStart || modifyStart; }
    bool hasPACE() const { return executePace; }
};

}
