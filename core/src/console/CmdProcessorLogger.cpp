/*
 * Keeps the latest log events in memory in the order of their numbers, so the ends of the deque
 * give the first and last number, and a range is copied out by comparing numbers.
 */
#include "core/src/console/CmdProcessorLogger.h"

#include <algorithm>

#include "core/src/config/Configuration.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "platform/Time.h"

void CmdProcessorLogger::LogEvent(event::Severity severity, event::Module module, const wxString& file,
                                  const wxString& message) {
    if (!m_core || module == event::RemoteConnector) return;
    const auto config = m_core->GetConfig();
    if (config && severity < config->GetRemoteConnDescriptor()->GetEvtThreshold()) return;

    const std::lock_guard lock(m_mutex);
    // The number is taken after the filters and under the lock, so events left out use none up and
    // the deque stays sorted.
    m_events.push_back({m_nextId++, module, severity, platform::now().time, file, message});
    // Cut in blocks: the 501st entry leaves the newest 300, so of numbers 1 to 501 those from 202
    // stay.
    if (m_events.size() > mostEvents) m_events.erase(m_events.begin(), m_events.end() - keptEvents);
}

int CmdProcessorLogger::GetFirstEventId() const {
    const std::lock_guard lock(m_mutex);
    return m_events.empty() ? -1 : m_events.front().id;
}

int CmdProcessorLogger::GetLastEventId() const {
    const std::lock_guard lock(m_mutex);
    return m_events.empty() ? -1 : m_events.back().id;
}

std::vector<EventEntry> CmdProcessorLogger::GetEvents(int first, int last) const {
    const std::lock_guard lock(m_mutex);
    std::vector<EventEntry> found;
    std::ranges::copy_if(m_events, std::back_inserter(found),
                         [&](const EventEntry& entry) { return entry.id >= first && entry.id <= last; });
    return found;
}
