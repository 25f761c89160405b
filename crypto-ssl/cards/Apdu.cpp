/*
 * Turns a command into the octets that go to the card.
 */
#include "crypto-ssl/cards/Apdu.h"

namespace CordelCryptoSSL {

platform::Bytes Apdu::encode() const {
    const bool isExtended = lengths == extendedLengths;
    if (data.size() > (isExtended ? 0xFFFFu : 0xFFu)) return {};

    platform::Bytes command{cla, ins, p1, p2};
    const auto addLength = [&](size_t length) {
        if (isExtended) command.push_back(static_cast<uint8_t>(length >> 8));
        command.push_back(static_cast<uint8_t>(length));
    };
    // This zero marks the extended form: three octets of data and le 0 give header, 00, 00 03,
    // data, 00 00.
    if (isExtended) command.push_back(0);
    if (!data.empty()) addLength(data.size());
    command.insert(command.end(), data.begin(), data.end());
    if (le) addLength(*le);
    return command;
}

}
