// Batches that were on their way when a server ended, and documents whose signed copies have gone meanwhile.
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <set>

#include "apiext/src/Text.h"
#include "core/src/engines/batch/BatchEngine.h"
#include "core/src/engines/batch/BatchRecord.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using platform::Path;
using platform::SyncTogether;

namespace {

const platform::Logger logger("Quillmark.CBatchEngine");

}

// By this server, or by another one that shared our folders. False when it can't know now what is unfinished.
bool CBatchEngine::FinishInterrupted() {
    m_unfinished.clear();
    std::vector<Path> records = batch_record::In(m_kind.indexInput);
    records.push_back(m_ownRecord);
    for (const Path& record : records) {
        std::optional<Batch> batch;
        try {
            batch = batch_record::Read(record);
            if (!batch && errno != ENOENT && errno != EPERM) {
                const int problem = errno;
                if (IsNews(record))
                    logger.error(record.native(),
                                 " can't be read, so all batches wait: ", std::strerror(problem));
                return false;
            }
        } catch (const std::runtime_error& error) {
            logger.error(record.native(), ": ", error.what());
            ::unlink(record.c_str());
        }
        if (!batch) continue;
        try {
            FinishInterrupted(*batch);
        } catch (const std::exception& error) {  // the record is still needed
            logger.error(batch->index.native(), " waits: ", error.what());
            Postpone(*batch);
        }
        if (platform::fileFacts(record)) m_unfinished.insert(m_kind.indexInput / batch->index.filename());
    }
    return true;
}

void CBatchEngine::FinishInterrupted(Batch& batch) {
    if (IsPostponed(batch.index)) return;
    if (batch.record != m_ownRecord && !IsWithinFolders(batch)) {
        if (IsNews(batch.record))
            logger.error(batch.record.native(), " names other folders than ours, so this batch waits");
        return;
    }
    const auto isToReject = [](const BatchDocument& document) {
        return document.fate == BatchDocument::Rejected && document.isThere();
    };
    if (std::ranges::any_of(batch.documents, isToReject) && !HasErrorRoom(SizeOf(batch))) {
        if (IsNews(batch.record))
            Log(event::Error, event::Postprocessing, batch.index, CMsg::Text(msg::NotMovedToError));
        return;
    }
    for (BatchDocument& document : batch.documents)
        for (StagedDocument& output : document.outputs)
            if (platform::isBelow(m_kind.output, output.copy)) output.root = m_kind.output;
    std::set<Path> folders;
    for (const BatchDocument& document : batch.documents)
        if (platform::isBelow(m_kind.input, document.file)) folders.insert(document.file.parent_path());
    for (const Path& folder : folders)
        platform::putBackHidden(platform::TargetFile(m_kind.input, folder / "*").beside(""));
    m_targets.clear();
    SyncTogether together;
    MoveFiles(batch);
}

// Servers that share our index folder may have other folders for documents.
bool CBatchEngine::IsWithinFolders(const Batch& batch) const {
    if (batch.owner || batch.index.parent_path() != m_kind.indexInput) return false;
    for (const BatchDocument& document : batch.documents) {
        if (!platform::isBelow(m_kind.input, document.file)) return false;
        for (const StagedDocument& output : document.outputs) {
            const Path target = text::path(output.target);
            if (!platform::isBelow(m_kind.output, target) ||
                output.copy.parent_path() != target.parent_path() ||
                !output.copy.filename().native().starts_with('.'))
                return false;
        }
    }
    return true;
}

// Some clients take hidden files, too, and copies that wait for long are tidied away. Only what is known to
// have got its place was delivered.
bool CBatchEngine::HasLostCopies(const Batch& batch, const BatchDocument& document) {
    const auto hasGone = [](const StagedDocument& output) { return !platform::fileFacts(output.copy); };
    return document.fate != BatchDocument::Rejected && batch.numberOf(document) > batch.placed &&
           std::ranges::any_of(document.outputs, hasGone) && document.isThere();
}

// All of them before anything moves: the batch goes out as one.
bool CBatchEngine::SignLost(Batch& batch) {
    bool isChanged = false, isWhole = true;
    for (BatchDocument& document : batch.documents) {
        if (!HasLostCopies(batch, document)) continue;
        isWhole = SignLost(batch, document);
        if (!isWhole) break;
        isChanged = true;
        if (document.fate != BatchDocument::Rejected || !m_kind.rejectsBatch || batch.placed > 0) continue;
        Log(event::Error, m_kind.module, document.file, CMsg::Text(msg::BatchFailed));
        DropDocuments(batch);
    }
    return (!isChanged || Record(batch)) && isWhole;
}

// False when it has to wait. It was signed before, so a failure may pass; one that can't be signed any more
// is rejected.
bool CBatchEngine::SignLost(const Batch& batch, BatchDocument& document) {
    logger.warn(document.file.native(), " is signed again, since its signed copy has gone");
    BatchDocument anew(document.file);
    Turn turn = Turn::Later;
    for (int attempts = mostAttempts; turn != Turn::Done && attempts > 0 && WaitWhilePaused(); --attempts)
        turn = SignDocument(batch, anew);
    if (turn == Turn::Later || (turn == Turn::Failed && !IsToBlame(anew))) return false;
    if (!document.isThere()) return false;  // replaced just now
    DropOutputs(document);
    document = std::move(anew);
    return true;
}
