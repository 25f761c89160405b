/*
 * Builds one string by appending its arguments in order.
 */
#pragma once

#include <concepts>
#include <string>
#include <string_view>

// Joins texts and whole numbers: concat(12, " 0 R") is "12 0 R".
template <class... Parts>
std::string concat(const Parts&... parts) {
    std::string result;
    const auto add = [&](const auto& part) {
        // A char is integral too: concat('A') is "65", while concat("A") is "A".
        if constexpr (std::integral<std::decay_t<decltype(part)>>) {
            result += std::to_string(part);
        } else {
            result += std::string_view(part);
        }
    };
    (add(parts), ...);
    return result;
}
