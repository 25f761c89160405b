#pragma once

#include <wx/string.h>

#include <functional>

#include "platform/Files.h"

// A signed document that waits beside its place, under a hidden name, until its engine places it. Otherwise
// it is dropped at the end of its scope, and what stands in the place already was never touched.
class StagedDocument {
public:
    StagedDocument() = default;
    StagedDocument(wxString source, wxString target);
    StagedDocument(StagedDocument&& other) noexcept { *this = std::move(other); }
    StagedDocument& operator=(StagedDocument&& other) noexcept;
    ~StagedDocument() { Drop(); }

    explicit operator bool() const { return !copy.empty(); }
    void Drop();

    // A record on disk says that it will be placed: the copy then stays, whatever happens to this object.
    bool isPromised = false;
    platform::Path copy;
    wxString source, target;
    std::function<void()> onPlaced;  // reports the success
};

// A hidden name in the folder that nobody else uses.
platform::Path StagingPath(const platform::Path& folder);
// Drops what processes that were killed have left under such names.
void DropAbandoned(const platform::Path& folder, std::chrono::minutes age);
