#include "core/src/logging/EventLogLogger.h"

void EventLogLogger::LogEvent(event::Severity severity, event::Module module, const wxString&,
                              const wxString&) {
    using platform::EventType;
    // Monitors rely on this order: information is a warning, and a warning is none.
    const EventType type = severity == event::Info                                ? EventType::warning
                           : severity == event::Error || severity == event::Fatal ? EventType::error
                                                                                  : EventType::information;
    if (m_log) m_log->report(type, module, 1);
}
