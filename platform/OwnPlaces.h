#pragma once
// What belongs to the server itself: certificates with their keys, its configuration and settings. Whoever
// names a path to it (a row of a database, an index file) could have these signed, shown or replaced. So
// SourceFile and TargetFile, through which everything goes that others have named, refuse them with EPERM.

#include "platform/Files.h"

namespace platform {

// For the life of the process. A file, or a folder with all that is below it.
void keepToOurselves(const Path& place);
// The folder's files, but not what lies in folders below it: these may be for documents.
void keepFilesToOurselves(const Path& folder);

// Where the folder was opened, so no link leads past this.
bool isOurOwn(int openFolder, const std::string& name);

}
