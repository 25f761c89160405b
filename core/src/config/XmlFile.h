#pragma once

#include <memory>

#include "platform/Files.h"

class wxXmlDocument;

// Null when the file is missing or no XML. Says nothing: the caller reports what is wrong with its file.
std::unique_ptr<wxXmlDocument> LoadXmlFile(const platform::Path& file);
