// Signatures that a remote service makes, in one step or, when the signer has to confirm, in several.
#include <functional>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/core/IEngineHost.h"
#include "core/src/core/Msg.h"
#include "core/src/engines/BaseEngine.h"
#include "core/src/engines/Filing.h"
#include "core/src/remotesign/RemoteDialogue.h"
#include "core/src/remotesign/RemoteSignProcessor.h"
#include "core/src/remotesign/SignParams.h"

namespace text = cordelapi::text;
using std::chrono::steady_clock;
using Modes = CSignatureModeDescriptor;

namespace {

constexpr int notUsable = int(0x80000001);  // the signed copy failed its check, or has no place to go

// The same for every step, whichever process does it, and never taken for a document.
platform::Path PreparedPath(const TaskDocumentDescriptor& document) {
    const platform::Path target = text::path(document.getDestfile());
    // Only the file name goes into the hash, and the folder stays as it is. Files of one name in
    // two folders therefore get prepared copies in different folders.
    const size_t name = std::hash<std::string>()(target.filename().native());
    return target.parent_path() / (".remote-" + std::to_string(name) + ".processing");
}

// Fills a gap only: a code that the service gave, and its message, stay. Afterwards errorCode is
// not zero, which SignRemoteBatch relies on when it hands the code to its items.
void NameReason(SignResultDescriptor& result) {
    if (result.errorCode != 0) return;
    result.errorCode = IRemoteSignConnector::Failed;
    result.message = "General error!";
}

int MillisecondsSince(steady_clock::time_point start) {
    return int(std::chrono::duration_cast<std::chrono::milliseconds>(steady_clock::now() - start).count());
}

}

IRemoteSignConnector* CBaseEngine::GetRemoteSignConnector() const {
    return m_remoteProcessor ? m_remoteProcessor->GetConnector() : nullptr;
}

bool CBaseEngine::NeedsTANTransmission() const {
    const auto* connector = GetRemoteSignConnector();
    return connector && connector->NeedsTANTransmition();
}

// Makes one step of the dialogue, under the lock that InSession holds. EngineSuccess alone doesn't
// mean that a signed file exists: a step that awaits the signer gives the same answer, and only
// remoteState and signedFile tell the two apart.
int CBaseEngine::SignRemote(CTaskDescriptor* task, CRemoteSignTaskDescriptor* remoteTask,
                            SignResultDescriptor* result) {
    return InSession(*result, [&]() -> SigningOutcome {
        const int filetype = task->document.getFiletype();
        // A digest file counts as IGNORED whatever mode is configured, so it leaves through
        // PassUnsigned and doesn't reach the service.
        const int mode = filetype == FileDigest ? int(Modes::IGNORED) : ModeOf(filetype);
        if (mode == Modes::IGNORED || mode == Modes::MOVE || mode == Modes::COPY)
            return PassUnsigned(task->document, mode);

        const auto started = steady_clock::now();
        std::vector<RemoteSignDocument> documents;
        documents.push_back(PrepareRemoteDocument(*task, remoteTask->IsFirst()));
        // Without a processor the answer is EngineUnsupported. It takes the way of every other
        // refusal, through RemoteFailure, which supplies the code and message that nobody has set.
        const int answer = m_remoteProcessor
                               ? m_remoteProcessor->Sign(documents, false, *task, *remoteTask, *result)
                               : int(EngineUnsupported);
        if (answer == EngineNotRunning) return {EngineNotRunning, LeftInPlace};
        if (answer != EngineSuccess) return RemoteFailure(task->document.getSourcefile(), *result);
        if (result->remoteState == RemoteComplete) {
            const SigningOutcome placed =
                PlaceRemoteDocument(*task, documents[0], *result, MillisecondsSince(started));
            // The signature is there, but the server stops before the file has its place. The
            // prepared copy is kept by returning ahead of Discard, and the step is reported as
            // done so that the result can be fetched again.
            if (placed.result == LeftInPlace) {
                result->FetchLater();
                return {EngineSuccess, Signed};
            }
            documents[0].Discard();
            return placed;
        }
        // The step went well but the signature isn't complete. Nothing is placed or counted, and
        // the prepared copy stays for the next step.
        m_core->LogEvent(event::Success, event::Signature, task->document.getSourcefile(),
                         CMsg::Format(msg::TaskDoneIn, MillisecondsSince(started)));
        return {EngineSuccess, Signed};
    });
}

