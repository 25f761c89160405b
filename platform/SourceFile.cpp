#include "platform/SourceFile.h"

#include <sys/stat.h>

#include <cstdio>

#include "platform/TargetFile.h"

namespace platform {

namespace {

// Of a document that is being deleted.
std::string endingOf(uint64_t inode) {
    return "." + std::to_string(inode) + ".removed";
}

Path nameBefore(const std::string& hidden, uint64_t inode) {
    return hidden.substr(1, hidden.size() - 1 - endingOf(inode).size());
}

// Where its name is taken again, the other one of two new documents gets a name of its own.
void putBack(const Path& folder, const std::string& hidden, const Path& name, uint64_t inode) {
    const Path kept = shortName(name);
    const std::string other = kept.stem().native() + "-" + std::to_string(inode) + kept.extension().native();
    if (!moveNoReplace(folder / hidden, folder / name)) moveNoReplace(folder / hidden, folder / other);
}

// Some network shares give a file another inode number now and then. One that takes its place has other
// times.
std::optional<FileFacts> withoutInode(std::optional<FileFacts> facts) {
    if (facts) facts->inode = 0;
    return facts;
}

}

Path hiddenName(const Path& file, uint64_t inode) {
    const std::string name = file.filename(), ending = endingOf(inode);
    return file.parent_path() / (name.ends_with(ending) ? name : "." + shortName(name) + ending);
}

void putBackHidden(const Path& folder) {
    std::vector<std::pair<std::string, uint64_t>> found;
    for (const Path& file : hiddenFiles(folder, ".removed")) {
        const auto facts = fileFacts(file);
        if (facts && file.native().ends_with(endingOf(facts->inode)))
            found.emplace_back(file.filename(), facts->inode);
    }
    for (const auto& [hidden, inode] : found) putBack(folder, hidden, nameBefore(hidden, inode), inode);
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

bool SourceFile::remove() const {
    if (!isInPlace()) return false;
    // It goes out of the way before the last look: who replaces it, or begins to write to it, at this very
    // moment would lose that.
    const std::string hidden = hiddenName(name_, opened_.inode);
    if (::renameat(folder_, name_.c_str(), folder_, hidden.c_str()) != 0) return false;
    struct stat there;
    const auto now = facts();
    const bool isOurs = ::fstatat(folder_, hidden.c_str(), &there, AT_SYMLINK_NOFOLLOW) == 0 &&
                        there.st_ino == opened_.inode && now && now->isSameContent(opened_) &&
                        writer() != Writer::some;
    if (isOurs && ::unlinkat(folder_, hidden.c_str(), 0) == 0) return true;
    const int error = isOurs ? errno : ESTALE;
    putBack("/proc/self/fd/" + std::to_string(int(folder_)), hidden,
            name_ == hidden ? nameBefore(hidden, opened_.inode) : Path(name_), opened_.inode);
    errno = error;
    return false;
}

bool SourceFile::moveTo(const Path& target) const {
    if (!isInPlace()) return false;
    if (::renameat(folder_, name_.c_str(), AT_FDCWD, target.c_str()) == 0)
        return syncFolder(target.parent_path());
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
