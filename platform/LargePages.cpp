/*
 * Asks the kernel to back a large buffer with huge pages, as a mere hint.
 */
#include "platform/LargePages.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>

namespace platform {

void wishLargePages(void* data, size_t size) {
    constexpr size_t largePage = 1 << 21;
    if (size < largePage) return;
    // madvise needs an aligned start: address 4100 with pages of 4096 gives 4092, so the advice
    // begins at 8192.
    const size_t toPageStart =
        -reinterpret_cast<uintptr_t>(data) % static_cast<size_t>(sysconf(_SC_PAGESIZE));
    // It does not matter when it is refused.
    ::madvise(static_cast<char*>(data) + toPageStart, size - toPageStart, MADV_HUGEPAGE);
}

}
