/*
 * Reads numbers, references and arrays from PDF text and formats numbers for it. The functions
 * that take something from the front work on a copy of the view and move the caller's view only on
 * success, so another form can be tried at the same place. collect relies on this when it looks
 * for references word by word.
 */
#include "pdf/Numbers.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "pdf/PdfHelper.h"

namespace numbers {
namespace {
template <class T>
std::optional<T> takeNumber(std::string_view& text) {
    std::string_view rest = text;
    skipSpace(rest);
    // from_chars knows a minus but no plus. "+5" is read as 5, while "+-5" keeps its plus and
    // fails.
    if (rest.starts_with('+') && !rest.starts_with("+-")) rest.remove_prefix(1);
    T value = 0;
    // Reading stops at the first character that does not fit: as an int, "3.5" gives 3 and leaves
    // ".5".
    const auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), value);
    if (error != std::errc()) return std::nullopt;
    text = rest.substr(end - rest.data());
    return value;
}

std::optional<Reference> takePair(std::string_view& text, std::string_view keyword) {
    std::string_view rest = text;
    const auto objNum = take(rest);
    const auto genNumber = objNum ? take(rest) : std::nullopt;
    if (!genNumber) return std::nullopt;
    skipSpace(rest);
    if (!rest.starts_with(keyword)) return std::nullopt;
    text = rest.substr(keyword.size());
    return Reference{*objNum, *genNumber};
}

// How many characters belong to one word.
size_t wordLength(std::string_view text) {
    // The length is given because the set contains a zero byte, which would otherwise end it.
    constexpr std::string_view Ends{" \t\n\v\f\r\0()<>[]{}/%", 17};
    return std::min(text.find_first_of(Ends), text.size());
}

// Up to the end of the array whose "[" stands before the text, or of the whole text.
std::vector<Reference> collect(std::string_view text, bool isArray) {
    std::vector<Reference> result;
    int depth = 0;
    while (true) {
        skipSpace(text);
        if (text.empty()) return result;
        // Tried at each word: in "12 0 5 0 R" the words 12 and 0 are passed over one at a time
        // before 5 0 R is found.
        if (const auto found = takeReference(text)) {
            if (!isArray || depth == 0) result.push_back(*found);
            continue;
        }
        const char c = text[0];
        // A delimiter such as "/" has word length 0, so at least one character must go or the loop
        // would never end.
        size_t length = std::max<size_t>(wordLength(text), 1);
        // Strings are skipped whole, so "(1 0 R)" yields no reference.
        if (c == '(') length = CPdfHelper::ReadString(text).value_or(text).size();
        // "<<" counts as two levels and ">>" takes both back. In "[1 0 R <</P 2 0 R>>]" only 1 0 R
        // is an element of the array.
        if (c == '[' || c == '<') ++depth;
        if ((c == ']' || c == '>') && --depth < 0 && isArray) return result;
        text.remove_prefix(length);
    }
}
}

void skipSpace(std::string_view& text) {
    while (true) {
        text.remove_prefix(std::min(text.find_first_not_of(Space), text.size()));
        if (!text.starts_with('%')) return;
        // The line end stays and is taken as white space in the next round.
        text.remove_prefix(std::min(text.find_first_of("\r\n"), text.size()));
    }
}

std::optional<int> take(std::string_view& text) {
    return takeNumber<int>(text);
}

std::optional<int64_t> takeLong(std::string_view& text) {
    return takeNumber<int64_t>(text);
}

std::optional<Reference> takeReference(std::string_view& text) {
    std::string_view rest = text;
    const auto found = takePair(rest, "R");
    if (!found || wordLength(rest) > 0) return std::nullopt;  // the R is a word of its own
    text = rest;
    return found;
}

std::vector<Reference> references(std::string_view text) {
    const size_t open = text.find('[');
    return open == text.npos ? std::vector<Reference>() : collect(text.substr(open + 1), true);
}

std::vector<Reference> allReferences(std::string_view text) {
    return collect(text, false);
}

std::optional<Reference> objectHeader(std::string_view text) {
    return takePair(text, "obj");
}

size_t array(std::string_view text, std::span<int> values) {
    skipSpace(text);
    if (text.starts_with('[')) text.remove_prefix(1);
    size_t count = 0;
    while (count < values.size()) {
        const auto value = takeNumber<double>(text);
        // Written as a negation so that a NaN, which from_chars accepts, ends the list too.
        if (!value || !(std::abs(*value) <= 1e9)) break;
        values[count++] = static_cast<int>(*value);
    }
    return count;
}

std::string real(double value, int decimals) {
    // The largest double has 309 digits before the point; the rest is for sign, point and
    // decimals. What does not fit becomes "0".
    char buffer[400];
    const auto [end, error] =
        std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::fixed, decimals);
    return error == std::errc() ? std::string(buffer, end) : "0";
}

std::string padded(int64_t value, int width) {
    std::string digits = std::to_string(value);
    if (digits.size() < static_cast<size_t>(width)) digits.insert(0, width - digits.size(), '0');
    return digits;
}
}
