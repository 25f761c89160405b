/*
 * Passes each event to the registered targets in the order of their registration. The map's lock
 * is held only to find the next entry; the shared pointer then keeps that entry alive while its
 * slot's own lock guards the target's work.
 */
#include "core/src/logging/EventFanout.h"

#include <algorithm>

void EventFanout::LogEvent(event::Severity severity, event::Module module, const wxString& file,
                           const wxString& message) {
    // By number, not by position: entries may come and go between two steps.
    for (uint64_t next = 0;;) {
        std::shared_ptr<Entry> entry;
        {
            std::lock_guard lock(m_mutex);
            const auto found = m_entries.lower_bound(next);
            if (found == m_entries.end()) return;
            next = found->first + 1;
            entry = found->second;
        }
        entry->slot.LogEvent(severity, module, file, message);
    }
}

void EventFanout::Register(ILogTarget* target) {
    std::lock_guard lock(m_mutex);
    m_entries.emplace(m_nextId++, std::make_shared<Entry>(target));
}

void EventFanout::Unregister(ILogTarget* target) {
    std::shared_ptr<Entry> entry;
    {
        std::lock_guard lock(m_mutex);
        const auto found =
            std::ranges::find_if(m_entries, [&](const auto& item) { return item.second->key == target; });
        if (found == m_entries.end()) return;
        entry = found->second;
        m_entries.erase(found);
    }
    // Done outside the map's lock, since this may wait for an event in progress. A LogEvent that
    // still holds the entry then finds no target in it.
    entry->slot.Set(nullptr);
}
