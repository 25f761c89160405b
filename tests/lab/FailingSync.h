// Makes one sync of a whole file system fail, as the system tells it: once. Or makes all of them slow, as on
// a busy disk. For one source file of a test program, whose function the libraries then find before the
// system's.
#pragma once

#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>

namespace lab {
inline std::atomic<int> goodSyncs = -1;  // before the one that fails; negative: all
inline std::atomic<int> syncs = 0, millisecondsForSync = 0;
}

extern "C" __attribute__((used)) inline int syncfs(int folder) noexcept {
    ++lab::syncs;
    ::usleep(useconds_t(1000 * lab::millisecondsForSync));
    if (lab::goodSyncs < 0 || lab::goodSyncs-- != 0) return int(::syscall(SYS_syncfs, folder));
    errno = EIO;
    return -1;
}
