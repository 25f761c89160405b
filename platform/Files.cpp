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

class Descriptor {
public:
    Descriptor(const Path& file, int flags, mode_t mode = 0)
        : fd_(::open(file.c_str(), flags | O_CLOEXEC, mode)) {}
    ~Descriptor() {
        if (fd_ < 0) return;
        int error = errno;
        ::close(fd_);
        errno = error;
    }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;
    operator int() const { return fd_; }

private:
    int fd_;
};

thread_local SyncTogether* syncTogether = nullptr;

bool fail(int error) {
    errno = error;
    return false;
}

// Feeds the whole of `from` to a target that is being written.
bool pour(const Path& from, PendingFile& into) {
    Descriptor in(from, O_RDONLY);
    if (in < 0) return false;
    ::posix_fadvise(in, 0, 0, POSIX_FADV_SEQUENTIAL);
    Bytes block(1 << 18);
    for (;;) {
        ssize_t got = ::read(in, block.data(), block.size());
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return false;
        if (got == 0) return true;
        if (!into.write(ByteView(block.data(), size_t(got)))) return false;
    }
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

mode_t defaultMode() {
    // umask can only be read by setting it, which other threads would notice.
    static const mode_t mask = [] {
        mode_t current = ::umask(022);
        ::umask(current);
        return current;
    }();
    return 0666 & ~mask;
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

std::optional<Bytes> readFile(const Path& file) {
    Descriptor in(file, O_RDONLY);
    struct stat facts;
    if (in < 0 || ::fstat(in, &facts) != 0) return std::nullopt;
    if (S_ISDIR(facts.st_mode)) {
        errno = EISDIR;
        return std::nullopt;
    }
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

PendingFile::PendingFile(Path target, std::optional<mode_t> mode) : target_(std::move(target)) {
    // A file without a name is gone when the process dies. Some file systems only have those with one.
    const Path folder = target_.parent_path();
    fd_ = ::open(folder.empty() ? "." : folder.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600);
    if (fd_ < 0) {
        std::string pattern = hiddenName() + ".XXXXXX";
        fd_ = ::mkostemp(pattern.data(), O_CLOEXEC);
        if (fd_ >= 0) part_ = pattern;
    }
    if (fd_ < 0 || ::fchmod(fd_, mode ? *mode : modeOf(target_, defaultMode())) != 0) error_ = errno;
}

PendingFile::~PendingFile() {
    int error = errno;
    if (fd_ >= 0) ::close(fd_);
    if (!part_.empty()) ::unlink(part_.c_str());
    errno = error;
}

bool PendingFile::write(ByteView data) {
    while (!error_ && !data.empty()) {
        ssize_t done = ::write(fd_, data.data(), data.size());
        if (done >= 0)
            data = data.subspan(size_t(done));
        else if (errno != EINTR)
            error_ = errno;
    }
    return error_ ? fail(error_) : true;
}

std::string PendingFile::hiddenName() const {
    return target_.parent_path() / ("." + target_.filename().string().substr(0, 200));
}

// The kernel replaces files by others that have a name, so a nameless one gets one for this moment.
bool PendingFile::nameIt() {
    static std::atomic<unsigned> count{0};
    const std::string file = "/proc/self/fd/" + std::to_string(fd_);
    while (part_.empty()) {
        const std::string name =
            hiddenName() + "." + std::to_string(::getpid()) + "-" + std::to_string(++count);
        if (::linkat(AT_FDCWD, file.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) == 0)
            part_ = name;
        else if (errno != EEXIST)
            return false;
    }
    return true;
}

bool PendingFile::finish() {
    if (error_) return fail(error_);
    if (fd_ < 0) return fail(EBADF);
    bool safe = (SyncTogether::takesOver(target_.parent_path()) || ::fsync(fd_) == 0) && nameIt();
    int error = errno;
    bool closed = ::close(std::exchange(fd_, -1)) == 0;
    if (!safe) return fail(error);
    return closed;
}

bool PendingFile::commit() {
    if (!finish() || ::rename(part_.c_str(), target_.c_str()) != 0) return false;
    part_.clear();
    return syncFolder(target_.parent_path());
}

bool PendingFile::commitNew() {
    return finish() && moveNoReplace(part_, target_) && (part_.clear(), true);
}

bool writeFile(const Path& file, ByteView data, std::optional<mode_t> mode) {
    PendingFile out(file, mode);
    return out.write(data) && out.commit();
}

bool copyFile(const Path& from, const Path& to) {
    if (isSameFile(from, to)) return isReadable(from);
    PendingFile out(to, modeOf(from, 0666));
    return pour(from, out) && out.commit();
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
    PendingFile out(to, modeOf(from, 0666));
    return pour(from, out) && out.commitNew() && SyncTogether::syncNow() && ::unlink(from.c_str()) == 0;
}

bool createExclusive(const Path& file) {
    return Descriptor(file, O_WRONLY | O_CREAT | O_EXCL, 0666) >= 0;
}

bool makeFolders(const Path& folder) {
    std::error_code error;
    fs::create_directories(folder, error);
    if (!error && fs::is_directory(folder, error)) return true;
    return fail(error ? error.value() : ENOTDIR);
}

bool syncFolder(const Path& folder) {
    if (SyncTogether::takesOver(folder)) return true;
    Descriptor in(folder.empty() ? Path(".") : folder, O_RDONLY | O_DIRECTORY);
    if (in < 0) return errno == EACCES;  // writable but not readable: nothing to sync with
    return ::fsync(in) == 0 || errno == EINVAL || errno == ENOTSUP;
}

bool isBusy(const Path& file, std::chrono::seconds quiet) {
    // A lease that somebody breaks in this short moment is told by SIGIO, which would end the process.
    static const bool ignoresSigio = [] {
        struct sigaction now;
        if (::sigaction(SIGIO, nullptr, &now) == 0 && now.sa_handler == SIG_DFL) ::signal(SIGIO, SIG_IGN);
        return true;
    }();
    (void)ignoresSigio;
    Descriptor in(file, O_RDONLY | O_NONBLOCK);
    if (in < 0) return true;
    // A read lease is refused with EAGAIN while the file is open for writing anywhere. Other errors say
    // nothing about that.
    if (::fcntl(in, F_SETLEASE, F_RDLCK) == 0) return false;
    if (errno == EAGAIN) return true;
    const auto facts = fileFacts(file);
    const std::chrono::nanoseconds now = std::chrono::system_clock::now().time_since_epoch();
    const std::chrono::nanoseconds age =
        now - std::chrono::nanoseconds(facts ? facts->changedNanoseconds : 0);
    return age >= age.zero() && age < quiet;  // a time in the future comes from another clock
}

FolderLock::FolderLock(const Path& folder)
    : fd_(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)),
      ours_(fd_ < 0 || ::flock(fd_, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) {}

FolderLock::~FolderLock() {
    if (fd_ >= 0) ::close(fd_);
}

bool isRemovable(const Path& file) {
    const Path folder = file.has_parent_path() ? file.parent_path() : Path(".");
    if (::faccessat(AT_FDCWD, folder.c_str(), W_OK | X_OK, AT_EACCESS) != 0) return false;
    struct stat own, parent;
    if (::lstat(file.c_str(), &own) != 0 || ::stat(folder.c_str(), &parent) != 0) return false;
    const uid_t user = ::geteuid();
    if (!(parent.st_mode & S_ISVTX) || user == 0 || user == own.st_uid || user == parent.st_uid) return true;
    return fail(EPERM);
}

std::vector<Path> listFolder(const Path& folder, Listing kind, size_t limit,
                             const std::function<bool(const Path&)>& wanted) {
    std::vector<Path> found;
    std::error_code error;
    for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error)) {
        std::error_code gone;
        if (at->path().filename().native().starts_with('.')) continue;
        if (kind == Listing::files ? !at->is_regular_file(gone) : !at->is_directory(gone)) continue;
        if (wanted && !wanted(at->path())) continue;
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

std::optional<FileFacts> fileFacts(const Path& file) {
    struct statx facts;
    if (::statx(AT_FDCWD, file.c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &facts) != 0) return std::nullopt;
    const auto nanoseconds = [](const statx_timestamp& time) {
        return time.tv_sec * 1'000'000'000 + time.tv_nsec;
    };
    int64_t modified = facts.stx_mtime.tv_sec;
    return FileFacts{facts.stx_size, facts.stx_mask & STATX_BTIME ? facts.stx_btime.tv_sec : modified,
                     modified, nanoseconds(facts.stx_mtime), nanoseconds(facts.stx_ctime)};
}

bool isReadable(const Path& file) {
    return ::access(file.c_str(), R_OK) == 0;
}

bool isSameFile(const Path& a, const Path& b) {
    std::error_code error;
    if (fs::equivalent(a, b, error)) return true;
    if (fs::exists(a, error) && fs::exists(b, error)) return false;
    return fs::weakly_canonical(a, error) == fs::weakly_canonical(b, error);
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
