// Points in time.
#pragma once

#include <compare>
#include <cstdint>

namespace platform {

// 100 ns steps since 1601, UTC.
struct FileTime {
    uint64_t ticks = 0;
    auto operator<=>(const FileTime&) const = default;
};

}
