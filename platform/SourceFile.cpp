#include "platform/SourceFile.h"

#include <sys/stat.h>

#include <cstdio>

#include "platform/TargetFile.h"

namespace platform {

namespace {

// Some network shares give a file another inode number now and then. One that takes its place has other
// times.
std::optional<FileFacts> withoutInode(std::optional<FileFacts> facts) {
    if (facts) facts->inode = 0;
    return facts;
}

}

SourceFile::SourceFile(const Path& root, const Path& file)
    : folder_(openFolderOf(root, file)), path_(file), name_(file.filename()) {
    if (folder_ < 0) return;
    // Opening a pipe must not wait for its writer.
    Descriptor opened(
        ::openat(folder_, name_.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    if (opened < 0) return;
    const auto facts = fileFacts(opened);
    if (!facts) return;
    if (!S_ISREG(facts->mode)) {
        errno = EINVAL;
        return;
    }
    // While anybody holds it open through the same mount, its old content is served from the cache.
    if (fileSystemOf(opened) == FileSystem::smb) ::posix_fadvise(opened, 0, 0, POSIX_FADV_DONTNEED);
    opened_ = *facts;
    file_ = std::move(opened);
}

const Bytes& SourceFile::digest(HashAlg algorithm) const {
    Bytes& known = digests_[algorithm];
    if (!known.empty()) return known;
    if (auto read = digestFile(algorithm, content())) known = std::move(read->value);
    return known;
}

bool SourceFile::isInPlace() const {
    struct stat there;
    if (file_ < 0 || ::fstatat(folder_, name_.c_str(), &there, AT_SYMLINK_NOFOLLOW) != 0) return false;
    if (there.st_ino == opened_.inode) return true;  // it is in one folder with ours
    errno = ESTALE;
    return false;
}

bool SourceFile::isUnchangedAs(const std::string& name) const {
    struct stat there;
    if (::fstatat(folder_, name.c_str(), &there, AT_SYMLINK_NOFOLLOW) != 0) return false;
    if (there.st_ino == opened_.inode) {
        const auto now = facts();
        return now && now->isSameContent(opened_);
    }
    // Some of these number their files by name.
    return fileSystemOf(file_) == FileSystem::fuse && uint64_t(there.st_size) == opened_.size &&
           there.st_mtim.tv_sec * 1'000'000'000 + there.st_mtim.tv_nsec == opened_.modifiedNanoseconds;
}

bool SourceFile::remove() const {
    if (!isInPlace()) return false;
    // It goes out of the way before the last look: who replaces it, or begins to write to it, at this very
    // moment would lose that.
    const std::string hidden = hiddenName(name_, opened_.inode);
    if (::renameat(folder_, name_.c_str(), folder_, hidden.c_str()) != 0) return false;
    const bool isOurs = isUnchangedAs(hidden) && writer() != Writer::some;
    if (isOurs && ::unlinkat(folder_, hidden.c_str(), 0) == 0) return true;
    const int error = isOurs ? errno : ESTALE;
    putBack(place(), opened_.inode);
    errno = error;
    return false;
}

bool SourceFile::moveTo(const Path& target) const {
    if (!isInPlace()) return false;
    if (moveFile(place(), target)) return true;
    if (errno != EXDEV) return false;
    if (writer() == Writer::some) {  // what is still to come would be lost
        errno = EBUSY;
        return false;
    }
    return copyFile(content(), target) && SyncTogether::syncNow() && remove();
}

bool SourceFile::isRemovable() const {
    struct stat own, folder;
    if (::faccessat(folder_, ".", W_OK | X_OK, AT_EACCESS) != 0 || ::fstat(folder_, &folder) != 0)
        return false;
    if (!(folder.st_mode & S_ISVTX)) return true;
    const uid_t user = ::geteuid();
    if (user == 0 || user == folder.st_uid) return true;
    if (::fstat(file_, &own) == 0 && user == own.st_uid) return true;
    errno = EPERM;
    return false;
}

bool SourceFile::isOursAlone() const {
    struct stat own;
    return ::fstat(file_, &own) == 0 && own.st_uid == ::geteuid() && own.st_nlink == 1 &&
           (own.st_mode & (S_IWGRP | S_IWOTH)) == 0;
}

bool BusyFiles::isBusy(const SourceFile& file) {
    const Writer writer = file.writer();
    if (writer != Writer::unknown) return writer == Writer::some;
    const auto facts = withoutInode(file.facts());
    if (!facts) return true;
    const auto now = Clock::now();
    forgetOld(now);
    const auto [sight, isNew] = seen_.try_emplace(file.path(), Sight{*facts, now, now});
    if (sight->second.facts != *facts) sight->second = {*facts, now, now};
    sight->second.last = now;
    return now - sight->second.since < quiet_;
}

bool BusyFiles::isKnownBusy(const Path& file) const {
    const auto sight = seen_.find(file);
    return sight != seen_.end() && sight->second.facts == withoutInode(fileFacts(file)) &&
           Clock::now() - sight->second.since < quiet_;
}

void BusyFiles::forgetOld(Clock::time_point now) {
    if (now - tidied_ < std::chrono::minutes(1)) return;
    tidied_ = now;
    std::erase_if(seen_, [&](const auto& entry) { return now - entry.second.last > std::chrono::hours(1); });
}

}
