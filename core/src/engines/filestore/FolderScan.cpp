/*
 * Walks a folder tree depth first and remembers device and inode of each folder, so that one
 * reached by two paths is taken once.
 */
#include "core/src/engines/filestore/FolderScan.h"

#include <set>

using platform::Path;

std::vector<Path> FoldersToScan(const Path& root, bool recursive, const std::vector<Path>& except) {
    // Here neither the existence of root nor `except` is looked at.
    if (!recursive) return {root};
    std::vector<Path> found;
    std::set<std::pair<uint64_t, uint64_t>> seen;
    const auto isNew = [&](const Path& folder) {
        const auto facts = platform::fileFacts(folder);
        return facts && seen.emplace(facts->device, facts->inode).second;
    };
    // Entered as seen before the walk begins, so visit turns back at them and never gets to what
    // they hold.
    for (const Path& folder : except) isNew(folder);
    const auto isReal = [](const std::filesystem::directory_entry& entry) {
        std::error_code gone;
        return !entry.is_symlink(gone);
    };
    const auto visit = [&](const Path& folder, const auto& self) -> void {
        if (!isNew(folder)) return;
        found.push_back(folder);
        for (const Path& below : platform::listFolder(folder, platform::Listing::folders, 0, isReal))
            self(below, self);
    };
    visit(root, visit);
    return found;
}
