#include "core/src/engines/batch/BatchRecord.h"

#include "apiext/src/Text.h"
#include "core/src/filing/NoteFields.h"
#include "platform/Note.h"
#include "platform/Time.h"

namespace text = cordelapi::text;

namespace {

constexpr int64_t oldAge = 6 * 24 * 3600;  // other servers drop such copies after a week
constexpr const char* ending = ".unfinished";

// Of the file that has this name now, if it is still the same.
platform::FileFacts FactsOf(const platform::Path& file, NoteReader& in) {
    platform::FileFacts facts = in.facts();
    auto now = platform::fileFacts(file);
    if (!now) now = platform::fileFacts(file.parent_path());  // it may be hidden for a moment
    if (now) facts.device = now->device;
    return facts;
}

}

platform::Path batch_record::NewIn(const platform::Path& indexFolder) {
    return StagingPath(indexFolder).replace_extension(ending);
}

std::vector<platform::Path> batch_record::In(const platform::Path& indexFolder) {
    return platform::hiddenFiles(indexFolder, ending);
}

bool batch_record::Write(const platform::Path& file, const Batch& batch) {
    NoteWriter out;
    const auto add = [&out](const auto&... fields) { (out.add(fields), ...); };
    const auto path = [](const platform::Path& file) { return std::string_view(file.native()); };
    add(path(batch.index), batch.indexFacts, batch.name, int64_t(batch.size), int64_t(batch.stored),
        batch.owner ? int64_t(*batch.owner) : -1, int64_t(batch.documents.size()));
    for (const BatchDocument& document : batch.documents) {
        const char fate = document.fate;
        add(path(document.file), std::string_view(&fate, 1), document.facts.value_or(platform::FileFacts{}),
            int64_t(document.signedOnce), int64_t(document.outputs.size()));
        for (const StagedDocument& output : document.outputs)
            add(path(output.copy), output.source, output.target);
    }
    out.add(batch.indexFacts.changedNanoseconds);
    return platform::writeNote(file, out.text());
}

std::optional<Batch> batch_record::Read(const platform::Path& file) {
    const auto content = platform::readNote(file);
    if (!content) return std::nullopt;
    const auto facts = platform::fileFacts(file);
    if (!facts) return std::nullopt;
    NoteReader in(*content);
    Batch batch;
    batch.record = file;
    batch.resumed = true;
    batch.index = in.field();
    batch.indexFacts = FactsOf(batch.index, in);
    batch.name = text::fromPath(in.field());
    batch.size = int(in.number());
    batch.stored = in.number();
    if (const int64_t owner = in.number(); owner >= 0) batch.owner = uint32_t(owner);
    for (int64_t documents = in.number(); documents > 0; --documents) {
        BatchDocument& document = batch.documents.emplace_back(in.field());
        const std::string_view fate = in.field();
        document.fate = fate.empty() ? BatchDocument::Kept : BatchDocument::Fate(fate.front());
        document.facts = FactsOf(document.file, in);
        document.signedOnce = in.number();
        for (int64_t outputs = in.number(); outputs > 0; --outputs) {
            StagedDocument& output = document.outputs.emplace_back();
            output.isPromised = true;
            output.copy = in.field();
            output.source = text::fromPath(in.field());
            output.target = text::fromPath(in.field());
        }
    }
    batch.indexFacts.changedNanoseconds = in.isAtEnd() ? 0 : in.number();  // older servers didn't write it
    const auto index = platform::fileFacts(batch.index);
    const int64_t then = batch.indexFacts.changedNanoseconds, now = index ? index->changedNanoseconds : 0;
    batch.isDoubtful = platform::now().time - facts->modified > oldAge || (then != 0 && now != then);
    return batch;
}
