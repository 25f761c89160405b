/*
 * Turns a batch into a note on disk and back, so that filing can go on where it stopped. The
 * fields carry no names: Write and Read depend on the same order and on the counts written before
 * documents and outputs, so a change in one needs the same change in the other. Digests follow
 * after all documents, where a note without them can still be read. The number of placed documents
 * travels beside the fields, since it grows while the files move.
 */
#include "core/src/engines/batch/BatchRecord.h"

#include "apiext/src/Base64Coder.h"
#include "apiext/src/Text.h"
#include "core/src/filing/NoteFields.h"
#include "platform/Note.h"

namespace text = cordelapi::text;
using cordelapi::core::Base64Coder;

namespace {

constexpr const char* ending = ".unfinished";
// 256 << 20 is 268,435,456 bytes, the limit given to readNote.
constexpr size_t mostBytes = 256 << 20;

// Of the file that has this name now, if it is still the same.
platform::FileFacts FactsOf(const platform::Path& file, NoteReader& in) {
    // Read before anything is checked: the reader has to get past these fields even when the file
    // has gone.
    platform::FileFacts facts = in.facts();
    auto now = platform::fileFacts(file);
    if (!now) now = platform::fileFacts(file.parent_path());  // it may be hidden for a moment
    // Only the device is taken from now, as its number can differ after a new mount or on another
    // server. The rest stays as written, so that a replaced file can still be told apart.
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
    // Without facts, default ones are written, so that the fields behind them keep their places.
    const auto facts = [](const UsedFile& file) { return file.facts.value_or(platform::FileFacts{}); };
    const auto digest = [](const UsedFile& file) {
        return Base64Coder::encodeBase64Byte(file.digest.data(), int(file.digest.size()));
    };
    // An owner of -1 means none; Read accepts only numbers from 0 up.
    add(path(batch.index), facts(batch.usedIndex), batch.name, int64_t(batch.size), int64_t(batch.stored),
        batch.owner ? int64_t(*batch.owner) : -1, int64_t(batch.documents.size()));
    for (const BatchDocument& document : batch.documents) {
        const char fate = document.fate;
        add(path(document.file), std::string_view(&fate, 1), facts(document.used),
            int64_t(document.signedOnce), int64_t(document.outputs.size()));
        for (const StagedDocument& output : document.outputs)
            add(path(output.copy), output.source, output.target);
    }
    add(int64_t(0), digest(batch.usedIndex));  // older versions end with a time
    for (const BatchDocument& document : batch.documents) add(digest(document.used));
    return platform::writeNote(file, out.text(), batch.placed);
}

std::optional<Batch> batch_record::Read(const platform::Path& file) {
    Batch batch;
    const auto content = platform::readNote(file, mostBytes, &batch.placed);
    if (!content) return std::nullopt;
    NoteReader in(*content);
    batch.record = file;
    // Filing goes by this: in a resumed batch, a source that is missing counts as filed already.
    batch.resumed = true;
    batch.index = in.field();
    batch.usedIndex.facts = FactsOf(batch.index, in);
    batch.name = text::fromPath(in.field());
    batch.size = int(in.number());
    batch.stored = in.number();
    if (const int64_t owner = in.number(); owner >= 0) batch.owner = uint32_t(owner);
    for (int64_t documents = in.number(); documents > 0; --documents) {
        BatchDocument& document = batch.documents.emplace_back(in.field());
        const std::string_view fate = in.field();
        document.fate = fate.empty() ? BatchDocument::Kept : BatchDocument::Fate(fate.front());
        document.used.facts = FactsOf(document.file, in);
        document.signedOnce = in.number();
        for (int64_t outputs = in.number(); outputs > 0; --outputs) {
            StagedDocument& output = document.outputs.emplace_back();
            output.isPromised = true;
            output.copy = in.field();
            output.source = text::fromPath(in.field());
            output.target = text::fromPath(in.field());
        }
    }
    if (!in.isAtEnd()) in.field();
    // Where an older version has written none, only the time tells.
    const auto digest = [&] {
        return in.isAtEnd() ? platform::Bytes(1) : Base64Coder::decodeBase64byte(text::fromPath(in.field()));
    };
    // The same order as in Write: the index first, then the documents.
    batch.usedIndex.digest = digest();
    for (BatchDocument& document : batch.documents) document.used.digest = digest();
    return batch;
}
