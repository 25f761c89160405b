// The end of a batch: stored, rejected or rolled back.
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <set>

#include "apiext/src/Text.h"
#include "core/src/core/Msg.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/engines/batch/BatchEngine.h"
#include "core/src/engines/batch/BatchRecord.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using platform::Path;

namespace {

const platform::Logger logger("Quillmark.CBatchEngine");

int SignaturesOf(const Batch& batch) {
    return int(std::count_if(batch.documents.begin(), batch.documents.end(),
                             [](const BatchDocument& document) { return document.signedOnce; }));
}

}

CBatchEngine::Outcome CBatchEngine::RejectBatch(Batch& batch) {
    for (BatchDocument& document : batch.documents) {
        document.outputs.clear();
        document.fate = BatchDocument::Rejected;
    }
    FileBatch(batch);
    return Rejected;
}

CBatchEngine::Outcome CBatchEngine::RollbackBatch(Batch& batch, size_t reached) {
    Log(event::Info, batch, CMsg::Format(msg::BatchCancelled, batch.name, int(reached) + 1, batch.size));
    Log(event::Info, batch, CMsg::Format(msg::BatchUndone, batch.name));
    for (BatchDocument& document : batch.documents) document.outputs.clear();
    m_backups.Remove();
    RemoveEmptied(batch);
    Log(event::Info, batch, CMsg::Format(msg::BatchRestored, batch.name, batch.size, SignaturesOf(batch)));
    return RolledBack;
}

void CBatchEngine::FileBatch(Batch& batch) {
    Log(batch.stored ? event::Success : event::Info, batch,
        CMsg::Format(batch.stored ? msg::BatchFiling : msg::BatchRejected, batch.name));
    if (!MoveFiles(batch)) return;
    RemoveEmptied(batch);
    if (batch.stored)
        Log(event::Success, batch, CMsg::Format(msg::BatchFiled, batch.name, batch.size));
    else
        Log(event::Info, batch, CMsg::Format(msg::BatchSorted, batch.name, batch.size, SignaturesOf(batch)));
}

// In an order that can be taken up at any point: what is in place is found there, and a source is gone only
// when all that came of it is safe. False: to be continued with the next scan.
bool CBatchEngine::MoveFiles(Batch& batch) {
    using platform::SyncTogether;
    const bool recorded = batch.resumed || (SyncTogether::syncNow() && batch_record::Write(m_record, batch) &&
                                            SyncTogether::syncNow());
    if (!recorded)
        logger.error(
            m_record.native(),
            " can't be written, so nobody could finish this batch after a crash: ", std::strerror(errno));
    for (BatchDocument& document : batch.documents)
        for (StagedDocument& output : document.outputs) output.isPromised = recorded;

    for (BatchDocument& document : batch.documents)
        if (!Deliver(batch, document)) return false;
    if (!SyncTogether::syncNow()) {
        logger.error("signed documents may not be safe, so their sources stay: ", std::strerror(errno));
        return false;
    }
    // What lies in a folder that is away looks as if it had been filed before.
    const auto isHere = [this] {
        return filing::IsWritableFolder(m_kind.input) && filing::IsWritableFolder(m_kind.indexInput);
    };
    // Without a record nobody could go on later, so the rest is filed as far as it can be.
    for (BatchDocument& document : batch.documents) {
        const bool isFiled = isHere() && FileSource(batch, document);
        if (!isFiled && recorded) return false;
    }
    if (!isHere() && recorded) return false;
    FileIndex(batch);
    ::unlink(m_record.c_str());
    return true;
}

// False when a stop came, or the output folder went, before the document was in its place.
bool CBatchEngine::Deliver(const Batch& batch, BatchDocument& document) {
    if (document.fate == BatchDocument::Rejected) return true;
    filing::Outputs placed;
    for (StagedDocument& output : document.outputs) {
        const Path copy = output.copy;
        if (batch.resumed && !platform::fileFacts(copy)) {
            if (!filing::IsWritableFolder(m_kind.output)) return false;
            // It was in place before the crash, or, after a long time, somebody has tidied up.
            if (!batch.isOld || platform::fileFacts(text::path(output.target))) continue;
            document.fate = BatchDocument::Rejected;
            break;
        }
        SignResultDescriptor result;
        const int answer = output.onPlaced ? Place(output, &result)
                                           : MoveIntoPlace(output).answer;
        output.copy = answer == EngineSuccess ? Path() : copy;
        if (answer == EngineSuccess) {
            placed.Add(text::path(output.target));
            continue;
        }
        if (output.isPromised && (answer == EngineNotRunning || !filing::IsWritableFolder(m_kind.output)))
            return false;
        Log(event::Error, event::Postprocessing, document.file, CMsg::Text(msg::SourceNotCopied));
        document.fate = BatchDocument::Rejected;
        // Recorded first: whoever takes the batch up again believes that what has gone was delivered.
        if (!output.isPromised || (batch_record::Write(m_record, batch) && platform::SyncTogether::syncNow()))
            placed.Remove();
        break;
    }
    return true;
}

