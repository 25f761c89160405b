#include "pdf/LargeText.h"

#include <sys/mman.h>
#include <unistd.h>

void reserveLarge(std::string& text, size_t size) {
    text.reserve(size);
    constexpr size_t largePage = 1 << 21;
    if (size < largePage) return;
    const auto page = static_cast<size_t>(sysconf(_SC_PAGESIZE));
    const size_t toPageStart = -reinterpret_cast<uintptr_t>(text.data()) % page;
    // Only a wish: it does not matter when it is refused.
    madvise(text.data() + toPageStart, size - toPageStart, MADV_HUGEPAGE);
}
