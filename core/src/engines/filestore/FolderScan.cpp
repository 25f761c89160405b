#include "core/src/engines/filestore/FolderScan.h"

#include <set>

#include "apiext/src/Text.h"
#include "core/src/engines/filestore/FolderMarkers.h"
#include "core/src/vocabulary/IEventLog.h"
#include "core/src/vocabulary/Msg.h"

using platform::Path;

std::vector<Path> FoldersToScan(const Path& root, bool recursive, const std::vector<Path>& except) {
    if (!recursive) return {root};
    std::vector<Path> found;
    std::set<std::pair<uint64_t, uint64_t>> seen;
    const auto isNew = [&](const Path& folder) {
        const auto facts = platform::fileFacts(folder);
        return facts && seen.emplace(facts->device, facts->inode).second;
    };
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

FolderLocks::FolderLocks(IEventLog& events, Path input, Path output)
    : m_events(events), m_input(std::move(input)), m_output(std::move(output)) {}

bool FolderLocks::HasMarker(const Path& folder) const {
    for (Path offset = folder == m_input ? Path() : folder.lexically_relative(m_input);;
         offset = offset.parent_path()) {
        if (folder_markers::IsUploading(m_input / offset)) return true;
        if (folder_markers::IsDownloading(m_output / offset)) return true;
        if (offset.empty()) return false;
    }
}

bool FolderLocks::IsBlocked(const Path& folder) {
    const bool blocked = HasMarker(folder);
    const auto lock = m_blockedSince.find(folder);
    if (blocked == (lock != m_blockedSince.end())) return blocked;

    const wxString name = cordelapi::text::fromBytes(folder.native());
    if (blocked) {
        m_blockedSince.emplace(folder, wxDateTime::Now());
        m_events.LogEvent(event::Info, event::Signature, name, CMsg::Format(msg::FolderLocked, name));
    } else {
        m_events.LogEvent(event::Info, event::Signature, name,
                          CMsg::Format(msg::FolderUnlocked, name, lock->second.Format("%d.%m.%y %H:%M:%S")));
        m_blockedSince.erase(lock);
    }
    return blocked;
}
