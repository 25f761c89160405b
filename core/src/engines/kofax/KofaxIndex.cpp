#include "core/src/engines/kofax/KofaxIndex.h"

#include <algorithm>
#include <cstdlib>
#include <map>

#include "apiext/src/Text.h"
#include "core/src/vocabulary/Texts.h"

int KofaxIndexEntry::batchSize() const {
    return int(std::clamp(std::strtol(values[BatchSize].c_str(), nullptr, 10), 0L, long(INT32_MAX)));
}

std::optional<KofaxIndexEntry> KofaxIndexEntry::ParseLine(std::string_view text) {
    KofaxIndexEntry entry;
    for (std::string& value : entry.values) {
        const size_t start = text.find('"'), end = start == text.npos ? start : text.find('"', start + 1);
        if (end == text.npos) break;
        value = text.substr(start + 1, end - start - 1);
        text.remove_prefix(end + 1);
    }
    for (const Position needed : {BatchClass, DocumentId, DocumentClass, DocumentPath})
        if (entry.values[needed].empty()) return std::nullopt;
    return entry;
}

std::vector<std::string_view> KofaxEntriesOf(std::string_view index) {
    std::vector<std::string_view> entries;
    for (std::string_view line : LinesOf(index)) {
        for (size_t end; (end = line.find("\"\"")) != line.npos; line.remove_prefix(end + 1))
            entries.push_back(line.substr(0, end + 1));
        if (!line.empty()) entries.push_back(line);
    }
    return entries;
}

KofaxIndex::KofaxIndex(std::string_view text) {
    std::map<wxString, size_t> known;
    for (const std::string_view part : KofaxEntriesOf(text)) {
        auto entry = KofaxIndexEntry::ParseLine(part);
        if (!entry) {
            invalid.push_back(part);
            continue;
        }
        const wxString name = cordelapi::text::fromBytes(entry->values[KofaxIndexEntry::BatchName]).Lower();
        const auto [batch, isNew] = known.emplace(name, batches.size());
        if (isNew || batches[batch->second].isComplete()) {
            batch->second = batches.size();
            batches.emplace_back();
        }
        batches[batch->second].entries.push_back(std::move(*entry));
    }
}

std::string KofaxBatch::text() const {
    using Entry = KofaxIndexEntry;
    static constexpr std::pair<const char*, Entry::Position> labels[] = {
        {"{Dokument-ID}", Entry::DocumentId},
        {"{Stapelerstellungszeit}", Entry::CreationTime},
        {"{Stapelerstellungsdatum}", Entry::CreationDate},
        {"{Stapelname}", Entry::BatchName},
        {"{Name der Bedienungsperson}", Entry::OperatorName},
        {"{Dokumentenklassenname}", Entry::DocumentClass},
        {"{Stapelgroesse}", Entry::BatchSize}};
    const KofaxIndexEntry& first = entries.front();
    std::string text;
    const auto add = [&](std::string_view value, char end) { (((text += '"') += value) += '"') += end; };
    for (const KofaxIndexEntry& entry : entries) {
        add(first.values[Entry::BatchClass], ',');
        add(first.values[Entry::BatchClass], ',');
        for (const auto& [label, position] : labels) {
            const bool isOwn = position == Entry::DocumentId || position == Entry::DocumentClass;
            add(label, ',');
            add(position == Entry::BatchSize ? std::to_string(first.batchSize())
                                             : (isOwn ? entry : first).values[position],
                ',');
        }
        add(entry.values[Entry::DocumentPath], '\n');
    }
    return text;
}
