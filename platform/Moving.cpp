// How files get other names, and how those come back that were out of the way when their server was killed.
#include <sys/stat.h>

#include <cstdio>
#include <cstdlib>

#include "platform/Files.h"

namespace platform {

namespace {

constexpr std::string_view hiddenEnding = ".removed";

std::string endingOf(uint64_t inode) {
    return "." + std::to_string(inode) + std::string(hiddenEnding);
}

// On SMB, a rename over a file that anybody has open through the same mount deletes that file, and then
// fails.
bool moveInSteps(const Path& from, const Path& to, uint64_t oldInode) {
    const Path old = hiddenName(to, oldInode);
    if (::rename(to.c_str(), old.c_str()) != 0 && errno != ENOENT) return false;
    if (moveNoReplace(from, to)) {
        ::unlink(old.c_str());
        return true;
    }
    const int problem = errno;
    putBack(to, oldInode);
    return fail(problem);
}

// The number in ".a.pdf.NUMBER.removed"; 0 in other names.
uint64_t inodeIn(const Path& hidden) {
    const std::string number = hidden.stem().extension();
    return number.empty() ? 0 : std::strtoull(number.c_str() + 1, nullptr, 10);
}

// Somebody else's file may look like ours, but has another inode. Some SMB mounts number their files anew.
bool wasHiddenByUs(const Path& hidden) {
    const uint64_t inode = inodeIn(hidden);
    if (!hidden.native().ends_with(endingOf(inode))) return false;
    const auto facts = fileFacts(hidden);
    return facts && (facts->inode == inode || fileSystemOf(hidden) == FileSystem::smb);
}

}

bool moveFile(const Path& from, const Path& to) {
    struct stat old;
    if (::lstat(to.c_str(), &old) == 0 && S_ISREG(old.st_mode) && fileSystemOf(to) == FileSystem::smb &&
        !isSameFile(from, to))
        return moveInSteps(from, to, old.st_ino);
    return ::rename(from.c_str(), to.c_str()) == 0 && syncFolder(to.parent_path());
}

bool moveNoReplace(const Path& from, const Path& to) {
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return syncFolder(to.parent_path());
    if (errno != EINVAL && errno != ENOSYS) return false;
    // A file system without that flag: a second name refuses an existing one just as well.
    if (::link(from.c_str(), to.c_str()) == 0)
        return ::unlink(from.c_str()) == 0 && syncFolder(to.parent_path());
    // Without either, a look must do. An empty file that kept the place may be stored later, over the real
    // one.
    struct stat there;
    if (errno == EEXIST || ::lstat(to.c_str(), &there) == 0) return fail(EEXIST);
    return errno == ENOENT && ::rename(from.c_str(), to.c_str()) == 0 && syncFolder(to.parent_path());
}

Path hiddenName(const Path& file, uint64_t inode) {
    const std::string name = file.filename(), ending = endingOf(inode);
    return file.parent_path() / (name.ends_with(ending) ? name : "." + shortName(name) + ending);
}

bool putBack(const Path& file, uint64_t inode) {
    const Path hidden = hiddenName(file, inode), folder = file.parent_path();
    std::string name = file.filename();
    if (file == hidden) name = name.substr(1, name.size() - 1 - endingOf(inode).size());
    const Path kept = shortName(name);
    const std::string other = kept.stem().native() + "-" + std::to_string(inode) + kept.extension().native();
    return moveNoReplace(hidden, folder / name) || (errno == EEXIST && moveNoReplace(hidden, folder / other));
}

bool putBackHidden(const Path& folder, const std::function<bool(const FileFacts&)>& isWanted) {
    bool done = true;
    for (const Path& hidden : hiddenFiles(folder, hiddenEnding)) {
        auto facts = fileFacts(hidden);
        if (!facts || !wasHiddenByUs(hidden)) continue;
        facts->inode = inodeIn(hidden);
        if (!isWanted || isWanted(*facts)) done = putBack(hidden, facts->inode) && done;
    }
    return done;
}

void putBackIfMissing(const Path& file) {
    if (fileFacts(file) || errno != ENOENT) return;
    for (const Path& hidden : hiddenFiles(file.parent_path(), hiddenEnding))
        if (isHiddenName(file, hidden)) putBack(file, inodeIn(hidden));
}

bool isHiddenName(const Path& file, const Path& hidden) {
    return hidden.native().ends_with(hiddenEnding) && hiddenName(file, inodeIn(hidden)) == hidden &&
           wasHiddenByUs(hidden);
}

}
