#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace flate {
// Nothing when the data are damaged, incomplete or would grow beyond 256 MB.
std::optional<std::string> decode(std::string_view data);
std::string encode(std::string_view data);
}
