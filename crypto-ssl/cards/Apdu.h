#pragma once

#include <optional>

#include "platform/Bytes.h"

namespace CordelCryptoSSL {

// A command to a card:
//
//     Apdu{0x00, 0x22, 0x41, 0xB6, {0x84, 0x01, keyReference}}           header, Lc, data
//     Apdu{0x00, 0x2A, 0x9E, 0x9A, digest, 0}                            header, Lc, data, Le
//     Apdu{0x00, 0x2A, 0x9E, 0x9A, digest, 0, Apdu::extendedLengths}     header, 00, Lc, data, Le in two
//     octets Apdu{0x00, 0xCA, 0x01, 0x81, {}, 0}                                header, Le
struct Apdu {
    enum Lengths { shortLengths, extendedLengths };

    uint8_t cla = 0, ins = 0, p1 = 0, p2 = 0;
    platform::Bytes data = {};
    std::optional<uint16_t> le = {};  // 0: as much as there is
    Lengths lengths = shortLengths;

    // Empty when the data doesn't fit into this kind of command.
    platform::Bytes encode() const;
    // Carries a PIN, PUK or the like, which no log may show.
    bool isSecret() const { return ins == 0x20 || ins == 0x24 || ins == 0x2C; }
    bool isAnswerSecret() const { return ins == 0x2A && p1 == 0x80; }  // what was encrypted
};

struct Answer {
    platform::Bytes data;
    uint16_t status = 0;  // SW1 SW2

    bool ok() const { return status == 0x9000; }
};

}
