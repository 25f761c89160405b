#pragma once

#include <wx/string.h>

#include <string>

#include "core/src/logging/Event.h"
#include "platform/Time.h"

namespace event {

// Events as people read them.
const char* SeverityWord(Severity severity);
wxString ModuleWord(Module module);  // in the current message language

// The local time in strftime's form.
std::string LocalTime(const char* format, int64_t time = platform::now().time);

// UTF-8 text of an event without its line breaks: a document's name must not look like an event of its own.
std::string OneLine(std::string text);

}
