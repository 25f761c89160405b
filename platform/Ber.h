#pragma once
// Steps through BER and DER without copying. For the files of this folder only; the library `der` above has
// the full set.

#include <optional>

#include "platform/Bytes.h"

namespace platform::ber {

constexpr uint8_t integer = 0x02, octetString = 0x04, oidTag = 0x06, octetStringInPieces = 0x24,
                  sequence = 0x30, set = 0x31, context0 = 0xA0, context1 = 0xA1, context2 = 0xA2,
                  plainContext0 = 0x80;

struct Element {
    uint8_t tag = 0;
    ByteView whole, content;
};

// Walks over BER elements that stand side by side. Anything malformed reads as the end.
class Walk {
public:
    explicit Walk(ByteView data, int depth = 0) : rest_(data), depth_(depth) {}

    uint8_t tag() const { return rest_.empty() ? 0 : rest_[0]; }
    std::optional<Element> next();
    // The next element if it has this tag, else nothing, and the walk stays where it is.
    std::optional<Element> next(uint8_t tag) { return this->tag() == tag ? next() : std::nullopt; }

private:
    ByteView rest_;
    int depth_;
};

}
