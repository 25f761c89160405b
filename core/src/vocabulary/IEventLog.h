#pragma once

#include <wx/string.h>

#include "core/src/vocabulary/Event.h"

// Where events are reported. Who does no more than that needs only this, not the core.
class IEventLog {
public:
    // file: the document or file that the event is about.
    virtual void LogEvent(event::Severity severity, event::Module module, const wxString& file,
                          const wxString& message) = 0;
    void LogEvent(event::Severity severity, event::Module module, const wxString& message) {
        LogEvent(severity, module, {}, message);
    }

protected:
    ~IEventLog() = default;
};
