#pragma once

#include <wx/string.h>

namespace Quillmark::Configuration {

class CConfiguration;

// False when this is no configuration file; the configuration is then unchanged.
bool ReadConfiguration(const wxString& file, CConfiguration& configuration);

// Readable by its owner only. The old file stays until the new one is complete.
bool WriteConfiguration(const wxString& file, CConfiguration& configuration);

}
