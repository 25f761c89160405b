/*
 * Opens the folders from a root down to a file one by one, each relative to the one before.
 * TargetFile keeps the last descriptor and makes its path from that, adding only the file's own
 * name.
 */
#include "platform/TargetFile.h"

#include <string>

#include "platform/OwnPlaces.h"

namespace platform {

namespace {

constexpr int folderFlags = O_PATH | O_DIRECTORY | O_CLOEXEC;

// The part of `file` below `root`, with its separator; empty when it lies elsewhere.
std::string_view partBelow(std::string_view root, std::string_view file) {
    while (root.ends_with('/')) root.remove_suffix(1);
    return file.starts_with(root) ? file.substr(root.size()) : std::string_view();
}

}

Descriptor openFolderOf(const Path& root, const Path& file) {
    std::string_view rest = partBelow(root.native(), file.native());
    // With root "/srv/out", "/srv/outer/a" leaves "er/a", which has no leading slash and is
    // refused.
    if (!rest.starts_with('/') || rest.ends_with("/..") || rest.find("/../") != rest.npos) {
        errno = ELOOP;
        return Descriptor();
    }
    Descriptor folder(::open(root.c_str(), folderFlags));
    // For "/sub/a.pdf" the empty name is skipped, "sub" is opened, and "a.pdf" stays unopened.
    for (size_t end; folder >= 0 && (end = rest.find('/')) != rest.npos; rest.remove_prefix(end + 1)) {
        const std::string name(rest.substr(0, end));
        if (name.empty()) continue;
        folder = Descriptor(::openat(folder, name.c_str(), folderFlags | O_NOFOLLOW));
        if (folder < 0 && errno == ENOTDIR) errno = ELOOP;  // what is told of a link to a folder
    }
    if (folder < 0 || !isOurOwn(folder, file.filename())) return folder;
    errno = EPERM;
    return Descriptor();
}

// folder_ must stay declared before path_, which is made from it.
TargetFile::TargetFile(const Path& root, const Path& file)
    : folder_(openFolderOf(root, file)), path_(pathOf(folder_) + "/" + file.filename().native()) {}

}
