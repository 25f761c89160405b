#pragma once

#include <wx/string.h>

#include <chrono>
#include <map>
#include <optional>
#include <string_view>

#include "platform/Files.h"

// The files below a folder that index files name. Capture systems don't tell "Scan.PDF" from "scan.pdf", and
// may write an umlaut in other octets than the file system has it, or "&" as XML wants it. A folder is listed
// for many names at once, so this is for one scan.
class NamedFiles {
public:
    explicit NamedFiles(platform::Path folder) : m_folder(std::move(folder)) {}

    // As it is written when no such file exists, or several do. Nothing when it can't lie below the folder.
    std::optional<platform::Path> Find(std::string_view name);

private:
    struct Listing {
        std::map<wxString, platform::Path> names;  // empty: several are meant
        std::chrono::steady_clock::time_point holdsUntil{};
    };
    platform::Path NameIn(const platform::Path& folder, const platform::Path& written);

    const platform::Path m_folder;
    std::map<platform::Path, Listing> m_known;
};
