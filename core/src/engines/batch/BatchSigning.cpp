// One batch on its way: selected, backed up, reviewed and signed, but nothing has moved yet.
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/Review.h"
#include "core/src/engines/Sampling.h"
#include "core/src/engines/batch/BatchEngine.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using platform::Path;

namespace {

const platform::Logger logger("Quillmark.CBatchEngine");

}

// Everything up to SignBatch leaves the sources where they are; only FileBatch, at the end of
// SignBatch or RejectBatch, moves files. Selection has to come first, since both the review here
// and the one in SignDocument go by it.
CBatchEngine::Outcome CBatchEngine::ProcessBatch(Batch& batch) {
    platform::SyncTogether together;
    // Claim finds the places taken by this batch here; entries of an earlier one would block its
    // documents.
    m_targets.clear();
    // RollbackBatch removes what is listed here, so the backups of an earlier batch must be off
    // the list.
    m_backups = {};
    Log(event::Success, event::Signature, batch.index.filename(),
        CMsg::Format(msg::BatchStarts, batch.name, batch.size));
    SelectForReview(batch);
    BackupBatch(batch);

    // Where a refusal doesn't reject the batch, SignBatch goes on and passes over the documents
    // that weren't confirmed.
    const bool accepted = ReviewBeforeSigning(batch) || !m_kind.rejectsBatch;
    const Outcome outcome = accepted ? SignBatch(batch) : RejectBatch(batch);
    // A batch refused in the review still ends the session below; one that was rejected while
    // signing, or rolled back, doesn't.
    const bool failed = accepted && outcome == Rejected;
    if (m_kind.stopsAfterBatch && !failed && outcome != RolledBack) {
        GetCore()->LogEvent(event::Info, event::SignatureSession, CMsg::Text(msg::SessionLimitReached));
        GetCore()->Stop();
    }
    return outcome;
}

void CBatchEngine::SelectForReview(Batch& batch) {
    const Sampling& sampling = m_kind.sampling;
    std::vector<BatchDocument*> choice;
    for (BatchDocument& document : batch.documents)
        if (!sampling.onlyPdfs || HasExtension(document.file, ".pdf")) choice.push_back(&document);
    if (!sampling.active || batch.documents.empty()) return;

    // Each document is drawn on its own, so the share that comes out can differ from the
    // probability. First and last mean those of the choice: with only PDFs, the first PDF and not
    // the first document.
    for (BatchDocument* document : choice) document->selected = IsSampled(sampling.probability);
    if (sampling.first && !choice.empty()) choice.front()->selected = true;
    if (sampling.last && !choice.empty()) choice.back()->selected = true;
    const auto count = [&] {
        return int(
            std::count_if(choice.begin(), choice.end(), [](const auto* one) { return one->selected; }));
    };
    // Only when neither the draw nor the first and last rules have picked one.
    if (sampling.atLeastOne && !choice.empty() && count() == 0)
        choice[size_t(RandomBelow(int(choice.size())))]->selected = true;

    // The share of those that could be chosen, not of the batch: with 10 documents, 4 of them PDFs
    // and 1 selected, only PDFs being sampled, it is 25 percent.
    const double percent = choice.empty() ? 0 : 100.0 * count() / double(choice.size());
    Log(event::Success, batch, CMsg::Format(msg::ReviewSelection, count(), batch.size, batch.name));
    Log(event::Success, batch, CMsg::Format(msg::ReviewProbability, batch.name, percent));
}

void CBatchEngine::BackupBatch(const Batch& batch) {
    if (!m_kind.makesBackups) return;
    if (m_kind.module == event::XmlCapture)
        Log(event::Info, batch, CMsg::Format(msg::BackingUpBatch, batch.name, batch.size));
    const auto backup = [&](const Path& file, bool isOurs) {
        const CTaskDescriptor task = TaskFor(file);
        if (!isOurs && batch.isForeign(task.document.getSource())) return;
        // Only backups that were made are listed for a rollback. One that fails doesn't hold up
        // the batch here.
        if (filing::Backup(*GetCore(), task.document))
            m_backups.Add(m_kind.backup, text::path(task.document.getBackupfile()));
    };
    for (const BatchDocument& document : batch.documents) backup(document.file, false);
    if (m_kind.backsUpIndex)
        for (const Path& file : IndexFiles(batch.index)) backup(file, true);
}

// All that were selected, also after a refusal that concerns one document only: none is signed unseen.
bool CBatchEngine::ReviewBeforeSigning(Batch& batch) {
    bool confirmed = true;
    // Otherwise SignDocument asks for each selected document when its turn comes.
    if (!m_kind.sampling.beforeSigning) return confirmed;
    for (BatchDocument& document : batch.documents) {
        if (!document.selected) continue;
        // Taken before anybody looks at it, so that SignDocument can tell whether the file is
        // still the one that was shown.
        document.used = UsedFile(Open(document.file));
        if (Review(batch, document)) continue;
        Log(event::Error, m_kind.module, document.file, CMsg::Text(msg::BatchFailed));
        confirmed = false;
        if (m_kind.rejectsBatch) break;
    }
    return confirmed;
}

