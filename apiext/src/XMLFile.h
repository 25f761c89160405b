#pragma once

#include <memory>

#include "platform/Files.h"

class wxXmlDocument;

namespace cordelapi::core {

// Reads a whole file. Null when it is missing, larger than the limit or no XML; the log says where XML
// breaks.
std::unique_ptr<wxXmlDocument> LoadXmlFile(const platform::Path& file, size_t limit = SIZE_MAX);
// Null also when it has more elements and attributes than that: each takes much more memory than its text.
std::unique_ptr<wxXmlDocument> ParseXml(platform::ByteView xml, size_t mostParts);

}
