#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Numbers and references in PDF text, read and written without the locale.
namespace numbers {
constexpr std::string_view Space{" \t\n\v\f\r\0", 7};
// White space as it stands in front of numbers and between values, where comments count as such.
void skipSpace(std::string_view& text);

// Takes white space and a whole number from the front of the text. Nothing (and the text unchanged)
// when there is none or it does not fit.
std::optional<int> take(std::string_view& text);
std::optional<int64_t> takeLong(std::string_view& text);
inline std::optional<int> first(std::string_view text) {
    return take(text);
}

struct Reference {
    int objNum;
    int genNumber;
    bool operator==(const Reference&) const = default;
};
// "12 0 R" at the front of the text.
std::optional<Reference> takeReference(std::string_view& text);
inline std::optional<Reference> reference(std::string_view text) {
    return takeReference(text);
}
// The references that are elements of an array: "[3 0 R 4 0 R]".
std::vector<Reference> references(std::string_view text);
// All that stand anywhere in a text.
std::vector<Reference> allReferences(std::string_view text);
// "12 0 obj" at the front of the text.
std::optional<Reference> objectHeader(std::string_view text);

// The leading whole numbers of "[1 2 3 4]", as many as there is room for, without their
// fractions; returns how many. Ends at one beyond 1e9, so that their differences fit too.
size_t array(std::string_view text, std::span<int> values);

// Fixed decimals: real(0.24, 2) is "0.24".
std::string real(double value, int decimals);
// With leading zeros: padded(1200, 10) is "0000001200".
std::string padded(int64_t value, int width);
}
