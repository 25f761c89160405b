// The end of a batch: stored, rejected or rolled back.
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <set>

#include "apiext/src/Text.h"
#include "core/src/engines/batch/BatchEngine.h"
#include "core/src/engines/batch/BatchRecord.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Log.h"
#include "platform/Note.h"

namespace text = cordelapi::text;
using platform::Path;
using platform::SyncTogether;

namespace {

const platform::Logger logger("Quillmark.CBatchEngine");

int SignaturesOf(const Batch& batch) {
    return int(std::count_if(batch.documents.begin(), batch.documents.end(),
                             [](const BatchDocument& document) { return document.signedOnce; }));
}

}

CBatchEngine::Outcome CBatchEngine::RejectBatch(Batch& batch) {
    DropDocuments(batch);
    return FileBatch(batch);
}

void CBatchEngine::DropDocuments(Batch& batch) {
    batch.stored = false;
    for (BatchDocument& document : batch.documents) {
        DropOutputs(document);
        document.fate = BatchDocument::Rejected;
    }
}

CBatchEngine::Outcome CBatchEngine::RollbackBatch(Batch& batch, size_t reached) {
    Log(event::Info, batch, CMsg::Format(msg::BatchCancelled, batch.name, int(reached) + 1, batch.size));
    Log(event::Info, batch, CMsg::Format(msg::BatchUndone, batch.name));
    for (BatchDocument& document : batch.documents) document.outputs.clear();
    m_backups.Remove();
    RemoveEmptied(batch);
    Log(event::Info, batch, CMsg::Format(msg::BatchRestored, batch.name, batch.size, SignaturesOf(batch)));
    Postpone(batch);
    return RolledBack;
}

// What went wrong on a disk would go wrong again at once, and signatures may cost money.
void CBatchEngine::Postpone(const Batch& batch) {
    m_postponed[batch.index] = std::chrono::steady_clock::now() + 6 * m_patience;
}

bool CBatchEngine::IsPostponed(const Path& index) {
    const auto until = m_postponed.find(index);
    if (until == m_postponed.end()) return false;
    if (std::chrono::steady_clock::now() < until->second) return true;
    m_postponed.erase(until);
    return false;
}

CBatchEngine::Outcome CBatchEngine::FileBatch(Batch& batch) {
    // When somebody has deleted our lock, another server may have this batch, too. What we miss may be filed.
    bool isCurrent = platform::fileFacts(TurnFile()) == m_lock || (batch.stored && TakeTurn());
    if (!isCurrent) logger.warn(batch.index.native(), " waits, since another server is at work");
    // What was replaced or deleted meanwhile isn't what was signed: the batch is read again.
    for (const BatchDocument& document : batch.documents) {
        if (document.fate == BatchDocument::Rejected || document.isThere()) continue;
        Log(event::Warning, event::Signature, document.file, CMsg::Text(msg::DocumentLocked));
        isCurrent = false;
    }
    if (!isCurrent || !Record(batch)) return RollbackBatch(batch, batch.documents.size() - 1);
    Log(batch.stored ? event::Success : event::Info, batch,
        CMsg::Format(batch.stored ? msg::BatchFiling : msg::BatchRejected, batch.name));
    MoveFiles(batch);
    return batch.stored ? Stored : Rejected;
}

// Without a record nobody could finish the batch after a crash, so nothing moves before it is safe.
bool CBatchEngine::Record(Batch& batch) {
    const bool isNew = batch.record.empty();
    if (isNew) {
        for (BatchDocument& document : batch.documents) {
            if (document.fate != BatchDocument::Rejected) continue;
            document.used = {};
            document.used.facts = platform::fileFacts(document.file);
        }
        // Where an index file may name documents of other folders, only our own word counts for them.
        batch.record = batch.owner ? m_ownRecord : batch_record::NewIn(m_kind.indexInput);
    }
    if (!SyncTogether::syncNow() || !batch_record::Write(batch.record, batch) || !SyncTogether::syncNow()) {
        logger.error(batch.index.native(), " waits, since ", batch.record.native(),
                     " can't be written safely: ", std::strerror(errno));
        if (isNew) ::unlink(batch.record.c_str());
        return false;
    }
    for (BatchDocument& document : batch.documents)
        for (StagedDocument& output : document.outputs) output.isPromised = true;
    return true;
}

