/*
 * Takes the text of an index apart into entries and groups them into batches by name.
 * ForEachKofaxEntry cuts the text into pieces, ParseLine reads the quoted values of one, and the
 * KofaxIndex constructor sorts them into batches or keeps the unreadable ones in rest. AppendTo
 * writes a batch out again in a uniform form. The entries hold views, so the text they were read
 * from has to outlive them.
 */
#include "core/src/engines/kofax/KofaxIndex.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <map>

#include "apiext/src/Text.h"
#include "core/src/vocabulary/Texts.h"

int KofaxIndexEntry::batchSize() const {
    // strtol needs a terminated string, which a view is not. Text without a number and negative
    // numbers give 0, and a number that is too large gives INT32_MAX.
    const std::string digits(values[BatchSize].substr(0, 20));
    return int(std::clamp(std::strtol(digits.c_str(), nullptr, 10), 0L, long(INT32_MAX)));
}

std::optional<KofaxIndexEntry> KofaxIndexEntry::ParseLine(std::string_view text) {
    KofaxIndexEntry entry;
    for (std::string_view& value : entry.values) {
        const size_t start = text.find('"'), end = start == text.npos ? start : text.find('"', start + 1);
        // The values found so far stay and the remaining ones are empty; whether that is enough is
        // decided below.
        if (end == text.npos) break;
        value = text.substr(start + 1, end - start - 1);
        text.remove_prefix(end + 1);
    }
    for (const Position needed : {BatchClass, DocumentId, DocumentClass, DocumentPath})
        if (entry.values[needed].empty()) return std::nullopt;
    return entry;
}

void ForEachKofaxEntry(std::string_view index, const std::function<bool(std::string_view)>& take) {
    while (!index.empty()) {
        std::string_view line = TakeLine(index);
        // Two quotes without a comma between them are the border of two entries in one line:
        // "a","b""c","d" gives "a","b" and then "c","d".
        for (size_t end; (end = line.find("\"\"")) != line.npos; line.remove_prefix(end + 1))
            if (!take(line.substr(0, end + 1))) return;
        if (!line.empty() && !take(line)) return;
    }
}

KofaxIndex::KofaxIndex(std::string_view text) {
    std::map<wxString, size_t> known;
    ForEachKofaxEntry(text, [&](std::string_view part) {
        const auto entry = KofaxIndexEntry::ParseLine(part);
        if (!entry) {
            ++invalid;
            rest.append(part);
            // The last line may still be on its way: what is appended belongs to it.
            if (part.end() != text.end()) rest.push_back('\n');
            return true;
        }
        // Lower case makes "Mail" and "MAIL" one batch.
        const wxString name = cordelapi::text::fromBytes(entry->values[KofaxIndexEntry::BatchName]).Lower();
        const auto [batch, isNew] = known.emplace(name, batches.size());
        // A complete batch takes no more entries: a further one of the same name opens a new
        // batch, and the map then points to that.
        if (isNew || batches[batch->second].isComplete()) {
            batch->second = batches.size();
            batches.emplace_back();
        }
        batches[batch->second].entries.push_back(*entry);
        return true;
    });
}

bool KofaxBatch::AppendTo(std::string& text) const {
    using Entry = KofaxIndexEntry;
    static constexpr std::pair<const char*, Entry::Position> labels[] = {
        {"{Dokument-ID}", Entry::DocumentId},
        {"{Stapelerstellungszeit}", Entry::CreationTime},
        {"{Stapelerstellungsdatum}", Entry::CreationDate},
        {"{Stapelname}", Entry::BatchName},
        {"{Name der Bedienungsperson}", Entry::OperatorName},
        {"{Dokumentenklassenname}", Entry::DocumentClass},
        {"{Stapelgroesse}", Entry::BatchSize}};
    // The batch must have an entry. What describes the batch as a whole is taken from the first,
    // so that its lines agree even where the index differs.
    const KofaxIndexEntry& first = entries.front();
    const std::string size = std::to_string(first.batchSize());
    const auto add = [&](std::string_view value, char end) { (((text += '"') += value) += '"') += end; };
    for (const KofaxIndexEntry& entry : entries) {
        add(first.values[Entry::BatchClass], ',');
        add(first.values[Entry::BatchClass], ',');
        for (const auto& [label, position] : labels) {
            const bool isOwn = position == Entry::DocumentId || position == Entry::DocumentClass;
            add(label, ',');
            add(position == Entry::BatchSize ? size : (isOwn ? entry : first).values[position], ',');
        }
        add(entry.values[Entry::DocumentPath], '\n');
        // The limit applies to the whole text, with the batches that the caller has appended
        // before. On false a part of this batch is already in it, so the text is not to be used.
        if (text.size() > KofaxIndex::mostBytes) return false;
    }
    return true;
}
