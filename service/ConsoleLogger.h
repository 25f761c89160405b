#pragma once

#include "core/src/logging/ILogTarget.h"

// Writes events to the standard output; in the journal of systemd each has its priority.
class ConsoleLogger : public ILogTarget {
public:
    ConsoleLogger();
    void Initialize(QuillmarkCore*) override {}
    void LogEvent(event::Severity severity, event::Module module, const wxString& file,
                  const wxString& message) override;

private:
    const bool m_journal;
};