// False when a rejected document has no room in the error folder.
bool CBatchEngine::FileSource(const Batch& batch, BatchDocument& document) {
    if (document.fate == BatchDocument::Kept) return true;
    if (document.fate == BatchDocument::Rejected) {
        const CTaskDescriptor task = TaskFor(document.file);
        const platform::SourceFile& source = task.document.getSource();
        const bool isFiled = !source && !platform::fileFacts(document.file);
        if (!isFiled && !batch.isForeign(source) && !filing::Reject(*GetCore(), task.document) &&
            !HasErrorRoom(source.opened().size)) {
            m_rejectedWaits = true;
            return false;
        }
        // Only now: until here the document could still have been delivered.
        for (StagedDocument& output : document.outputs) output.isPromised = false;
        document.outputs.clear();
        return true;
    }
    const platform::SourceFile source = Open(document.file);
    if (!source && batch.resumed) return true;
    // What has taken its name meanwhile is another document.
    const bool isSame = source && source.opened().isSameContent(*document.facts);
    if (!isSame || !source.remove())
        logger.error(document.file.native(), " stays: ", isSame ? std::strerror(errno) : "it has changed");
    return true;
}

bool CBatchEngine::HasErrorRoom(uint64_t size) const {
    return filing::IsWritableFolder(m_kind.error) && filing::HasRoom(m_kind.error, size);
}

void CBatchEngine::FileIndex(const Batch& batch) {
    const Path& folder = batch.stored ? m_kind.indexOutput : m_kind.indexError;
    for (const Path& file : IndexFiles(batch.index)) {
        const platform::SourceFile source(m_kind.indexInput, file);
        if (!source && batch.resumed) continue;
        if (file == batch.index && source && !source.opened().isSameContent(batch.indexFacts)) {
            logger.warn(file.native(), " has changed meanwhile and is read again");
            continue;
        }
        const bool done = batch.stored && m_kind.deletesStoredIndex
                              ? source.remove()
                              : filing::MoveBeside(source, folder / file.filename());
        bool isKnown = false;
        if (file == batch.index) {
            isKnown = m_unmoved.erase(file) != 0;
            if (!done) m_unmoved[file] = {batch.indexFacts, batch.stored};
        }
        if (!done && !isKnown)
            Log(event::Error, event::Postprocessing, file,
                CMsg::Text(batch.stored ? msg::SourceNotCopied : msg::NotMovedToError));
    }
}

std::vector<Path> CBatchEngine::IndexFiles(const Path& index) const {
    std::vector<Path> files{index};
    if (!m_kind.hasCompanions) return files;
    const Path sameCase = Path(index).replace_extension(".dtd");
    const Path lower = text::path(text::fromBytes(sameCase.filename().native()).Lower());
    for (const Path& companion :
         {sameCase, Path(index).replace_extension(".DTD"), index.parent_path() / lower}) {
        if (!platform::fileFacts(companion)) continue;
        files.push_back(companion);
        break;
    }
    return files;
}

// Folders that a batch had for itself. Whatever still lies in one keeps it.
void CBatchEngine::RemoveEmptied(const Batch& batch) {
    std::set<Path, std::greater<>> folders;  // each before those that hold it
    for (const BatchDocument& document : batch.documents) folders.insert(document.file.parent_path());
    const auto remove = [](const Path& root, Path folder) {
        while (platform::isBelow(root, folder) && ::rmdir(folder.c_str()) == 0) folder = folder.parent_path();
    };
    for (const Path& folder : folders) {
        if (!platform::isBelow(m_kind.input, folder)) continue;
        if (m_kind.removesEmptyFolders) remove(m_kind.input, folder);
        if (!batch.stored) remove(m_kind.output, m_kind.output / folder.lexically_relative(m_kind.input));
    }
}

void CBatchEngine::FinishInterrupted() {
    if (!platform::fileFacts(m_record)) {
        m_rejectedWaits = false;
        return;
    }
    std::optional<Batch> batch;
    try {
        batch = batch_record::Read(m_record);
    } catch (const std::runtime_error& error) {
        logger.error(m_record.native(), ": ", error.what());
        ::unlink(m_record.c_str());
    }
    if (!batch) return;
    const auto isToReject = [](const BatchDocument& document) {
        return document.fate == BatchDocument::Rejected && platform::fileFacts(document.file);
    };
    const bool waits = std::ranges::any_of(batch->documents, isToReject) && !HasErrorRoom(SizeOf(*batch));
    if (waits && !m_rejectedWaits)  // and all other batches with it
        Log(event::Error, event::Postprocessing, batch->index, CMsg::Text(msg::NotMovedToError));
    m_rejectedWaits = waits;
    if (waits) return;
    platform::SyncTogether together;
    FileBatch(*batch);
}
