// Makes the local disk look like a network share, with the faults that we know of these. For one source file
// of a test program, whose functions the libraries then find before the system's.
#pragma once

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <string_view>

namespace lab {

struct PretendedShare {
    static constexpr long smb = SMB2_SUPER_MAGIC, fuse = FUSE_SUPER_MAGIC;
    static inline long kind = 0;
    static inline int stepsToLive = -1;  // renames and deletions before the process ends; negative: all
    static inline const char* numberedAnew = nullptr;  // files whose names end so show another inode

    explicit PretendedShare(long as) { kind = as; }
    ~PretendedShare() { kind = 0, numberedAnew = nullptr; }

    static void step() {
        if (stepsToLive >= 0 && stepsToLive-- == 0) ::_exit(1);
    }
};

}

extern "C" {

__attribute__((used)) inline int fstatfs(int file, struct statfs* facts) noexcept {
    const int answer = int(::syscall(SYS_fstatfs, file, facts));
    if (lab::PretendedShare::kind) facts->f_type = lab::PretendedShare::kind;
    return answer;
}

__attribute__((used)) inline int fstatat(int folder, const char* name, struct stat* facts,
                                         int flags) noexcept {
    const int answer = int(::syscall(SYS_newfstatat, folder, name, facts, flags));
    const char* ending = lab::PretendedShare::numberedAnew;
    if (ending && std::string_view(name).ends_with(ending)) ++facts->st_ino;
    return answer;
}

__attribute__((used)) inline int unlink(const char* file) noexcept {
    lab::PretendedShare::step();
    return ::unlinkat(AT_FDCWD, file, 0);
}

__attribute__((used)) inline int renameat2(int fromFolder, const char* from, int toFolder, const char* to,
                                           unsigned flags) noexcept {
    using lab::PretendedShare;
    PretendedShare::step();
    // An empty file that was there is stored later, over the one that took its place.
    struct stat there;
    if (PretendedShare::kind == PretendedShare::fuse && !flags && ::fstatat(toFolder, to, &there, 0) == 0 &&
        there.st_size == 0)
        return ::unlinkat(fromFolder, from, 0);
    // As when somebody has the target open.
    const bool destroys =
        PretendedShare::kind == PretendedShare::smb && !flags && !::unlinkat(toFolder, to, 0);
    if (!destroys && !(flags && PretendedShare::kind == PretendedShare::fuse))
        return int(::syscall(SYS_renameat2, fromFolder, from, toFolder, to, flags));
    errno = destroys ? EACCES : EINVAL;
    return -1;
}

__attribute__((used)) inline int rename(const char* from, const char* to) noexcept {
    return renameat2(AT_FDCWD, from, AT_FDCWD, to, 0);
}

__attribute__((used)) inline int fchmod(int file, mode_t mode) noexcept {
    if (lab::PretendedShare::kind != lab::PretendedShare::fuse) return int(::syscall(SYS_fchmod, file, mode));
    errno = EPERM;
    return -1;
}

__attribute__((used)) inline int link(const char* from, const char* to) noexcept {
    if (!lab::PretendedShare::kind) return ::linkat(AT_FDCWD, from, AT_FDCWD, to, 0);
    errno = EPERM;
    return -1;
}
}