bool CBatchEngine::Review(const Batch& batch, BatchDocument& document) {
    const Sampling& sampling = m_kind.sampling;
    ReviewRequest request;
    request.document = text::fromPath(document.file.native());
    request.batch = batch.name;
    request.operatorName = batch.operatorName;
    request.batchSize = batch.size;
    // Counted from 0 by the distance from the first element, so the document must be one of
    // batch.documents and not a copy.
    request.index = int(&document - batch.documents.data());
    request.builtInView = sampling.pdfViewer && HasExtension(document.file, ".pdf");
    request.viewer = sampling.pdfViewer.value_or(0);
    const bool endsBatch = m_kind.rejectsBatch && !sampling.refusalStopsServer;
    // Set whatever the answer is, so that SignDocument doesn't ask a second time.
    document.reviewed = true;
    return document.confirmed = IsConfirmed(*GetCore(), request, sampling.types, endsBatch);
}

CBatchEngine::Outcome CBatchEngine::SignBatch(Batch& batch) {
    // The position moves on only at the end of the loop, so a held-up document is tried again.
    // heldUp starts at a position no document has. With 3 documents, the first Later at position 1
    // exchanges 3 for 1 and tries again; the second finds 1 and rolls back.
    for (size_t at = 0, heldUp = batch.documents.size(); at < batch.documents.size();) {
        BatchDocument& document = batch.documents[at];
        if (!WaitWhilePaused()) return RollbackBatch(batch, at);
        Turn turn = Turn::Done;
        // A refused document keeps Turn::Done, so it doesn't reject the batch at this point.
        if (document.confirmed) {
            Log(event::Success, m_kind.module, document.file,
                CMsg::Format(m_kind.turnMessage, batch.name, int(at) + 1, batch.size));
            turn = SignDocument(batch, document);
        }
        // Once more after a pause. What then still holds it up may do so for ever.
        if (turn == Turn::Later && std::exchange(heldUp, at) != at) continue;
        // IsToBlame is asked before anything is rejected: a full disk or a stopped engine undoes
        // the batch instead of sending good documents to the error folder.
        if (turn == Turn::Later || (turn == Turn::Failed && !IsToBlame(document)))
            return RollbackBatch(batch, at);
        if (turn != Turn::Done && m_kind.rejectsBatch) {
            Log(event::Error, m_kind.module, document.file, CMsg::Text(msg::BatchFailed));
            return RejectBatch(batch);
        }
        ++at;
    }
    // Also when single documents were rejected on the way; FileBatch and what follows choose
    // messages and index folder by this.
    batch.stored = true;
    return FileBatch(batch);
}

// Not when the session has ended, or no document can be written.
bool CBatchEngine::IsToBlame(const BatchDocument& document) {
    if (GetState() == EngineStopped || !HasFolders(m_kind.folders, false) || !platform::canOpenFiles())
        return false;
    // A converted document may be larger than its source, so the larger of the two counts; without
    // facts, the source counts as 0.
    const uint64_t size = std::max(document.converted, document.used.facts ? document.used.facts->size : 0);
    const CTaskDescriptor task = TaskFor(document.file);
    const Path place = text::path(task.document.getDestfile());
    // For 10 MB, the output folder must have room for 20 MB, and the place itself must take 10 MB.
    // The path is made in between, as CanWrite needs a folder to try.
    if (filing::HasRoom(m_kind.output, 2 * size) &&
        filing::CreatePath(*GetCore(), task.document.getDestdir(), task.document.getPathoffset()) &&
        filing::CanWrite({m_kind.output, place}, size))
        return true;
    Log(event::Error, event::Signature, place.parent_path(), CMsg::Text(msg::DiskFull));
    return false;
}

