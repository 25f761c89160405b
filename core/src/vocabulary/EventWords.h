#pragma once

#include <wx/string.h>

#include <string>

#include "core/src/vocabulary/Event.h"
#include "platform/Time.h"

namespace event {

// Events as people read them.
const char* SeverityWord(Severity severity);
wxString ModuleWord(Module module);  // in the current message language

// The local time in strftime's form.
std::string LocalTime(const char* format, int64_t time = platform::now().time);

// A document's name or message must not look like a line of its own.
wxString OneLine(wxString text);

}
