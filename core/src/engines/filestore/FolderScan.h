#pragma once

#include <wx/datetime.h>

#include <map>
#include <vector>

#include "platform/Files.h"

class IEventLog;

// The folders to take documents from: root, and with `recursive` all real folders below it (a link could lead
// to our own secrets), each before its own sub-folders. Those in `except`, with all that they hold, are left
// out.
std::vector<platform::Path> FoldersToScan(const platform::Path& root, bool recursive,
                                          const std::vector<platform::Path>& except);

// The input folders that other programs block by marker files. The operator is told when a block begins and
// when it ends, however many scans it lasts.
class FolderLocks {
public:
    FolderLocks(IEventLog& events, platform::Path input, platform::Path output);

    // A marker in the folder, in one above it, or at the same place of the output tree blocks it.
    bool IsBlocked(const platform::Path& folder);
    bool WasBlocked(const platform::Path& folder) const { return m_blockedSince.contains(folder); }

private:
    bool HasMarker(const platform::Path& folder) const;

    IEventLog& m_events;
    const platform::Path m_input, m_output;
    std::map<platform::Path, wxDateTime> m_blockedSince;
};