CBatchEngine::Turn CBatchEngine::SignDocument(const Batch& batch, BatchDocument& document) {
    CTaskDescriptor task = TaskFor(document.file);
    const platform::SourceFile& source = task.document.getSource();
    if (!source || batch.isForeign(source) || !source.isRemovable() ||
        source.writer() == platform::Writer::some) {
        const bool isMissing = !platform::fileFacts(document.file);
        Log(event::Error, event::Signature, document.file,
            CMsg::Text(isMissing ? msg::DocumentMissing : m_kind.lockedMessage));
        return Turn::Failed;
    }
    // Only for those that ReviewBeforeSigning hasn't shown already.
    if (document.selected && !document.reviewed) {
        document.used = UsedFile(source);
        if (!Review(batch, document)) {
            if (m_kind.sampling.refusalStopsServer) GetCore()->Stop();
            return Turn::Refused;
        }
    }
    // Holds for both reviews, the one ahead of the batch and the one just above.
    if (document.reviewed && !document.used.Is(source)) {
        Log(event::Fatal, event::BaseApplication, document.file, CMsg::Text(msg::ReviewRejected));
        return Turn::Refused;  // nobody has seen this one
    }
    // FileSource compares with this before it removes the source, so it has to describe what is
    // signed now.
    document.used = UsedFile(source);
    if (!filing::CreatePath(*GetCore(), task.document.getDestdir(), task.document.getPathoffset())) {
        Log(event::Error, event::Signature, document.file, CMsg::Text(msg::OutputPathNotMade));
        return Turn::Failed;
    }
    // Stays Failed when Stage throws.
    Turn turn = Turn::Failed;
    try {
        turn = Stage(task, document);
    } catch (const std::exception& error) {  // such as a file larger than the memory
        logger.error(document.file.native(), ": ", error.what());
        Log(event::Error, event::Signature, document.file, CMsg::Text(msg::NotSignable));
    }
    if (task.converted) {
        // Kept for IsToBlame, which needs the size after the converted file has gone.
        document.converted = task.document.getSource().opened().size;
        ::unlink(task.document.getSourcePath().c_str());
    }
    // Also for Later: a copy staged before the trouble must not go out alone. A new attempt sets
    // the fate again in Stage.
    if (turn != Turn::Done) {
        document.outputs.clear();
        document.fate = BatchDocument::Rejected;
    }
    return turn;
}

// Signs the document into a hidden copy, or copies it where such documents go out unsigned.
CBatchEngine::Turn CBatchEngine::Stage(CTaskDescriptor& task, BatchDocument& document) {
    const auto log = [&](event::Severity severity, unsigned message) {
        Log(severity, event::Signature, document.file, CMsg::Text(message));
    };
    // FileSource leaves the source of a Kept document alone and removes that of a Delivered one.
    document.fate = m_isInPlace ? BatchDocument::Kept : BatchDocument::Delivered;
    const int mode = GetSignatureSettings().ModeOf(task.document.getFiletype());
    if (mode == CSignatureModeDescriptor::MOVE || mode == CSignatureModeDescriptor::COPY) {
        const bool move = mode == CSignatureModeDescriptor::MOVE;
        log(event::Success, msg::DocumentSkipped);
        const bool done = StageCopy(task, document);
        log(done ? event::Success : event::Error,
            move ? (done ? msg::DocumentMoved : msg::DocumentNotMoved)
                 : (done ? msg::DocumentCopied : msg::DocumentNotCopied));
        if (!move) document.fate = BatchDocument::Kept;
        return done ? Turn::Done : Turn::Failed;
    }

    SignResultDescriptor result;
    StagedDocument signature;
    const int answer = SignStaged(&task, &result, signature);
    // Has to come before signedOnce, so that a document left for later isn't counted as signed.
    if (result.result == LeftInPlace) return Turn::Later;
    // Set before the answer is looked at, so a failed attempt counts in the log messages, too.
    document.signedOnce = true;
    // Nothing is staged, and the source stays.
    if (answer == EngineSkipped) {
        document.fate = BatchDocument::Kept;
        return Turn::Done;
    }
    if (answer != EngineSuccess) return Turn::Failed;
    // A signature beside its document needs that document in the output, so the copy is staged
    // first and the signature after it.
    if (IsBeside(task.processingMode) && !StageCopy(task, document)) {
        log(event::Error, msg::SourceNotCopied);
        return Turn::Failed;
    }
    return Claim(std::move(signature), document) ? Turn::Done : Turn::Failed;
}

bool CBatchEngine::StageCopy(const CTaskDescriptor& task, BatchDocument& document) {
    // The source already lies where its copy would go; a converted one exists only as a temporary
    // file and still has to be copied.
    if (m_isInPlace && !task.converted) return true;
    // Claimed only when the copy has been written in full, so a failed one never gets among the
    // outputs.
    StagedDocument copy(task.document, task.document.getDestfile());
    return platform::copyFile(task.document.getSource().content(), copy.Open().path(),
                              platform::folderMode) &&
           Claim(std::move(copy), document);
}

// Somebody hands in "a.txt" and "a.txt.p7s": the second must not replace the signature of the first.
bool CBatchEngine::Claim(StagedDocument output, BatchDocument& document) {
    // emplace leaves an existing entry as it is and returns it. If "a.txt" has claimed
    // "a.txt.p7s", the later document finds "a.txt" as the source and is turned away, while
    // "a.txt" itself may claim the place again on a new attempt.
    const auto& [target, source] = *m_targets.emplace(output.target, document.file).first;
    if (source != document.file) {
        logger.error(text::utf8(target), " is the place of another document of this batch");
        return false;
    }
    document.outputs.push_back(std::move(output));
    return true;
}
