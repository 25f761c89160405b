#include "platform/Files.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <utility>

namespace platform {

namespace fs = std::filesystem;

namespace {

constexpr size_t blockSize = 1 << 18, mostWaiting = 1 << 16;

thread_local SyncTogether* syncTogether = nullptr;

bool fail(int error) {
    errno = error;
    return false;
}

auto into(PendingFile& file) {
    return [&file](ByteView piece) { return file.write(piece); };
}

// Opening a pipe waits for its writer, and a device may never end.
Descriptor openRegular(const Path& file, struct stat& facts) {
    facts = {};
    Descriptor in(file.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY);
    if (in < 0 || (::fstat(in, &facts) == 0 && S_ISREG(facts.st_mode))) return in;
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

// Touching 100 MB in small memory pages for the first time takes longer than reading them from the cache.
void wishLargePages(uint8_t* data, size_t size) {
    constexpr size_t page = 4096;
    const size_t toPageStart = -reinterpret_cast<uintptr_t>(data) % page;
    if (size > 1 << 20) ::madvise(data + toPageStart, size - toPageStart, MADV_HUGEPAGE);
}

mode_t modeOf(const Path& file, mode_t otherwise) {
    struct stat facts;
    return ::stat(file.c_str(), &facts) == 0 ? facts.st_mode & 07777 : otherwise;
}

}

SyncTogether::SyncTogether() : outer_(std::exchange(syncTogether, this)) {}

SyncTogether::~SyncTogether() {
    sync();
    syncTogether = outer_;
}

bool SyncTogether::takesOver(const Path& folder) {
    if (!syncTogether) return false;
    if (syncTogether->folders_.contains(folder.native())) return true;
    const Path place = folder.empty() ? Path(".") : folder;
    struct stat facts;
    if (::stat(place.c_str(), &facts) != 0) return false;
    auto& fileSystems = syncTogether->fileSystems_;
    if (!fileSystems.contains(facts.st_dev)) {
        const int fd = ::open(place.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
        if (fd < 0) return false;
        fileSystems[facts.st_dev] = fd;
    }
    syncTogether->folders_.insert(folder.native());
    return true;
}

bool SyncTogether::syncNow() {
    return !syncTogether || syncTogether->sync();
}

bool SyncTogether::sync() {
    int error = 0;
    folders_.clear();
    for (const auto& [device, folder] : std::exchange(fileSystems_, {})) {
        if (::syncfs(folder) != 0) error = errno;
        ::close(folder);
    }
    return error ? fail(error) : true;
}

std::optional<Bytes> readFile(const Path& file, size_t limit) {
    struct stat facts;
    const Descriptor in = openRegular(file, facts);
    if (in < 0) return std::nullopt;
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
    data.resize(done);
    return data;
}

RandomAccessFile::RandomAccessFile(const Path& file) {
    struct stat facts;
    file_ = openRegular(file, facts);
    if (file_ >= 0) size_ = uint64_t(facts.st_size);
}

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
        const auto end = one.begin() + std::max<ssize_t>(0, std::min(got, gotOther));
        const auto alike = std::mismatch(one.begin(), end, other.begin()).first;
        common += uint64_t(alike - one.begin());
        if (alike != one.end()) return common;
    }
}

PendingFile::PendingFile(Path target, std::optional<mode_t> mode)
    : target_(std::move(target)), keepsMode_(!mode) {
    const bool isGiven = mode && *mode != folderMode;
    const mode_t first = isGiven ? *mode : 0666;
    // A file without a name is gone when the process dies. Some file systems only have those with one.
    const Path folder = target_.parent_path();
    fd_ = ::open(folder.empty() ? "." : folder.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, first);
    while (fd_ < 0) {
        const std::string name = hiddenName();
        fd_ = ::open(name.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, first);
        if (fd_ >= 0)
            part_ = name;
        else if (errno != EEXIST)
            break;
    }
    if (fd_ < 0 || (isGiven && ::fchmod(fd_, *mode) != 0)) error_ = errno;
    if (!part_.empty()) keepMode();
}

// Of the file that is replaced, before anybody can see the new one's content.
void PendingFile::keepMode() {
    struct stat old;
    if (keepsMode_ && ::stat(target_.c_str(), &old) == 0) ::fchmod(fd_, old.st_mode & 07777);
}

PendingFile::~PendingFile() {
    int error = errno;
    if (fd_ >= 0) ::close(fd_);
    if (!part_.empty()) ::unlink(part_.c_str());
    errno = error;
}

bool PendingFile::write(ByteView data) {
    if (waiting_.size() + data.size() <= mostWaiting) {
        waiting_.insert(waiting_.end(), data.begin(), data.end());
        return error_ ? fail(error_) : true;
    }
    return flush() && writeNow(data);
}

bool PendingFile::flush() {
    const bool done = writeNow(waiting_);
    waiting_.clear();
    return done;
}

bool PendingFile::writeNow(ByteView data) {
    while (!error_ && !data.empty()) {
        const ssize_t done = ::write(fd_, data.data(), data.size());
        if (done >= 0)
            data = data.subspan(size_t(done));
        else if (errno != EINTR)
            error_ = errno;
    }
    return error_ ? fail(error_) : true;
}

std::string PendingFile::hiddenName() const {
    static std::atomic<unsigned> count{0};
    return target_.parent_path() / ("." + target_.filename().string().substr(0, 200) + "." +
                                    std::to_string(::getpid()) + "-" + std::to_string(++count));
}

bool PendingFile::linkAs(const Path& name) {
    const std::string file = "/proc/self/fd/" + std::to_string(fd_);
    return ::linkat(AT_FDCWD, file.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) == 0;
}

// The kernel replaces files by others that have a name, so a nameless one gets one for this moment.
bool PendingFile::nameIt() {
    while (part_.empty()) {
        const std::string name = hiddenName();
        if (linkAs(name))
            part_ = name;
        else if (errno != EEXIST)
            return false;
    }
    return true;
}

bool PendingFile::makeSafe() {
    if (fd_ < 0) return fail(error_ ? error_ : EBADF);
    if (!flush()) return false;
    return SyncTogether::takesOver(target_.parent_path()) || ::fsync(fd_) == 0;
}

bool PendingFile::close() {
    return ::close(std::exchange(fd_, -1)) == 0;
}

bool PendingFile::commit() {
    if (!makeSafe()) return false;
    if (!part_.empty() || !linkAs(target_)) {
        if (part_.empty()) keepMode();
        if (!nameIt() || !close() || ::rename(part_.c_str(), target_.c_str()) != 0) return false;
        part_.clear();
    }
    return syncFolder(target_.parent_path());
}

bool PendingFile::commitNew() {
    if (!makeSafe()) return false;
    if (part_.empty()) return linkAs(target_) && syncFolder(target_.parent_path());
    return close() && moveNoReplace(part_, target_) && (part_.clear(), true);
}

bool writeFile(const Path& file, ByteView data, std::optional<mode_t> mode) {
    PendingFile out(file, mode);
    return out.write(data) && out.commit();
}

bool copyFile(const Path& from, const Path& to, std::optional<mode_t> mode) {
    if (isSameFile(from, to)) return isReadable(from);
    PendingFile out(to, mode ? *mode : modeOf(from, folderMode));
    return readPieces(from, into(out)) && out.commit();
}

bool moveFile(const Path& from, const Path& to) {
    if (::rename(from.c_str(), to.c_str()) == 0) return syncFolder(to.parent_path());
    if (errno != EXDEV) return false;
    return copyFile(from, to) && SyncTogether::syncNow() && ::unlink(from.c_str()) == 0;
}

bool moveNoReplace(const Path& from, const Path& to) {
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return syncFolder(to.parent_path());
    if (errno == EINVAL || errno == ENOSYS) {
        // A file system without that flag: a second name refuses an existing one just as well.
        if (::link(from.c_str(), to.c_str()) != 0) return false;
        return ::unlink(from.c_str()) == 0 && syncFolder(to.parent_path());
    }
    if (errno != EXDEV) return false;
    PendingFile out(to, modeOf(from, folderMode));
    return readPieces(from, into(out)) && out.commitNew() && SyncTogether::syncNow() &&
           ::unlink(from.c_str()) == 0;
}

bool createExclusive(const Path& file) {
    return Descriptor(file.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0666) >= 0;
}

bool makeFolders(const Path& folder) {
    std::error_code error;
    fs::create_directories(folder, error);
    if (!error && fs::is_directory(folder, error)) return true;
    return fail(error ? error.value() : ENOTDIR);
}

bool syncFolder(const Path& folder) {
    if (SyncTogether::takesOver(folder)) return true;
    const Descriptor in(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY);
    if (in < 0) return errno == EACCES;  // writable but not readable: nothing to sync with
    return ::fsync(in) == 0 || errno == EINVAL || errno == ENOTSUP;
}

bool takeRights(const Path& file, const Path& from) {
    struct stat facts;
    if (::stat(from.c_str(), &facts) != 0) return false;
    // Only root may give files away; the group may be one of our own.
    const bool given = ::chown(file.c_str(), facts.st_uid, facts.st_gid) == 0 ||
                       ::chown(file.c_str(), uid_t(-1), facts.st_gid) == 0;
    return ::chmod(file.c_str(), facts.st_mode & 07777) == 0 && given;
}

Writer writerOf(int openFile) {
    // A lease that somebody breaks in this short moment is told by SIGIO, which would end the process.
    static const bool ignoresSigio = [] {
        struct sigaction now;
        if (::sigaction(SIGIO, nullptr, &now) == 0 && now.sa_handler == SIG_DFL) ::signal(SIGIO, SIG_IGN);
        return true;
    }();
    (void)ignoresSigio;
    // A read lease is refused with EAGAIN while the file is open for writing anywhere. Other errors say
    // nothing about that.
    if (::fcntl(openFile, F_SETLEASE, F_RDLCK) != 0) return errno == EAGAIN ? Writer::some : Writer::unknown;
    ::fcntl(openFile, F_SETLEASE, F_UNLCK);
    return Writer::none;
}

bool isBusy(const Path& file) {
    const Descriptor in(file.c_str(), O_RDONLY | O_NONBLOCK);
    return in < 0 || writerOf(in) == Writer::some;
}

FolderLock::FolderLock(const Path& folder)
    : fd_(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)),
      ours_(fd_ < 0 || ::flock(fd_, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) {}

FolderLock::~FolderLock() {
    if (fd_ >= 0) ::close(fd_);
}

std::vector<Path> listFolder(const Path& folder, Listing kind, size_t limit,
                             const std::function<bool(const fs::directory_entry&)>& wanted) {
    std::vector<Path> found;
    std::error_code error;
    for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error)) {
        std::error_code gone;
        if (at->path().filename().native().starts_with('.')) continue;
        if (kind == Listing::files && !at->is_regular_file(gone)) continue;
        if (kind == Listing::folders && !at->is_directory(gone)) continue;
        if (wanted && !wanted(*at)) continue;
        found.push_back(at->path());
    }
    if (limit && limit < found.size()) {
        std::partial_sort(found.begin(), found.begin() + ptrdiff_t(limit), found.end());
        found.resize(limit);
    } else {
        std::sort(found.begin(), found.end());
    }
    return found;
}

