#pragma once

#include <cstdint>

namespace CordelCryptoSSL {

// How an operation with a card ended.
enum CardResult : uint8_t {
    SC_OK = 0,
    SC_INITIAL_PIN = 4,        // the PIN must be changed first
    SC_PIN_NOT_USABLE = 5,     // blocked, or not set
    SC_CMD_COUNTERFAILED = 6,  // blocked: too many wrong tries
    SC_PINS_DIFFER = 7,        // the new PIN and its repetition; or the reader ended the entry
    SC_NOT_ALLOWED = 13,       // the card wants a PIN first
    SC_CMD_AUTH_FAILED = 14,
    SC_CMD_PACE_INIT_FAILED = 15,
    SC_CMD_FAILED = 255  // anything else
};

// Writes the result into the module log and hands it back.
CardResult LeaveWithResult(const char* operation, CardResult);

}