// Carries a dialogue over several calls: each call makes one step, and what the next one needs is
// kept by RemoteDialogue. A document that still awaits its signer comes back as LeftInPlace with
// EngineSuccess, so the caller leaves it and calls again.
int CBaseEngine::SignRemote(CTaskDescriptor* task, SignResultDescriptor* result) {
    const platform::TargetFile prepared =
        filing::PlaceOf(task->document.getDestdir(), PreparedPath(task->document));
    const RemoteDialogue dialogue(prepared.path(), task->document.getSource());
    // Without what completes the prepared copy there is nothing to go on with.
    const bool goesOn = CSignParams::isParamFile(
        text::path(task->document.getSourcefile() + CSignParams::getFileExtension()));
    // Without the parameter file a fresh descriptor begins the dialogue anew, whatever an earlier
    // step has left.
    CRemoteSignTaskDescriptor step = goesOn ? dialogue.NextStep() : CRemoteSignTaskDescriptor();
    const int answer = SignRemote(task, &step, result);
    // Must come before Keep and Forget: nothing was decided, so the kept step has to stay as it is
    // for the next call.
    if (result->result == LeftInPlace) return answer;
    if (result->remoteState == RemoteWaiting && dialogue.Keep(*result)) {
        KeepRemoteDialogue(*task);
        result->result = LeftInPlace;
        return EngineSuccess;
    }
    dialogue.Forget();
    // A signed file means that the step above has already discarded its prepared copy. From here
    // on the dialogue has ended without a signature.
    if (result->result == Skipped || !result->signedFile.empty()) return answer;
    EndRemoteDialogue(*task);
    // The step succeeded, yet there is neither a signed file nor a dialogue that could be kept. It
    // is turned into a failure here, since otherwise nobody would log or count it.
    if (answer == EngineSuccess) {
        result->errorCode = IRemoteSignConnector::Failed;
        result->message = CMsg::Text(msg::RemoteTanNotAsked);
        RemoteFailure(task->document.getSourcefile(), *result);
    }
    result->result = Failed;
    // EngineSuccess must not go out together with Failed, so it is replaced. Any other answer
    // passes unchanged.
    return answer == EngineSuccess ? int(EngineUnsupported) : answer;
}

int CBaseEngine::SignRemoteBatch(CRemoteSignBatch* batch, SignResultDescriptor* result) {
    return InSession(*result, [&]() -> SigningOutcome {
        const auto* connector = GetRemoteSignConnector();
        if (!connector || !connector->IsBatchSigningSupported()) {
            m_core->LogEvent(event::Error, event::Signature, CMsg::Text(msg::RemoteTakesNoBatches));
            return {EngineUnsupported, Failed};
        }
        const auto started = steady_clock::now();
        std::vector<RemoteSignDocument> documents;
        for (CRemoteSignBatchItem& item : batch->items) {
            documents.push_back(PrepareRemoteDocument(item.task, batch->remoteTask.IsFirst()));
            // Replaces what PrepareRemoteDocument may have taken from a task's parameter file.
            documents.back().settings.setSignatureHashAlgo(m_config->GetDigestAlgo());  // one for all
        }
        // The processor needs no test here: a connector was found above, and
        // GetRemoteSignConnector finds one only through a processor. An empty batch isn't sent and
        // ends as a failure.
        const int answer = documents.empty() ? int(EngineUnsupported)
                                             : m_remoteProcessor->Sign(documents, true, batch->task,
                                                                       batch->remoteTask, *result);
        if (answer == EngineNotRunning) return {EngineNotRunning, LeftInPlace};
        // The signer is still awaited. The items are left untouched and the prepared copies stay.
        if (answer == EngineSuccess && result->remoteState != RemoteComplete) return {EngineSuccess, Signed};
        if (answer != EngineSuccess) NameReason(*result);

        const int elapsed = MillisecondsSince(started);
        bool anyPlaced = false;
        for (size_t i = 0; i < documents.size(); ++i) {
            // Called after a refusal too, so that a document with an error of its own gets its own
            // log entry. Documents and items were filled in the same order and share the index.
            const SigningOutcome placed =
                PlaceBatchItem(batch->items[i], documents[i], answer == EngineSuccess, elapsed);
            // Refused with all the others.
            if (answer != EngineSuccess && !batch->items[i].HasError()) {
                batch->items[i].errorCode = result->errorCode;
                batch->items[i].errorDescr = result->message;
            }
            if (placed.result == LeftInPlace) {
                // The service answers for all documents or none, so none counts as done.
                for (CRemoteSignBatchItem& item : batch->items) item = {item.taskID, std::move(item.task)};
                result->FetchLater();
                return {EngineSuccess, Signed};
            }
            anyPlaced |= placed.answer == EngineSuccess;
        }
        // Not before all have their places: a batch that was interrupted is completed as a whole.
        if (answer == EngineSuccess)
            for (const RemoteSignDocument& document : documents) document.Discard();
        // One placed document is enough for the batch to count as signed. With one of three
        // placed, the other two show their errors in their items. With none, the batch itself is
        // logged and counted as a failure.
        return anyPlaced ? SigningOutcome{EngineSuccess, Signed}
                         : RemoteFailure(batch->inputFilename, *result);
    });
}

