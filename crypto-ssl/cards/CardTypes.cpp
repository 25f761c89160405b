/*
 * Recognises a card by its answer to reset and tells what is particular to its operating system.
 * recogniseCard() writes the answer as hex text and compares it with one table of patterns; the
 * type it finds is the key to a second table, in which cardSystem() looks up PIN lengths, PIN form
 * and path end. The tables are independent: a type with a pattern but no system is recognised yet
 * unsupported, so a new card usually needs a row in both.
 */
#include "crypto-ssl/cards/CardTypes.h"

#include <algorithm>
#include <string_view>

#include "der/TokHelp.h"

namespace CordelCryptoSSL {

namespace {

// clang-format off
constexpr CardSystem systems[] = {
    {CardType::TCOS20, "TCOS 2.0", 4, 8},
    {CardType::TCOS30, "TCOS 3.0", 4, 8},
    {CardType::Micardo21, "Micardo 2.1", 6, 8},
    {CardType::CardOS43b, "CardOS 4.3b", 8, 15},
    {CardType::StarCos30, "Starcos 3.0", 6, 8, PinForm::format2},
    {CardType::SecCos5, "Seccos", 6, 12},
    {CardType::SetCos441, "Setcos", 4, 8},
    {CardType::StarCos32, "Starcos 3.2", 6, 12, PinForm::format2},
    {CardType::SetCos442, "Setcos 4.4.2", 6, 8, PinForm::filledUp},
    {CardType::CardOS44, "CardOS 4.4", 8, 15},
    {CardType::StarCos34, "Starcos 3.4", 6, 12, PinForm::format2, PathEnd::folder},
    {CardType::TCOS30V2, "TCOS 3.0 V2", 4, 8, PinForm::asTyped, PathEnd::application},
    {CardType::StarCos35, "Starcos 3.5", 6, 12, PinForm::format2},
    {CardType::CardOS50, "CardOS 5.0", 6, 12, PinForm::asTyped, PathEnd::folder},
    {CardType::CardOS54, "CardOS 5.4", 6, 12, PinForm::asTyped, PathEnd::folder},
    {CardType::StarCos37DGN, "Starcos 3.7 DGN", 6, 12, PinForm::format2, PathEnd::application},
    {CardType::CardOS60, "CardOS 6.0", 6, 12, PinForm::asTyped, PathEnd::application},
    {CardType::StarCos37DTrust, "Starcos 3.7 D-Trust", 6, 12, PinForm::asTyped, PathEnd::application},
    {CardType::TCOS30V3, "TCOS 3.0 V3", 4, 8, PinForm::asTyped, PathEnd::application},
};
// clang-format on
constexpr CardSystem unknownSystem{CardType::none, "unknown smartcard", 4, 8};

struct Atr {
    CardType type;
    std::string_view digits;  // a question mark stands for any
};

// clang-format off
constexpr Atr atrs[] = {  // the first that fits counts
    {CardType::TCOS20, "3b ba 96 00 81 31 86 5d 00 64 05 ?? 02 03 31 80 90 00 ??"},
    {CardType::TCOS30, "3b bf 96 00 81 31 fe 5d 00 64 04 11 03 01 31 c0 73 f7 01 d0 00 90 00 7d"},
    {CardType::Micardo21, "3b ff ?? 00 ff 80 b1 fe 45 1f 03 00 68 d2 76 00 00 28 ff 05 1e 31 80 00 90 00 ??"},
    {CardType::Micardo21, "3b 6f 00 ff 00 68 d2 76 00 00 28 ff 05 1e 31 80 00 90 00"},
    {CardType::CardOS43b, "3b f2 18 00 02 c1 0a 31 fe 58 c8 08 74"},
    {CardType::CardOS43b, "3b fa 18 00 02 c1 0a 31 fe 58 4b 53 77 69 73 73 53 69 67 6e 89"},
    {CardType::StarCos30, "3b bb 18 00 c0 10 31 fe 45 80 67 04 12 b0 03 04 00 10 81 05 2b"},
    {CardType::SecCos5, "3b ff ?? 00 ff 81 31 fe 45 65 63 ?? ?? ?? ?? ?? ?? ?? ?? ?? ?? ?? ?? ?? ??"},
    {CardType::SetCos441, "3b 9f ?? 80 1f c3 00 68 1? 44 05 01 46 49 53 45 31 c8 ?? 90 00 ??"},
    {CardType::CardOS401a, "3b f2 98 00 ff c1 10 31 fe 55 c8 ?? ??"},
    {CardType::StarCos32, "3b 9f 96 81 b1 fe 45 1f 07 00 64 05 1e b2 ?? 31 b0 73 96 21 ?? ?? 90 00 ??"},
    {CardType::StarCos34, "3b d8 18 ff 81 b1 fe 45 1f 03 80 64 04 1a b4 03 81 05 61"},
    {CardType::TCOS30V2, "3b 9f 96 81 31 fe 9d 00 64 05 a0 03 04 31 c0 73 f7 01 d0 00 90 00 28"},
    {CardType::StarCos35, "3b d? 96 ff 81 31 fe 45 80 5? ?? ?? ?? ?? ?? ?? ?? ?? ?? ?? ?? ?? ?? ??"},
    {CardType::CardOS44, "3b d2 18 02 c1 0a 31 fe 58 c8 0d 51"},
    {CardType::CardOS44, "3b da 18 02 c1 0a 31 fe 58 4b 53 77 69 73 73 53 69 67 6e a9"},
    {CardType::StarCos35, "3b d9 96 ff 81 31 fe 45 80 31 b8 73 86 01 e0 81 05 22"},
    {CardType::CardOS50, "3b d2 18 00 81 31 fe 58 c9 01 14"},
    {CardType::CardOS54, "3b d2 18 00 81 31 fe 58 c9 04 11"},
    {CardType::StarCos37DGN, "3b d3 96 ff 81 b1 fe 45 1f 07 80 81 05 2d"},
    {CardType::CardOS60, "3b d2 18 00 81 31 fe 58 cb 01 16"},
    {CardType::StarCos37DTrust, "3b da 96 ff 81 b1 fe 45 1f 07 80 58 44 54 52 20 56 31 2e 31 e2"},
    {CardType::TCOS30V3, "3b 9f 97 81 31 fe 5d 00 64 04 20 01 c2 31 f8 73 f4 01 e0 00 90 00 a7"},
};
// clang-format on

bool fits(std::string_view pattern, std::string_view digits) {
    // Patterns are written with spaces and the answer comes with colons, so a space has to match a
    // colon: "68 1?" fits "68:1f" but not "68:2f". Texts of different length are never equal, so
    // an answer that is longer than the pattern doesn't fit, even if it begins the same way.
    return std::ranges::equal(pattern, digits, [](char wanted, char digit) {
        return wanted == '?' || wanted == digit || (wanted == ' ' && digit == ':');
    });
}

}

const CardSystem& cardSystem(CardType type) {
    // The reference handed out points into the constant table or to unknownSystem, so it stays
    // valid for the whole run. Types without a row get PIN lengths from 4 to 8 and the default
    // form.
    const CardSystem* found = std::ranges::find(systems, type, &CardSystem::type);
    return found == std::end(systems) ? unknownSystem : *found;
}

const char* cardTypeName(CardType type) {
    return cardSystem(type).name;
}

bool isSupported(CardType type) {
    // Compares addresses, not contents, and so relies on cardSystem() returning the one
    // unknownSystem and no copy of it.
    return &cardSystem(type) != &unknownSystem;
}

CardType recogniseCard(platform::ByteView atr) {
    const std::string digits = CTokHelp::binToHexColon(atr);
    // Searches from the top, so where two patterns could fit the same answer, the narrower one has
    // to stand first.
    const Atr* found = std::ranges::find_if(atrs, [&](const Atr& row) { return fits(row.digits, digits); });
    return found == std::end(atrs) ? CardType::none : found->type;
}

}
