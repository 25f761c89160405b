#pragma once

#include <wx/string.h>

#include "core/src/logging/Event.h"

namespace event {

const char* SeverityWord(Severity severity);
// In the current message language.
wxString ModuleWord(Module module);

}
