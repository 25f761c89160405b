#pragma once

#include <functional>

#include "core/src/logging/ILogTarget.h"

// Writes events to the standard output; in the journal of systemd each has its priority.
class ConsoleLogger : public ILogTarget {
public:
    // onWork: called for each event that work brings, in contrast to connections of the remote console.
    explicit ConsoleLogger(std::function<void()> onWork);
    void Initialize(IEngineHost*) override {}
    void LogEvent(event::Severity severity, event::Module module, const wxString& file,
                  const wxString& message) override;

private:
    const std::function<void()> m_onWork;
    const bool m_journal;
};
