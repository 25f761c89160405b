#pragma once

#include <wx/string.h>

#include "core/src/vocabulary/Event.h"

class IEngineHost;

// Takes the events of the core, on whatever thread they occur. The core gives one event at a time to each
// target, so a target needs no lock against itself.
class ILogTarget {
public:
    virtual ~ILogTarget() = default;
    virtual void Initialize(IEngineHost* core) = 0;
    // file: the document or file that the event is about, often empty.
    virtual void LogEvent(event::Severity severity, event::Module module, const wxString& file,
                          const wxString& message) = 0;
};
