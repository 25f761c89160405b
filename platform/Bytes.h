// Binary data as it passes between all libraries: owned, or a look at somebody else's.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace platform {

using Bytes = std::vector<uint8_t>;
using ByteView = std::span<const uint8_t>;

}