// In an order that can be taken up at any point: the record says how many documents are in place, and a
// source is gone only when all that came of it is safe. Where it can't go on, the record stays for the next
// scan.
void CBatchEngine::MoveFiles(Batch& batch) {
    if (batch.resumed) {
        if (!filing::IsWritableFolder(m_kind.output)) return Postpone(batch);
        platform::syncFolder(m_kind.output);  // who placed something may not have made it safe
    }
    const bool isDelivered =
        (!batch.resumed || SignLost(batch)) &&
        std::ranges::all_of(batch.documents, [&](auto& document) { return Deliver(batch, document); });
    if (!SyncTogether::syncNow()) return SignAnew(batch);
    if (!isDelivered) return Postpone(batch);
    for (BatchDocument& document : batch.documents)
        if (!IsInputHere() || !FileSource(batch, document)) return;
    if (!IsInputHere() || !FileIndex(batch)) return;
    ::unlink(batch.record.c_str());

    if (m_kind.module == event::Kcp) ReportLatecomers(batch);
    RemoveEmptied(batch);
    if (batch.stored)
        Log(event::Success, batch, CMsg::Format(msg::BatchFiled, batch.name, batch.size));
    else if (!batch.documents.empty())
        Log(event::Info, batch, CMsg::Format(msg::BatchSorted, batch.name, batch.size, SignaturesOf(batch)));
}

// What lies in a folder that is away looks as if it had been filed before.
bool CBatchEngine::IsInputHere() const {
    return filing::IsWritableFolder(m_kind.input) && filing::IsWritableFolder(m_kind.indexInput);
}

// What lies in the output folders may not survive a power failure, and the system won't tell again. Once a
// source has gone, all had been safe before.
void CBatchEngine::SignAnew(const Batch& batch) {
    logger.error("signed documents may not be safe, so their sources stay: ", std::strerror(errno));
    const bool isUntouched = std::ranges::all_of(batch.documents, [](const BatchDocument& document) {
        return document.fate == BatchDocument::Rejected || document.isThere();
    });
    if (isUntouched) ::unlink(batch.record.c_str());
    Postpone(batch);
}

// False when it has to wait.
bool CBatchEngine::Deliver(Batch& batch, BatchDocument& document) {
    for (int attempts = mostAttempts; attempts > 0; --attempts) {
        if (PlaceDocument(batch, document)) return true;
        if (!HasLostCopies(batch, document) || !SignLost(batch, document) || !Record(batch)) return false;
    }
    return false;
}

// With all that came of it, or not at all. False when it has to wait.
bool CBatchEngine::PlaceDocument(Batch& batch, BatchDocument& document) {
    if (document.fate == BatchDocument::Rejected) return true;
    if (HasLostCopies(batch, document)) return false;
    const uint32_t number = batch.numberOf(document);
    filing::Outputs placed;
    for (StagedDocument& output : document.outputs) {
        // After a power failure, some may be back under their hidden names.
        if (number <= batch.placed && !platform::fileFacts(output.copy)) continue;
        const Placing outcome = document.isThere() ? PlaceOutput(output) : Placing::Failed;
        if (outcome == Placing::Later) return false;
        if (outcome == Placing::Done) {
            placed.Add(m_kind.output, text::path(output.target));
            continue;
        }
        placed.Remove();
        // Its source was signed and filed meanwhile, or replaced: the old copy must not follow a newer one.
        if (!document.isThere()) {
            if (!IsInputHere()) return false;
            if (!batch.resumed)
                Log(event::Warning, m_kind.module, document.file, CMsg::Text(msg::DocumentOfNoBatch));
            document.fate = BatchDocument::Kept;
            break;
        }
        Log(event::Error, event::Postprocessing, document.file, CMsg::Text(msg::SourceNotCopied));
        document.fate = BatchDocument::Rejected;
        DropOutputs(document);
        return Record(batch);
    }
    DropOutputs(document);
    if (number > batch.placed) platform::writeProgress(batch.record, batch.placed = number);
    return true;
}

