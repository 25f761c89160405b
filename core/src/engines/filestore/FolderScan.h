#pragma once

#include <vector>

#include "platform/Files.h"

// The folders to take documents from: root, and with `recursive` all real folders below it (a link could lead
// to our own secrets), each before its own sub-folders. Those in `except`, with all that they hold, are left
// out.
std::vector<platform::Path> FoldersToScan(const platform::Path& root, bool recursive,
                                          const std::vector<platform::Path>& except);
