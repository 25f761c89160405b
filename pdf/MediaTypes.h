#pragma once

#include <string_view>

// The kind of a file by its extension, such as ".pdf"; empty for an extension that is not known.
std::string_view mediaType(std::string_view extension);
