#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace flate {
// Nothing when the data are damaged, incomplete or need more than the room. What was unpacked is taken from
// the room in any case.
std::optional<std::string> decode(std::string_view data, size_t& room);
std::string encode(std::string_view data);
}
