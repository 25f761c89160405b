#include "core/src/engines/filestore/BlockedFolders.h"

#include "apiext/src/Text.h"
#include "core/src/vocabulary/IEventLog.h"
#include "core/src/vocabulary/Msg.h"

using platform::Path;

BlockedFolders::BlockedFolders(IEventLog& events, Path input, Path output)
    : m_events(events), m_input(std::move(input)), m_output(std::move(output)) {}

bool BlockedFolders::HasMarker(const Path& folder) const {
    const auto exists = [](const Path& marker) { return platform::fileFacts(marker).has_value(); };
    for (Path offset = folder == m_input ? Path() : folder.lexically_relative(m_input);;
         offset = offset.parent_path()) {
        if (exists(m_input / offset / ".upload")) return true;
        // Programs in the field also write the misspelt name.
        if (exists(m_output / offset / ".download") || exists(m_output / offset / ".downlad")) return true;
        if (offset.empty()) return false;
    }
}

bool BlockedFolders::IsBlocked(const Path& folder) {
    const bool blocked = HasMarker(folder);
    const auto block = m_blockedSince.find(folder);
    if (blocked == (block != m_blockedSince.end())) return blocked;

    const wxString name = cordelapi::text::fromBytes(folder.native());
    if (blocked) {
        m_blockedSince.emplace(folder, wxDateTime::Now());
        m_events.LogEvent(event::Info, event::Signature, name, CMsg::Format(msg::FolderLocked, name));
    } else {
        m_events.LogEvent(event::Info, event::Signature, name,
                          CMsg::Format(msg::FolderUnlocked, name, block->second.Format("%d.%m.%y %H:%M:%S")));
        m_blockedSince.erase(block);
    }
    return blocked;
}
