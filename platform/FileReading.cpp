/*
 * Reads regular files whole, at given offsets or in blocks of up to 256 KiB, and compares the
 * beginnings of two. openRegular() comes first in each case and takes the facts from the open
 * descriptor, so that they belong to the file that is then read. In readFile() and readPieces()
 * the size sets the first buffer, but reading goes on to the real end.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "platform/Files.h"
#include "platform/LargePages.h"

namespace platform {

namespace {

constexpr size_t blockSize = 1 << 18;

// Opening a pipe waits for its writer, and a device may never end.
Descriptor openRegular(const Path& file, struct stat& facts) {
    facts = {};
    Descriptor in(file.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY);
    if (in < 0 || (::fstat(in, &facts) == 0 && S_ISREG(facts.st_mode))) return in;
    // If fstat() failed, the cleared facts lead to EINVAL. Closing `in` on return leaves this
    // errno in place.
    errno = S_ISDIR(facts.st_mode) ? EISDIR : EINVAL;
    return Descriptor();
}

// Fills the block as far as the file reaches; -1 for an error.
ssize_t readBlock(int file, std::span<uint8_t> block) {
    size_t done = 0;
    while (done < block.size()) {
        const ssize_t got = ::read(file, block.data() + done, block.size() - done);
        if (got == 0) break;
        if (got > 0)
            done += size_t(got);
        else if (errno != EINTR)
            return -1;
    }
    return ssize_t(done);
}

}

std::optional<Bytes> readFile(const Path& file, size_t limit) {
    struct stat facts;
    const Descriptor in = openRegular(file, facts);
    if (in < 0) return std::nullopt;
    // fail() sets errno and answers false, so its negation keeps the result true for a size above
    // the limit.
    const auto isTooLarge = [&](size_t size) { return size > limit && !fail(EFBIG); };
    if (isTooLarge(size_t(facts.st_size))) return std::nullopt;
    Bytes data;
    data.reserve(size_t(facts.st_size));
    wishLargePages(data.data(), data.capacity());
    data.resize(size_t(facts.st_size));
    size_t done = 0;
    for (;;) {
        if (done == data.size()) {
            // Also finds the end of files that tell no size or have grown meanwhile.
            uint8_t more;
            ssize_t got = ::read(in, &more, 1);
            if (got == 0) break;
            if (got < 0 && errno != EINTR) return std::nullopt;
            if (got < 0) continue;
            // A file that claims size 0 gets 4096 octets after its first one, then 8192, 16384 and
            // so on.
            data.resize(std::max<size_t>(4096, data.size() * 2));
            data[done++] = more;
            if (isTooLarge(done)) return std::nullopt;
        }
        ssize_t got = ::read(in, data.data() + done, data.size() - done);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return std::nullopt;
        if (got == 0) break;
        done += size_t(got);
    }
    // Cuts off what doubling added too much, or what a file that shrank meanwhile no longer has.
    data.resize(done);
    return data;
}

RandomAccessFile::RandomAccessFile(const Path& file) {
    struct stat facts;
    file_ = openRegular(file, facts);
    if (file_ >= 0) size_ = uint64_t(facts.st_size);
}

// pread() leaves the file's own position alone, so calls don't disturb each other. If the file
// ends before the span is full, the answer is false, though part of the span may be overwritten by
// then.
bool RandomAccessFile::read(uint64_t offset, std::span<uint8_t> to) const {
    while (!to.empty()) {
        const ssize_t got = ::pread(file_, to.data(), to.size(), off_t(offset));
        if (got < 0 && errno == EINTR) continue;
        if (got <= 0) return false;
        offset += uint64_t(got);
        to = to.subspan(size_t(got));
    }
    return true;
}

bool readPieces(const Path& file, const std::function<bool(ByteView)>& take) {
    struct stat facts;
    const Descriptor in = openRegular(file, facts);
    if (in < 0) return false;
    Bytes block(std::min(blockSize, size_t(facts.st_size) + 1));  // one more to find the end at once
    for (;;) {
        const ssize_t got = readBlock(in, block);
        if (got < 0 || (got > 0 && !take(ByteView(block.data(), size_t(got))))) return false;
        // A file of 1000 octets gets a block of 1001, which comes back short, so one round is
        // enough. One of exactly 256 KiB needs a second round that gets 0 octets, and `take` isn't
        // called for that.
        if (size_t(got) < block.size()) return true;
    }
}

uint64_t commonStart(const Path& a, const Path& b) {
    struct stat facts;
    const Descriptor first = openRegular(a, facts), second = openRegular(b, facts);
    if (first < 0 || second < 0) return 0;
    Bytes one(blockSize), other(blockSize);
    for (uint64_t common = 0;;) {
        const ssize_t got = readBlock(first, one), gotOther = readBlock(second, other);
        // An error counts as 0 octets here, which ends the loop below with what was alike so far.
        const auto end = one.begin() + std::max<ssize_t>(0, std::min(got, gotOther));
        const auto alike = std::mismatch(one.begin(), end, other.begin()).first;
        common += uint64_t(alike - one.begin());
        // Goes on only after two full, equal blocks: a first difference at offset 300000 is found
        // in the second round as 262144 + 37856.
        if (alike != one.end()) return common;
    }
}

}
