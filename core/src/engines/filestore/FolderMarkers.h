#pragma once

#include "platform/Files.h"

// Marker files by which other programs keep the server out of a folder while they work there.
namespace folder_markers {

inline bool IsUploading(const platform::Path& folder) {
    return platform::fileFacts(folder / ".upload").has_value();
}

// Programs in the field also write the misspelt name.
inline bool IsDownloading(const platform::Path& folder) {
    return platform::fileFacts(folder / ".download") || platform::fileFacts(folder / ".downlad");
}

}
