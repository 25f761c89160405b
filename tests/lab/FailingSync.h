// Makes the next syncs of whole file systems fail, each as the system tells it: once. For one source file of
// a test program, whose function the libraries then find before the system's.
#pragma once

#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>

namespace lab {
inline std::atomic<int> failingSyncs = 0;
}

extern "C" __attribute__((used)) inline int syncfs(int folder) noexcept {
    if (lab::failingSyncs <= 0) return int(::syscall(SYS_syncfs, folder));
    --lab::failingSyncs;
    errno = EIO;
    return -1;
}