void CBaseEngine::KeepRemoteDialogue(const CTaskDescriptor& task) {
    // The path is derived as in PrepareRemoteDocument, so this reaches the copy that an earlier
    // step or another process has made.
    RemoteSignDocument{task, PreparedPath(task.document)}.StayAlive();
}

void CBaseEngine::EndRemoteDialogue(const CTaskDescriptor& task) {
    RemoteSignDocument{task, PreparedPath(task.document)}.Discard();
}

RemoteSignDocument CBaseEngine::PrepareRemoteDocument(const CTaskDescriptor& task, bool isFirst) {
    RemoteSignDocument document{task, PreparedPath(task.document)};
    document.settings = SettingsFor(task);
    document.settings.setSignatureHashAlgo(m_config->GetDigestAlgo());
    document.content = text::fromBytes(task.document.getSource().content().native());
    if (isFirst) {
        // Not at once: by then all whose signers are still awaited have been looked at, and count as young.
        m_nextTidying.try_emplace(document.prepared.parent_path(),
                                  steady_clock::now() + std::chrono::hours(1));
        TidyDaily(task.document);
        LogDocumentHash(task.document.getSourcefile(), document.content, document.settings);
        ApplyTask(task, document.settings);
    }
    return document;
}

// Fails one document or a whole batch and counts it. The answer is EngineNotRunning, as for work
// that waits; what sets them apart is Failed instead of LeftInPlace.
SigningOutcome CBaseEngine::RemoteFailure(const wxString& source, SignResultDescriptor& result) {
    NameReason(result);
    m_core->LogEvent(event::Error, event::Signature, source,
                     CMsg::Format(msg::TextWithErrorCode, result.message, result.errorCode));
    ++m_processed;
    ++m_failed;
    return {EngineNotRunning, Failed};
}

// Each fares for itself: what is signed needn't be confirmed again.
SigningOutcome CBaseEngine::PlaceBatchItem(CRemoteSignBatchItem& item, RemoteSignDocument& document,
                                           bool isAnswered, int elapsed) {
    SignResultDescriptor own;
    own.errorCode = document.errorCode;
    own.message = document.errorDescr;
    SigningOutcome outcome{EngineNotRunning, Failed};
    // An error of the document's own goes first, even if the service answered for the rest. When
    // there is neither an error nor an answer, the code stays 0 and SignRemoteBatch enters the
    // common reason.
    if (own.errorCode != 0)
        RemoteFailure(item.task.document.getSourcefile(), own);
    else if (isAnswered)
        outcome = PlaceRemoteDocument(item.task, document, own, elapsed);
    item.errorCode = own.errorCode;
    item.errorDescr = own.message;
    item.signedFile = own.signedFile;
    return outcome;
}

// LeftInPlace when the server stops meanwhile.
SigningOutcome CBaseEngine::PlaceRemoteDocument(CTaskDescriptor& task, RemoteSignDocument& document,
                                                SignResultDescriptor& result, int elapsed) {
    StagedDocument& staged = document.signedCopy;
    // Captures by reference, so it may be called only while this method runs. PlaceDocument below
    // does that.
    staged.onPlaced = [&] {
        m_core->LogEvent(event::Success, event::Signature, staged.source,
                         CMsg::Format(msg::TaskDoneIn, elapsed));
    };
    ++m_processed;
    const bool sound = !m_config->GetSignatureMode()->IsCheckSignature() ||
                       CheckSignedResult(task, document.settings, document.content, staged, staged.Open());
    AfterSignature();
    // A check that the stop cut short says nothing about the signature, so this is not a failure.
    if (!sound && m_state == EngineStopped) return {EngineNotRunning, LeftInPlace};
    task.processingMode = SignedInPdf;
    if (!sound) ++m_failed;
    // The last moment at which the copy is still apart from its place; a copy that failed its
    // check doesn't get here.
    if (sound && task.beforePlaced) task.beforePlaced(staged.copy);
    const SigningOutcome outcome =
        sound ? PlaceDocument(staged, result) : SigningOutcome{EngineNoSession, Failed};
    if (outcome.answer == EngineSuccess) return {EngineSuccess, Signed};
    // Set for LeftInPlace as well, when the server stops between two attempts to move the copy.
    // The callers look at the outcome first and then call FetchLater.
    result.errorCode = notUsable;
    result.message = CMsg::Text(sound ? msg::CopyNotPlaced : msg::CheckFailedUnknown);
    return outcome;
}
