#pragma once

#include <atomic>
#include <deque>
#include <mutex>
#include <vector>

#include "core/src/logging/ILogTarget.h"

// An event as the remote console shows it.
struct EventEntry {
    int id;
    event::Module module;
    event::Severity severity;
    int64_t time;  // seconds since 1970
    wxString file, message;
};

// The latest events, for a client of the remote console. Numbers begin at 1 and have no gaps; the console's
// own events are left out. Filled by all threads that log, read by that of the connection.
class CmdProcessorLogger : public ILogTarget {
public:
    void Initialize(IEngineHost* core) override { m_core = core; }
    void LogEvent(event::Severity severity, event::Module module, const wxString& file,
                  const wxString& message) override;

    // -1 when there is none.
    int GetFirstEventId() const;
    int GetLastEventId() const;
    std::vector<EventEntry> GetEvents(int first, int last) const;  // both included, oldest first

private:
    static constexpr size_t mostEvents = 500, keptEvents = 300;

    IEngineHost* m_core = nullptr;
    mutable std::mutex m_mutex;
    std::deque<EventEntry> m_events;
    int m_nextId = 1;
};
