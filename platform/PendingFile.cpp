// How files get their names: whole, and safe from a power failure.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <thread>
#include <utility>

#include "platform/AwaitedFile.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace platform {

namespace {

constexpr size_t mostWaiting = 1 << 16;

// The innermost one of this thread; outer_ links to the one around it, so they must end in reverse
// order and on the thread that made them.
thread_local SyncTogether* syncTogether = nullptr;

const Logger logger("Quillmark.Files");

}

SyncTogether::SyncTogether() : outer_(std::exchange(syncTogether, this)) {}

SyncTogether::~SyncTogether() {
    sync();
    syncTogether = outer_;
}

// True means that the caller needn't sync: the folder's file system is remembered and done by
// sync. One open folder for each device is enough, as syncfs writes out the whole file system, so
// a thousand files on one cost a single call.
bool SyncTogether::takesOver(const Path& folder) {
    if (!syncTogether) return false;
    const Path place = folder.empty() ? Path(".") : folder;
    struct stat facts;
    if (::stat(place.c_str(), &facts) != 0) return false;
    auto& fileSystems = syncTogether->fileSystems_;
    if (!fileSystems.contains(facts.st_dev)) {
        const int fd = ::open(place.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
        if (fd < 0) return false;
        fileSystems[facts.st_dev] = fd;
    }
    return true;
}

bool SyncTogether::syncNow() {
    return !syncTogether || syncTogether->sync();
}

bool SyncTogether::settle() {
    if (syncNow()) return true;
    return fail(std::exchange(syncTogether->error_, 0));
}

bool SyncTogether::sync() {
    // The map is emptied first, so files that come later are noted anew. The first error stays,
    // and the other file systems are still synced.
    for (const auto& [device, folder] : std::exchange(fileSystems_, {})) {
        if (::syncfs(folder) != 0 && !error_) error_ = errno;
        ::close(folder);
    }
    return error_ ? fail(error_) : true;
}

// Gives true even after failing three times: the file has its new name, and false would make
// callers take it for unwritten. The error is left for settle, if there is a SyncTogether.
bool syncFolder(const Path& folder) {
    constexpr int attempts = 3;
    for (int attempt = 1;; ++attempt) {
        if (SyncTogether::takesOver(folder)) return true;
        const Descriptor in(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY);
        if (in < 0 && errno == EACCES) return true;  // writable but not readable: nothing to sync with
        if (in >= 0 && (::fsync(in) == 0 || errno == EINVAL || errno == ENOTSUP)) return true;
        if (attempt == attempts) break;
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    const int error = errno;
    logger.error("a file has its new name, but a power failure may undo that: ", std::strerror(error));
    if (syncTogether && !syncTogether->error_) syncTogether->error_ = error;
    return true;
}

PendingFile::PendingFile(Path target, std::optional<mode_t> mode)
    : target_(std::move(target)), keepsRights_(!mode) {
    std::optional<Rights> rights;
    AwaitedFile::find(target_, [&](const AwaitedFile& file) {
        rights = file.rights();
        keepsRights_ = false;  // somebody else's may have its name by now
    });
    const bool isGiven = mode && *mode != folderMode && !rights;
    const Path folder = target_.has_parent_path() ? target_.parent_path() : ".";
    const mode_t first = isGiven ? *mode : rights ? rights->firstMode(folder) : 0666;
    // A file without a name is gone when the process dies. Some file systems only have those with one.
    fd_ = ::open(folder.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, first);
    while (fd_ < 0) {
        const std::string name = hiddenName();
        fd_ = ::open(name.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, first);
        if (fd_ >= 0)
            part_ = name;
        else if (errno != EEXIST)
            break;
    }
    // open takes the umask off: 0664 becomes 0640 under 027, and fchmod restores it. A failure is
    // kept for write and commit to report.
    if (fd_ < 0 || (isGiven && ::fchmod(fd_, *mode) != 0)) error_ = errno;
    if (rights && fd_ >= 0) take(*rights);
    // One with a name can be opened by others at once. A nameless one gets the rights in commit,
    // when it turns out that there is a file to replace.
    if (!part_.empty()) keepRights();
}

// Of the file that is replaced, before anybody can see the new one's content.
void PendingFile::keepRights() {
    if (!keepsRights_) return;
    if (const auto old = fileFacts(target_)) take({*old, target_});
}

void PendingFile::take(const Rights& rights) {
    if (rights.giveTo(fd_)) return;
    const int problem = errno;
    std::error_code unknown;
    logger.warn("a file in ", std::filesystem::canonical(target_.parent_path() / ".", unknown).native(),
                " doesn't get the access rights of the one that it stands for: ", std::strerror(problem));
}

PendingFile::~PendingFile() {
    // The caller reads errno after the object has gone, as with writeFile.
    int error = errno;
    if (fd_ >= 0) ::close(fd_);
    if (!part_.empty()) ::unlink(part_.c_str());
    errno = error;
}

bool PendingFile::write(ByteView data) {
    // With 60000 bytes waiting, 10000 more would make 70000 and pass 65536: the waiting ones are
    // written, then the new ones without a copy. An error may so show only in commit.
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

// Process number and counter keep names apart among servers and threads, and the target's own
// folder lets rename work, which can't cross file systems.
std::string PendingFile::hiddenName() const {
    static std::atomic<unsigned> count{0};
    return target_.parent_path() / ("." + shortName(target_.filename()) + "." + std::to_string(::getpid()) +
                                    "-" + std::to_string(++count) + ".processing");
}

bool PendingFile::linkAs(const Path& name) {
    // linkat never replaces, it fails with EEXIST; commitNew rests on this. pathOf gives a link,
    // which has to be followed to reach the open file.
    return ::linkat(AT_FDCWD, pathOf(fd_).c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) == 0;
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
    AwaitedFile::find(target_, [this](AwaitedFile& file) { file.setWritten(fileFacts(fd_)); });
    // Without a SyncTogether the content is on disk before the name is given; otherwise a power
    // failure could leave the name with nothing behind it.
    return SyncTogether::takesOver(target_.parent_path()) || ::fsync(fd_) == 0;
}

bool PendingFile::close() {
    return ::close(std::exchange(fd_, -1)) == 0;
}

bool PendingFile::commit() {
    if (!makeSafe()) return false;
    if (part_.empty()) {
        if (linkAs(target_)) return syncFolder(target_.parent_path());
        keepRights();
    }
    // close comes before the move, as some file systems tell only there that writing has failed.
    // part_ is cleared only afterwards: until then the destructor deletes what it names.
    return nameIt() && close() && moveFile(part_, target_) && (part_.clear(), true);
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

}
