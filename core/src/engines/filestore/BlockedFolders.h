#pragma once

#include <wx/datetime.h>

#include <map>

#include "platform/Files.h"

class IEventLog;

// The input folders that other programs block by marker files. The operator is told when a block begins and
// when it ends, however many scans it lasts.
class BlockedFolders {
public:
    BlockedFolders(IEventLog& events, platform::Path input, platform::Path output);

    // A marker in the folder, in one above it, or at the same place of the output tree blocks it.
    bool IsBlocked(const platform::Path& folder);
    bool WasBlocked(const platform::Path& folder) const { return m_blockedSince.contains(folder); }

private:
    bool HasMarker(const platform::Path& folder) const;

    IEventLog& m_events;
    const platform::Path m_input, m_output;
    std::map<platform::Path, wxDateTime> m_blockedSince;
};
