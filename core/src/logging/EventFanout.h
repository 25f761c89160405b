#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

#include "core/src/logging/ILogTarget.h"

// One place for a log target. It passes one event at a time, and whoever takes the target out waits for the
// event being written. The lock is recursive because a target may itself cause an event.
class LogTargetSlot {
public:
    explicit LogTargetSlot(ILogTarget* target = nullptr) : m_target(target) {}

    void LogEvent(event::Severity severity, event::Module module, const wxString& file,
                  const wxString& message) {
        std::lock_guard lock(m_mutex);
        if (m_target) m_target->LogEvent(severity, module, file, message);
    }
    void Set(ILogTarget* target) {
        std::lock_guard lock(m_mutex);
        m_target = target;
    }

private:
    std::recursive_mutex m_mutex;
    ILogTarget* m_target;
};

// Log targets that come and go while other threads log. A slow target (a mail takes seconds) delays nobody
// but those who log to it.
class EventFanout {
public:
    void LogEvent(event::Severity severity, event::Module module, const wxString& file,
                  const wxString& message);
    // A target registered twice gets every event twice.
    void Register(ILogTarget* target);
    // Takes one registration away. Afterwards the target is no longer in use through it.
    void Unregister(ILogTarget* target);

private:
    struct Entry {
        explicit Entry(ILogTarget* key) : key(key), slot(key) {}
        ILogTarget* const key;
        LogTargetSlot slot;
    };

    std::mutex m_mutex;  // guards the map, never held while a target works
    std::map<uint64_t, std::shared_ptr<Entry>> m_entries;
    uint64_t m_nextId = 0;
};
