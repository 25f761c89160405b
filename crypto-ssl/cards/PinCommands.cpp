/*
 * Builds the commands that verify, change and unblock a PIN, and turns the card's status into a
 * CardResult. Each command passes through append(), which lays the PIN out as the card type wants
 * it, and then through send(), which transmits it, wipes the data and has the status read.
 * Changing and unblocking with a new PIN share replacePin(). A PIN refused beforehand gives
 * SC_CMD_FAILED, just as a failed transmission does, so callers can't tell the two apart by the
 * result.
 */
#include "crypto-ssl/cards/PinCommands.h"

#include <openssl/crypto.h>

#include <algorithm>

#include "crypto-ssl/cards/ModuleLog.h"

namespace CordelCryptoSSL {

namespace {

constexpr size_t longestPin = 16;

// The same to check a PIN and to change it: a change in another form would cost a try.
PinForm formOf(CardType type, uint8_t reference) {
    return type == CardType::SecCos5 && reference == 0x81 ? PinForm::format2 : cardSystem(type).pinForm;
}

// False: no card has such a PIN in this form, so it must not cost one of its tries.
bool append(Bytes& data, std::string_view pin, PinForm form) {
    if (pin.empty() || pin.size() > longestPin) return false;
    const size_t start = data.size();
    if (form != PinForm::format2) {
        data.insert(data.end(), pin.begin(), pin.end());
        // Fills up with zero octets: "1234" becomes 31 32 33 34 00 00 00 00.
        if (form == PinForm::filledUp) data.resize(start + 8);
        return true;
    }
    // Eight octets less the one for the length leave room for 14 digits, two in each.
    if (pin.size() > 14 || !std::ranges::all_of(pin, [](char c) { return c >= '0' && c <= '9'; }))
        return false;
    // "12345" becomes 25 12 34 5F FF FF FF FF: the length in the low half of the first octet, then
    // the digits, then F.
    data.resize(start + 8, 0xFF);
    data[start] = static_cast<uint8_t>(0x20 | pin.size());
    for (size_t i = 0; i < pin.size(); ++i) {
        const int digit = pin[i] - '0';
        // An even place sets the high half and leaves F in the low one, which the next digit
        // replaces. So an odd number of digits ends with F by itself.
        data[start + 1 + i / 2] =
            static_cast<uint8_t>(i % 2 ? (data[start + 1 + i / 2] & 0xF0) | digit : digit << 4 | 0x0F);
    }
    return true;
}

constexpr uint8_t change = 0x24;

CardResult send(CSC_Profile_Base& card, Apdu&& apdu) {
    const bool isProtected = card.GetCardType() == CardType::CardOS60;
    const auto answer = isProtected ? card.SendProtected(apdu) : card.SendToCard(apdu);
    // Comes before the answer is looked at, so that the PIN is wiped after a failed transmission
    // too.
    OPENSSL_cleanse(apdu.data.data(), apdu.data.size());
    if (!answer) return SC_CMD_FAILED;
    return apdu.ins == change ? changeResult(card, answer->status) : returnResult(card, answer->status);
}

// A secret that the card knows and a PIN that is to take the place of the old one.
CardResult replacePin(CSC_Profile_Base& card, uint8_t ins, uint8_t reference, std::string_view secret,
                      std::string_view newPin) {
    const CardType type = card.GetCardType();
    auto [min, max] = card.GetPinLength();
    // For a change these cards take a new PIN one shorter than GetPinLength() says: with a least
    // length of 6, five characters pass. PinPad::modify() makes the same allowance, so keep the
    // two alike.
    if (ins == change && (type == CardType::StarCos30 || isStarCos32OrLater(type))) --min;
    if (newPin.size() < min || newPin.size() > max) return SC_CMD_FAILED;
    // Some want another form for unblocking.
    const PinForm form = ins == change              ? formOf(type, reference)
                         : isStarCos32OrLater(type) ? PinForm::format2
                                                    : PinForm::asTyped;
    Apdu apdu{0x00, ins, 0x00, reference};
    // The secret and the new PIN follow each other without a separator. In format 2 that makes 16
    // octets, the first eight for the secret.
    if (!append(apdu.data, secret, form) || !append(apdu.data, newPin, form)) return SC_CMD_FAILED;
    return send(card, std::move(apdu));
}

}

CardResult SCVerify(CSC_Profile_Base& card, uint8_t reference, std::string_view pin) {
    Apdu apdu{0x00, 0x20, 0x00, reference};
    if (!append(apdu.data, pin, formOf(card.GetCardType(), reference))) return SC_CMD_FAILED;
    return send(card, std::move(apdu));
}

CardResult SCChangeRef(CSC_Profile_Base& card, uint8_t reference, std::string_view oldPin,
                       std::string_view newPin) {
    return replacePin(card, 0x24, reference, oldPin, newPin);
}

CardResult SCUnblockPin(CSC_Profile_Base& card, uint8_t reference, std::string_view puk,
                        std::string_view newPin) {
    return replacePin(card, 0x2C, reference, puk, newPin);
}

bool unblocksWithoutNewPin(CardType type) {
    return isStarCos32OrLater(type) && type != CardType::StarCos32;
}

CardResult SCUnblockPin2(CSC_Profile_Base& card, uint8_t reference, std::string_view puk) {
    const bool isStarCos = unblocksWithoutNewPin(card.GetCardType());
    // P1 is 1 for the StarCos types that unblock without a new PIN, and 0 for the others. In both
    // cases the data holds nothing but the PUK.
    Apdu apdu{0x00, 0x2C, static_cast<uint8_t>(isStarCos), reference};
    if (!append(apdu.data, puk, isStarCos ? PinForm::format2 : PinForm::asTyped)) return SC_CMD_FAILED;
    return send(card, std::move(apdu));
}

CardResult returnResult(const CSC_Profile_Base& card, uint16_t status) {
    const CardType type = card.GetCardType();
    // CardOS has its own table: here 6300 means a wrong PIN, and the 640x values come from an
    // entry on the reader.
    if (isCardOS(type)) {
        switch (status) {
            case 0x9000:
                return SC_OK;
            case 0x6300:
                return SC_CMD_AUTH_FAILED;
            case 0x6983:
                return SC_CMD_COUNTERFAILED;
            case 0x6401:  // the reader says: cancelled,
            case 0x6402:  // the repetition differs,
            case 0x6403:  // too short or too long
                return SC_PINS_DIFFER;
            default:
                return SC_CMD_FAILED;
        }
    }
    // 63C2, for example, logs two tries left. The switch has no case for these values, so the
    // result is SC_CMD_FAILED.
    if ((status & 0xFFF0) == 0x63C0) WriteModuleLog(1, "tries left: ", status & 0x0F);
    switch (status) {
        case 0x9000:
            return SC_OK;
        case 0x6985:
            return SC_INITIAL_PIN;
        case 0x6984:
            return SC_PIN_NOT_USABLE;
        case 0x6983:
            return SC_CMD_COUNTERFAILED;
        case 0x6300:
            return isStarCos32OrLater(type) ? SC_CMD_FAILED : SC_PIN_NOT_USABLE;
        case 0x6982:
            return unblocksWithoutNewPin(type) ? SC_NOT_ALLOWED : SC_CMD_FAILED;
        default:
            return SC_CMD_FAILED;
    }
}

// After a change, 6300 from these two types is an ordinary failure, so it is caught before
// returnResult() could report a PIN that isn't usable. Any other status is read as usual.
CardResult changeResult(const CSC_Profile_Base& card, uint16_t status) {
    constexpr uint16_t wrongPin = 0x6300;
    const CardType type = card.GetCardType();
    const bool meansWrong = type == CardType::StarCos30 || type == CardType::SecCos5;
    return status == wrongPin && meansWrong ? SC_CMD_FAILED : returnResult(card, status);
}

}
