#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// Numbers in PDF text, read and written without the locale.
namespace numbers {
// Takes white space and a whole number from the front of the text. Nothing (and the text unchanged)
// when there is none or it does not fit.
std::optional<int> take(std::string_view& text);
inline std::optional<int> first(std::string_view text) {
    return take(text);
}

// "12 0 R", with anything behind it.
struct Reference {
    int objNum;
    int genNumber;
};
std::optional<Reference> reference(std::string_view text);

// "12 0 obj", with anything behind it.
std::optional<Reference> objectHeader(std::string_view text);

// "[1 2 3 4]": the leading whole numbers of an array, at most as many as there is room for; how many.
// A fractional number ends the list behind its whole part.
int array(std::string_view text, std::span<int64_t> values);

// Fixed decimals: real(0.24, 2) is "0.24".
std::string real(double value, int decimals);
// With leading zeros: padded(1200, 10) is "0000001200".
std::string padded(int64_t value, int width);
}
