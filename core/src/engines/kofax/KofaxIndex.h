#pragma once

#include <wx/string.h>

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// One document in a text index of Kofax Capture: values in double quotes, with labels between them. Values
// are octets, stay as they are, and are part of the text that was read.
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
    std::array<std::string_view, Positions> values;

    int batchSize() const;
    // Nothing unless batch class, document and its class and path are named.
    static std::optional<KofaxIndexEntry> ParseLine(std::string_view text);
};

// Hands over the entries of an index file, still as text, until `take` answers false. One line may hold
// several.
void ForEachKofaxEntry(std::string_view index, const std::function<bool(std::string_view)>& take);

// Entries of the same batch name in any case. What it says of the batch itself counts from the first. When a
// batch is complete, the next entry of its name begins another one.
struct KofaxBatch {
    std::vector<KofaxIndexEntry> entries;

    std::string_view operator[](KofaxIndexEntry::Position position) const {
        return entries.front().values[position];
    }
    bool isComplete() const { return int(entries.size()) == entries.front().batchSize(); }
    // Appends its entries as those of an index file. False when that gets longer than such a file may be:
    // each repeats what the first one says.
    bool AppendTo(std::string& text) const;
};

struct KofaxIndex {
    static constexpr size_t mostBytes = 64 << 20;  // some 200,000 documents

    std::vector<KofaxBatch> batches;
    size_t invalid = 0;  // parts that are no entry
    std::string rest;    // these parts, in lines

    explicit KofaxIndex(std::string_view text);
};
