#pragma once

#include <wx/string.h>

#include <functional>
#include <memory>

#include "core/src/filing/UsedFile.h"
#include "platform/AwaitedFile.h"
#include "platform/TargetFile.h"

class TaskDocumentDescriptor;

// A signed document that waits beside its place, under a hidden name, until its engine places it. Otherwise
// it is dropped at the end of its scope, and what stands in the place already was never touched.
class StagedDocument {
public:
    StagedDocument() = default;
    // `target` is the document's destination file, or a name beside it.
    StagedDocument(const TaskDocumentDescriptor& document, wxString target);
    StagedDocument(StagedDocument&& other) noexcept { *this = std::move(other); }
    StagedDocument& operator=(StagedDocument&& other) noexcept;
    ~StagedDocument() { Drop(); }

    explicit operator bool() const { return !copy.empty(); }
    void Drop();

    // To write, read or place the copy: its path() leads to it, and beside() to what else is in its folder.
    platform::TargetFile Open() const;

    // Where the copy goes into its source's own folder: whether that source is still the one that was signed.
    // A newer document must not be replaced by an old one, nor a deleted one come back.
    bool IsCurrent() const;
    // Between names that lead to the copy and to its place. Fails with EEXIST when somebody has put another
    // file in the place of the copy.
    bool Move(const platform::Path& from, const platform::Path& to) const;

    // A record on disk says that it will be placed: the copy then stays, whatever happens to this object.
    bool isPromised = false;
    // Names, which others may have turned into links by now.
    platform::Path copy;
    wxString source, target;
    platform::Path root;             // the target folder as configured; empty: the copy's own folder
    std::function<void()> onPlaced;  // reports the success

private:
    platform::Path m_original;  // empty: it lies elsewhere
    UsedFile m_signed;
    std::unique_ptr<platform::AwaitedFile> m_awaited;  // unless it was written elsewhere
};

// A hidden name in the folder that nobody else uses.
platform::Path StagingPath(const platform::Path& folder);
// Drops what processes that were killed have left under such names.
void DropAbandoned(const platform::Path& folder, std::chrono::minutes age);
// Of signed ones: a batch may wait for long, and the server that signs it needn't be this one.
inline constexpr std::chrono::hours abandoned{24 * 7};
