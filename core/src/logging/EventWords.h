#pragma once

#include <wx/string.h>

#include "core/src/logging/Event.h"

namespace event {

// Events as people read them.
const char* SeverityWord(Severity severity);
wxString ModuleWord(Module module);  // in the current message language

}