CBatchEngine::Placing CBatchEngine::PlaceOutput(StagedDocument& output) {
    const Path target = text::path(output.target), copy = output.copy;
    SignResultDescriptor result;
    const int answer = output.onPlaced ? Place(output, &result) : PlaceCompanion(output);
    output.copy = answer == EngineSuccess ? Path() : copy;
    if (answer == EngineSuccess) return Placing::Done;
    const bool isToBlame = answer == EngineUnsupported && filing::CanWrite({m_kind.output, target}, 0);
    return isToBlame ? Placing::Failed : Placing::Later;
}

void CBatchEngine::DropOutputs(BatchDocument& document) {
    for (StagedDocument& output : document.outputs) output.isPromised = false;
    document.outputs.clear();
}

// False when a rejected document has no room in the error folder.
bool CBatchEngine::FileSource(const Batch& batch, BatchDocument& document) {
    if (document.fate == BatchDocument::Kept) return true;
    if (document.fate == BatchDocument::Rejected) {
        const CTaskDescriptor task = TaskFor(document.file);
        const platform::SourceFile& source = task.document.getSource();
        const bool isFiled = batch.resumed ? !document.isThere()  // a corrected one may have its name
                                           : !source && !platform::fileFacts(document.file);
        if (!isFiled && !batch.isForeign(source) && !filing::Reject(*GetCore(), task.document) &&
            !HasErrorRoom(source.opened().size)) {
            IsNews(batch.record);  // told by that
            return false;
        }
        return true;
    }
    const platform::SourceFile source = Open(document.file);
    const bool isSame = document.used.Is(source);
    if (batch.resumed && !isSame) return true;
    if (!isSame || !source.remove())
        logger.error(document.file.native(), " stays: ", isSame ? std::strerror(errno) : "it has changed");
    return true;
}

bool CBatchEngine::HasErrorRoom(uint64_t size) const {
    return filing::IsWritableFolder(m_kind.error) && filing::HasRoom(m_kind.error, size);
}

// False when the index file stays where it is.
bool CBatchEngine::FileIndex(const Batch& batch) {
    const platform::SourceFile index(m_kind.indexInput, batch.index);
    if (!index && batch.resumed) return true;
    if (index && !batch.usedIndex.Is(index)) {
        logger.warn(batch.index.native(), " has changed meanwhile and is read again");
        return true;
    }
    const Path& folder = batch.stored ? m_kind.indexOutput : m_kind.indexError;
    const auto move = [&](const platform::SourceFile& source, const Path& file) {
        const bool done = batch.stored && m_kind.deletesStoredIndex
                              ? source.remove()
                              : filing::MoveBeside(source, folder / file.filename());
        if (!done && IsNews(file))
            Log(event::Error, event::Postprocessing, file,
                CMsg::Text(batch.stored ? msg::SourceNotCopied : msg::NotMovedToError));
        return done;
    };
    for (const Path& file : IndexFiles(batch.index))
        if (file != batch.index) move({m_kind.indexInput, file}, file);
    return move(index, batch.index);  // the last one: without it, its companions have gone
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
        while (platform::isBelow(root, folder) &&
               ::rmdir(platform::TargetFile(root, folder).path().c_str()) == 0)
            folder = folder.parent_path();
    };
    for (const Path& folder : folders) {
        if (!platform::isBelow(m_kind.input, folder)) continue;
        if (m_kind.removesEmptyFolders) remove(m_kind.input, folder);
        if (!batch.stored) remove(m_kind.output, m_kind.output / folder.lexically_relative(m_kind.input));
    }
}

// Documents that came into the folder of a batch when its contents had been read: no index names them any
// more.
void CBatchEngine::ReportLatecomers(const Batch& batch) {
    std::set<Path> folders, known;
    for (const BatchDocument& document : batch.documents) {
        known.insert(document.file);
        folders.insert(document.file.parent_path());
    }
    for (const Path& folder : folders)
        for (const Path& file : platform::listFolder(folder, platform::Listing::files))
            if (!known.contains(file))
                Log(event::Warning, m_kind.module, file, CMsg::Text(msg::DocumentOfNoBatch));
}
