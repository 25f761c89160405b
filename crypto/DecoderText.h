#pragma once

// What the decoders of extensions and attributes have in common.

#include <string>

#include "der/Asn1.h"

namespace CordelCrypto {

// A cursor on the same element whose walk can't leave it.
inline CASN1::Cursor within(const CASN1::Cursor& c) {
    return CASN1::Cursor(c.element());
}

// The first element inside, if the cursor stands on one of this type; else none.
inline CASN1::Cursor child(const CASN1::Cursor& c, int tag) {
    if (!c || c.tag() != tag) return {};
    auto first = within(c);
    first.into();
    return first;
}

// Texts with commas between them.
class TextList {
public:
    void add(const std::string& item) {
        text_ += (empty_ ? "" : ", ") + item;
        empty_ = false;
    }
    void extendLast(const std::string& more) { text_ += more; }
    bool empty() const { return empty_; }
    const std::string& text() const { return text_; }

private:
    std::string text_;
    bool empty_ = true;
};

// A sum of money: the amount times 10 to the power of the exponent, with at least so many decimals. Both are
// INTEGERs; the exponent may be negative.
std::string moneyText(const CASN1::Cursor& amount, const CASN1::Cursor& exponent, int decimals);

}
