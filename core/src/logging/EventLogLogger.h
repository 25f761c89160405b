#pragma once

#include <optional>

#include "core/src/logging/ILogTarget.h"
#include "platform/EventLog.h"

// Reports to the system's event log that there was an event, with its severity and module; its text stays
// here.
class EventLogLogger : public ILogTarget {
public:
    void Initialize(QuillmarkCore*) override { m_log.emplace("Quillmark"); }
    void LogEvent(event::Severity severity, event::Module module, const wxString& file,
                  const wxString& message) override;

private:
    std::optional<platform::EventLog> m_log;
};