bool removeTreeBelow(const Path& root, const Path& folder) {
    std::error_code error;
    Path top = fs::canonical(root, error);
    if (error) return fail(error.value());
    // Only the parent is resolved: the folder itself may be a link, which is removed as such.
    Path name = folder.filename().empty() ? folder.parent_path() : folder;
    Path parent = fs::canonical(name.has_parent_path() ? name.parent_path() : Path("."), error);
    if (error) return fail(error.value());
    if (name.filename() == "." || name.filename() == "..") return fail(EPERM);
    auto [inTop, inParent] = std::mismatch(top.begin(), top.end(), parent.begin(), parent.end());
    if (inTop != top.end()) return fail(EPERM);
    fs::remove_all(parent / name.filename(), error);
    return error ? fail(error.value()) : true;
}

namespace {

std::optional<FileFacts> factsOf(int from, const char* name, int flags) {
    struct statx facts;
    if (::statx(from, name, flags, STATX_BASIC_STATS | STATX_BTIME, &facts) != 0) return std::nullopt;
    const auto nanoseconds = [](const statx_timestamp& time) {
        return time.tv_sec * 1'000'000'000 + time.tv_nsec;
    };
    const int64_t modified = facts.stx_mtime.tv_sec;
    return FileFacts{.device = uint64_t(facts.stx_dev_major) << 32 | facts.stx_dev_minor,
                     .inode = facts.stx_ino,
                     .mode = facts.stx_mode,
                     .owner = facts.stx_uid,
                     .size = facts.stx_size,
                     .created = facts.stx_mask & STATX_BTIME ? facts.stx_btime.tv_sec : modified,
                     .modified = modified,
                     .modifiedNanoseconds = nanoseconds(facts.stx_mtime),
                     .changedNanoseconds = nanoseconds(facts.stx_ctime)};
}

}

std::optional<FileFacts> fileFacts(const Path& file) {
    return factsOf(AT_FDCWD, file.c_str(), 0);
}

std::optional<FileFacts> fileFacts(int openFile) {
    return factsOf(openFile, "", AT_EMPTY_PATH);
}

bool isReadable(const Path& file) {
    return ::access(file.c_str(), R_OK) == 0;
}

bool isSameFile(const Path& a, const Path& b) {
    const auto first = fileFacts(a), second = fileFacts(b);
    if (first && second) return first->isSameFile(*second);
    std::error_code error;
    return !first && !second && fs::weakly_canonical(a, error) == fs::weakly_canonical(b, error);
}

bool openWithViewer(const Path& file) {
    std::string program = "xdg-open", name = file;
    char* const arguments[] = {program.data(), name.data(), nullptr};
    pid_t child = 0;
    int status = -1;
    return ::posix_spawnp(&child, program.c_str(), nullptr, nullptr, arguments, environ) == 0 &&
           ::waitpid(child, &status, 0) == child && status == 0;
}

}
