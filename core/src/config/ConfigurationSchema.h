#pragma once

#include "core/src/config/XmlSettings.h"

namespace Quillmark::Configuration {

// Every key of the configuration file, from the root element on.
const Element& ConfigurationSchema();

}
