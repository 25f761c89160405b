#pragma once

#include <wx/string.h>

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// One document in a text index of Kofax Capture: values in double quotes, with labels between them. Values
// are octets and stay as they are.
struct KofaxIndexEntry {
    enum Position {
        BatchClass = 0,
        DocumentId = 3,
        CreationTime = 5,
        CreationDate = 7,
        BatchName = 9,
        OperatorName = 11,
        DocumentClass = 13,
        BatchSize = 15,
        DocumentPath = 16,
        Positions
    };
    std::array<std::string, Positions> values;

    int batchSize() const;
    // Nothing unless batch class, document and its class and path are named.
    static std::optional<KofaxIndexEntry> ParseLine(std::string_view text);
};

// The entries of an index file, still as text. One line may hold several.
std::vector<std::string_view> KofaxEntriesOf(std::string_view index);

// Entries of the same batch name in any case. What it says of the batch itself counts from the first. When a
// batch is complete, the next entry of its name begins another one.
struct KofaxBatch {
    std::vector<KofaxIndexEntry> entries;

    const std::string& operator[](KofaxIndexEntry::Position position) const {
        return entries.front().values[position];
    }
    bool isComplete() const { return int(entries.size()) == entries.front().batchSize(); }
    std::string text() const;  // as an index file
};

struct KofaxIndex {
    std::vector<KofaxBatch> batches;
    std::vector<std::string_view> invalid;  // what is no entry; part of the text that was read

    explicit KofaxIndex(std::string_view text);
};
