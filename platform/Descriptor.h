#pragma once
// An open file or folder of the system, closed at the end of its scope. Closing leaves errno as it was.

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <string>
#include <utility>

namespace platform {

class Descriptor {
public:
    explicit Descriptor(int fd = -1) : fd_(fd) {}
    Descriptor(const char* file, int flags, mode_t mode = 0) : fd_(::open(file, flags | O_CLOEXEC, mode)) {}
    Descriptor(Descriptor&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        std::swap(fd_, other.fd_);
        return *this;
    }
    ~Descriptor() {
        if (fd_ < 0) return;
        const int error = errno;
        ::close(fd_);
        errno = error;
    }
    operator int() const { return fd_; }

private:
    int fd_;
};

// For all that takes names: leads to what was opened, whatever stands under its own name by now.
inline std::string pathOf(int openFile) {
    return "/proc/self/fd/" + std::to_string(openFile);
}

// Whether this process and the system have room for some more open files: a document needs several.
inline bool canOpenFiles() {
    Descriptor some[16];
    for (Descriptor& one : some)
        if ((one = Descriptor("/dev/null", O_RDONLY)) < 0) return errno != EMFILE && errno != ENFILE;
    return true;
}

// The answer of functions that leave the reason of a failure in errno.
inline bool fail(int error) {
    errno = error;
    return false;
}

}
