#include "platform/AwaitedFile.h"

#include <sys/stat.h>

#include <cerrno>
#include <mutex>
#include <unordered_map>

#include "platform/Log.h"

namespace platform {

namespace {

const Logger logger("Quillmark.Files");

std::mutex lock;
std::unordered_map<std::string, AwaitedFile*> awaited;  // by name, which no two of them share

bool keepsInodes(const Path& file) {
    const FileSystem kind = fileSystemOf(file);
    return kind == FileSystem::local || kind == FileSystem::nfs;
}
}

AwaitedFile::AwaitedFile(const Path& file, std::optional<Rights> rights)
    : name_(file.filename()), rights_(std::move(rights)) {
    const std::lock_guard guard(lock);
    awaited[name_] = this;
}

AwaitedFile::~AwaitedFile() {
    const std::lock_guard guard(lock);
    awaited.erase(name_);
}

void AwaitedFile::find(const Path& file, const std::function<void(AwaitedFile&)>& use) {
    const std::lock_guard guard(lock);
    const auto found = awaited.find(file.filename());
    if (found != awaited.end()) use(*found->second);
}

bool AwaitedFile::isReplaced(const Path& file) const {
    struct stat now;
    if (::lstat(file.c_str(), &now) != 0) return false;
    if (!written_) return keepsInodes(file);  // else its share was away when it was written
    // A free inode is soon used again, by files of others. Some file systems number theirs anew at any time.
    // The owner tells nothing: administrators change that of whole folders.
    return uint64_t(now.st_size) != written_->size || (now.st_ino != written_->inode && keepsInodes(file));
}

bool AwaitedFile::move(const Path& from, const Path& to) const {
    // Names may also be exchanged at the very moment of the move.
    if (!isReplaced(from)) {
        if (!moveFile(from, to)) return false;
        if (!isReplaced(to)) return true;
    }
    logger.error("somebody has put another file in the place of ", name_);
    return fail(EEXIST);
}

}
