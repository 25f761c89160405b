#pragma once

#include <wx/string.h>

#include <optional>
#include <vector>

#include "core/src/filing/StagedDocument.h"
#include "core/src/filing/UsedFile.h"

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
    UsedFile used;                        // what was shown, signed or rejected
    uint64_t converted = 0;               // size of the PDF that was made of it
    std::vector<StagedDocument> outputs;  // what goes to the output folder with the batch

    // False when the source has gone, or another document has its name.
    bool isThere() const { return used.IsAt(file); }
};

// Documents that go out together or not at all, as an index file names them.
struct Batch {
    platform::Path index;
    UsedFile usedIndex;
    wxString name, operatorName;
    int size = 0;
    std::vector<BatchDocument> documents;
    // Where they come from a folder that the index file chose: who wrote it, and whose documents it may name.
    std::optional<uint32_t> owner;
    wxString problem;       // why the index file can't be used, where there is more to say
    bool stored = false;    // else rejected
    platform::Path record;  // says what is to happen to it, from the first file that moves to the last
    bool resumed = false;   // a server has begun to file it before
    uint32_t placed = 0;    // how many documents, in their order, have got their places

    uint32_t numberOf(const BatchDocument& document) const {  // from 1
        return uint32_t(&document - documents.data()) + 1;
    }
    bool isForeign(const platform::SourceFile& source) const {
        return owner && source.opened().owner != *owner;
    }
};
