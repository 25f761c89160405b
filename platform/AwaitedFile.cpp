#include "platform/AwaitedFile.h"

#include <mutex>
#include <unordered_map>

namespace platform {

namespace {

std::mutex lock;
std::unordered_map<std::string, AwaitedFile*> awaited;  // by name, which no two of them share

}

AwaitedFile::AwaitedFile(const Path& file, std::optional<FileFacts> rights)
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

// Nobody else can make a file that belongs to us. Its inode says less: a free one is soon used again, and
// some network shares number their files anew from time to time.
bool AwaitedFile::isReplaced(const Path& file) const {
    const Descriptor there(file.c_str(), O_PATH | O_NOFOLLOW);
    const auto now = there < 0 ? std::nullopt : fileFacts(there);
    return now && (!written_ || now->owner != written_->owner || now->size != written_->size);
}

}
