#include "pdf/Numbers.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace numbers {
namespace {
template <class T>
std::optional<T> takeNumber(std::string_view& text) {
    std::string_view rest = text;
    skipSpace(rest);
    if (rest.starts_with('+') && !rest.starts_with("+-")) rest.remove_prefix(1);
    T value = 0;
    const auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), value);
    if (error != std::errc()) return std::nullopt;
    text = rest.substr(end - rest.data());
    return value;
}

std::optional<Reference> takePair(std::string_view& text, std::string_view keyword) {
    std::string_view rest = text;
    skipComments(rest);
    const auto objNum = take(rest);
    skipComments(rest);
    const auto genNumber = take(rest);
    skipComments(rest);
    if (!objNum || !genNumber || !rest.starts_with(keyword)) return std::nullopt;
    text = rest.substr(keyword.size());
    return Reference{*objNum, *genNumber};
}
}

void skipSpace(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(Space), text.size()));
}

void skipComments(std::string_view& text) {
    skipSpace(text);
    while (text.starts_with('%')) {
        text.remove_prefix(std::min(text.find_first_of("\r\n"), text.size()));
        skipSpace(text);
    }
}

std::optional<int> take(std::string_view& text) {
    return takeNumber<int>(text);
}

std::optional<int64_t> takeLong(std::string_view& text) {
    return takeNumber<int64_t>(text);
}

std::optional<Reference> reference(std::string_view text) {
    return takePair(text, "R");
}

std::vector<Reference> references(std::string_view text) {
    std::vector<Reference> result;
    const size_t open = text.find('[');
    if (open == text.npos) return result;
    text = text.substr(open + 1);
    while (true) {
        skipComments(text);
        if (text.empty() || text.starts_with(']')) return result;
        if (const auto reference = takePair(text, "R")) {
            result.push_back(*reference);
            continue;
        }
        // Something else, such as null: pass over it.
        text.remove_prefix(std::min(text.find_first_of(" \t\n\v\f\r]%"), text.size()));
    }
}

std::optional<Reference> objectHeader(std::string_view text) {
    return takePair(text, "obj");
}

size_t array(std::string_view text, std::span<int> values) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r["), text.size()));
    size_t count = 0;
    while (count < values.size()) {
        skipComments(text);
        double value = 0;
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
        if (error != std::errc() || !(std::abs(value) <= 1e9)) break;
        values[count++] = static_cast<int>(value);
        text.remove_prefix(end - text.data());
    }
    return count;
}

std::string real(double value, int decimals) {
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
