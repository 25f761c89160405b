#pragma once

#include <string>

#include "platform/Bytes.h"

namespace CordelCryptoSSL {

// The card operating systems by the numbers under which callers know them.
enum class CardType : int {
    none = 0,  // no card, or an unknown one
    TCOS20 = 1,
    TCOS30 = 2,
    Micardo21 = 3,
    CardOS43b = 4,
    StarCos30 = 5,
    SecCos5 = 6,
    SetCos441 = 7,
    CardOS401a = 8,  // recognised, but not supported
    StarCos32 = 9,
    SetCos442 = 10,  // no card is recognised as this one
    CardOS44 = 11,
    StarCos34 = 12,
    TCOS30V2 = 13,
    StarCos35 = 14,
    CardOS50 = 15,
    CardOS54 = 16,
    StarCos37DGN = 19,
    CardOS60 = 20,
    StarCos37DTrust = 21,
    TCOS30V3 = 22
};

constexpr bool isCardOS(CardType type) {
    return type == CardType::CardOS43b || type == CardType::CardOS44 || type == CardType::CardOS50 ||
           type == CardType::CardOS54 || type == CardType::CardOS60;
}

constexpr bool isStarCos32OrLater(CardType type) {
    return type == CardType::StarCos32 || type == CardType::StarCos34 || type == CardType::StarCos35 ||
           type == CardType::StarCos37DGN || type == CardType::StarCos37DTrust;
}

// How PINs stand in a command.
enum class PinForm {
    asTyped,
    filledUp,  // with zeros to eight octets
    format2    // the number of digits, two digits in an octet, filled up with F to eight octets
};

// What the path to a key or a PIN leads to.
enum class PathEnd { file, folder, application };

// How the cards of an operating system differ, apart from the files on them (Probe*.cpp) and the commands by
// which they sign (CardSigningCommands.cpp).
struct CardSystem {
    CardType type;
    const char* name;
    uint8_t shortestPin, longestPin;
    PinForm pinForm = PinForm::asTyped;
    PathEnd pathEnd = PathEnd::file;
};
const CardSystem& cardSystem(CardType);  // with usual values for those that aren't supported

const char* cardTypeName(CardType);  // "unknown smartcard" for those that aren't supported
bool isSupported(CardType);

// By the answer to reset.
CardType recogniseCard(platform::ByteView atr);

}
