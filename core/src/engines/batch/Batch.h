#pragma once

#include <wx/string.h>

#include <optional>
#include <vector>

#include "core/src/engines/StagedDocument.h"
#include "platform/SourceFile.h"

// In any case: ".pdf"
bool HasExtension(const platform::Path& file, const char* extension);

struct BatchDocument {
    // What becomes of its source when the batch is filed.
    enum Fate : char { Rejected = 'r', Delivered = 'd', Kept = 'k' };

    explicit BatchDocument(platform::Path file) : file(std::move(file)) {}

    platform::Path file;
    bool selected = false;  // for the operator to look at
    bool reviewed = false, confirmed = true;
    bool signedOnce = false;
    Fate fate = Rejected;
    std::optional<platform::FileFacts> facts;  // of the content that was shown or signed
    std::vector<StagedDocument> outputs;       // what goes to the output folder with the batch
};

// Documents that go out together or not at all, as an index file names them.
struct Batch {
    platform::Path index;
    platform::FileFacts indexFacts{};
    wxString name, operatorName;
    int size = 0;
    std::vector<BatchDocument> documents;
    // Where they come from a folder that the index file chose: who wrote it, and whose documents it may name.
    std::optional<uint32_t> owner;
    bool stored = false;   // else rejected
    bool resumed = false;  // a server that was killed has begun to file it
    bool isOld = false;    // so long ago that signed copies may have been dropped since

    bool isForeign(const platform::SourceFile& source) const {
        return owner && source.opened().owner != *owner;
    }
};
