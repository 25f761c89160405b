#pragma once

#include <wx/string.h>

#include <optional>

#include "platform/Files.h"

// A companion file that gives one document, or all documents of a folder, a signature reason and location
// of their own. What it leaves out stays empty: as configured.
struct MetaFile {
    wxString reason;
    wxString location;
    wxString recipient, subject, body;  // for a mail; signing doesn't use them
};

// Records of the form "reason|location|..."; a later one overwrites what it sets, and lines that begin with
// ";" are comments.
std::optional<MetaFile> ReadCsvMetaFile(const platform::Path& file);

// <MetaInformation> with <Reason> and <Location>, names in any case.
std::optional<MetaFile> ReadXmlMetaFile(const platform::Path& file);
