/*
 * Prepares documents, has the remote service sign them in one request and puts the signed copies
 * in their places. A signer who has yet to confirm, or a copy that can't be placed yet, leaves the
 * rest to a later step. Sign and SignBatch share PrepareDocument, which sets up a first step and
 * reads the kept dialogue for a later one, and Place, which checks a copy before it is put
 * anywhere. DoNextStep wraps such a step and decides what is kept for the one after it. A dialogue
 * may be discarded only when no further step needs it.
 */
#include "core/src/signing/RemoteSigner.h"

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/filing/Filing.h"
#include "core/src/signing/EngineProgress.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"

namespace text = cordelapi::text;
using std::chrono::steady_clock;
using Modes = CSignatureModeDescriptor;

namespace {

constexpr int notUsable = int(0x80000001);  // the signed copy failed its check, or has no place to go

// Keeps a reason that is already there. Only an error code of 0 is replaced, so that a failure is
// never reported without one.
void NameReason(SignResultDescriptor& result) {
    if (result.errorCode != 0) return;
    result.errorCode = IRemoteSignConnector::Failed;
    result.message = "General error!";
}

// Else what stays in its place looks as if it had changed since it was signed.
bool IsInterrupted(const SigningOutcome& placed) {
    // The answer alone isn't enough, since Fail returns EngineNotRunning as well, but with Failed.
    return placed.result == LeftInPlace && placed.answer == EngineNotRunning;
}

bool HasPlace(const TaskDocumentDescriptor& document) {
    return filing::CanWrite(filing::PlaceOf(document.getDestdir(), text::path(document.getDestfile())), 0);
}

// The document is as good as before, and signed anew when its folder takes it.
SigningOutcome Stay(SignResultDescriptor& result) {
    result.errorCode = notUsable;
    result.message = CMsg::Text(msg::CopyNotPlaced);
    return {EngineUnsupported, LeftInPlace};
}

int MillisecondsSince(steady_clock::time_point start) {
    return int(std::chrono::duration_cast<std::chrono::milliseconds>(steady_clock::now() - start).count());
}

}

RemoteSigner::RemoteSigner(IEngineHost& core,
                           std::shared_ptr<Quillmark::Configuration::CConfiguration> config,
                           EngineProgress& progress, DocumentSigner& documents)
    : m_core(core), m_config(std::move(config)), m_progress(progress), m_documents(documents) {
    // Otherwise m_processor stays null. GetConnector then returns null, and both Sign and
    // SignBatch report a failure instead of sending anything.
    if (!core.IsUseRemoteSign()) return;
    m_processor = std::make_unique<CRemoteSignProcessor>();
    m_processor->Initialize(&core);
}

IRemoteSignConnector* RemoteSigner::GetConnector() const {
    return m_processor ? m_processor->GetConnector() : nullptr;
}

SigningOutcome RemoteSigner::Sign(CTaskDescriptor& task, CRemoteSignTaskDescriptor& remoteTask,
                                  SignResultDescriptor& result) {
    const int filetype = task.document.getFiletype();
    const int mode =
        filetype == FileDigest ? int(Modes::IGNORED) : m_documents.GetSettings().ModeOf(filetype);
    if (const auto passed = m_documents.PassUnsigned(task.document, mode)) return *passed;

    const auto started = steady_clock::now();
    std::vector<RemoteSignDocument> documents;
    documents.push_back(PrepareDocument(task, remoteTask.IsFirst()));
    // Without a processor the answer is a failure, which returns below. So what follows
    // EngineSuccess may use m_processor unchecked.
    const int answer =
        m_processor ? m_processor->Sign(documents, false, task, remoteTask, result) : int(EngineUnsupported);
    // Stopped meanwhile: the document is neither logged nor counted as failed.
    if (answer == EngineNotRunning) return {EngineNotRunning, LeftInPlace};
    if (answer == EngineFatal) {
        remoteTask.step = CRemoteSignTaskDescriptor::PROCESS_SIGN;  // which comes next
        return Stay(result);
    }
    if (answer != EngineSuccess) return Fail(task.document.getSourcefile(), result);
    if (result.remoteState == RemoteComplete) {
        const SigningOutcome placed = Place(task, documents[0], result, MillisecondsSince(started));
        // Two cases deserve another attempt with the same signature: the server was stopped while
        // placing, or the copy failed and its folder can't be written to now. If the service lets
        // us fetch it later, the document counts as waiting and its dialogue is kept, since the
        // return comes before Discard.
        const bool waits = IsInterrupted(placed) || (placed.result == Failed && !HasPlace(task.document));
        if (waits && m_processor->CanFetchLater(result.processId)) {
            result.FetchLater();
            return {EngineSuccess, AwaitsSigner};
        }
        // What stays may only look changed because its folder was away. Then the next step goes on with it.
        if (remoteTask.IsFirst() || placed.result != LeftInPlace) documents[0].Discard();
        // A copy that should have waited but can't be fetched later is given up: Stay reports
        // notUsable and leaves the document where it is.
        return waits ? Stay(result) : placed;
    }
    m_core.LogEvent(event::Success, event::Signature, task.document.getSourcefile(),
                    CMsg::Format(msg::TaskDoneIn, MillisecondsSince(started)));
    return {EngineSuccess, AwaitsSigner};
}

// Reads the dialogue kept beside the document, runs `sign` with the step found there, or with a
// first step when there is none, and sorts the result: left in place, waiting, done or failed.
// Only a waiting result keeps a next step. A failure that was kept earlier ends the call before
// `sign` is run.
int RemoteSigner::DoNextStep(const CTaskDescriptor& task, SignResultDescriptor& result, const Step& sign) {
    RemoteSignDocument document(task);
    document.ReadDialogue();
    if (document.dialogue && document.dialogue->hasFailed) {
        result.result = Failed;
        return EngineUnsupported;
    }
    CRemoteSignTaskDescriptor step =
        document.dialogue ? document.dialogue->next : CRemoteSignTaskDescriptor();
    const int answer = sign(step);
    // The dialogue is left untouched, so the same step can be repeated.
    if (result.result == LeftInPlace) return answer;
    // Waiting counts only if the next step could really be kept. If KeepNextStep fails, the code
    // goes on below, drops the dialogue and reports RemoteNoLongerPrepared.
    if (result.remoteState == RemoteWaiting && document.KeepNextStep(result)) {
        result.result = AwaitsSigner;
        return EngineSuccess;
    }
    if (result.result == Skipped || !result.signedFile.empty()) return answer;
    // Nothing was signed and nothing can wait. Discard has to come before KeepFailure, because it
    // removes a kept failure as well, which is how EndDialogue lifts it.
    document.Discard();
    const bool wasAsked = !step.IsFirst() || !step.hashValue.empty();
    if (wasAsked && result.remoteState != RemoteWaiting) document.KeepFailure();  // else he hasn't refused
    // `sign` claims success, but there is no signed file, so the error has to be set here. Any
    // other answer keeps the error that `sign` has put into the result.
    if (answer == EngineSuccess) {
        result.errorCode = IRemoteSignConnector::Failed;
        result.message = CMsg::Text(result.remoteState == RemoteWaiting ? msg::RemoteNoLongerPrepared
                                                                        : msg::RemoteTanNotAsked);
        Fail(task.document.getSourcefile(), result);
    }
    result.result = Failed;
    return answer == EngineSuccess ? int(EngineUnsupported) : answer;
}

SigningOutcome RemoteSigner::SignBatch(CRemoteSignBatch& batch, SignResultDescriptor& result) {
    const auto* connector = GetConnector();
    // A connector exists only with a processor, so m_processor needs no check of its own further
    // down.
    if (!connector || !connector->IsBatchSigningSupported()) {
        result.message = CMsg::Text(msg::RemoteTakesNoBatches);
        m_core.LogEvent(event::Error, event::Signature, result.message);
        return {EngineUnsupported, Failed};
    }
    const auto started = steady_clock::now();
    std::vector<RemoteSignDocument> documents;
    for (CRemoteSignBatchItem& item : batch.items) {
        documents.push_back(PrepareDocument(item.task, batch.remoteTask.IsFirst()));
        // Set again after PrepareDocument, so that the configured algorithm holds whatever Prepare
        // has done to the settings of a single document.
        documents.back().settings.setSignatureHashAlgo(m_config->GetDigestAlgo());  // one for all
    }
    const int answer = documents.empty()
                           ? int(EngineUnsupported)
                           : m_processor->Sign(documents, true, batch.task, batch.remoteTask, result);
    if (answer == EngineNotRunning) return {EngineNotRunning, LeftInPlace};
    if (answer == EngineSuccess && result.remoteState != RemoteComplete) return {EngineSuccess, AwaitsSigner};
    // The reason has to be named before the loop, which copies it to the items that have no error
    // of their own.
    if (answer != EngineSuccess) NameReason(result);

    const int elapsed = MillisecondsSince(started);
    bool anyPlaced = false;
    // Runs after a refusal, too, since PlaceItem is what carries the errors of single documents
    // over to their items.
    for (size_t i = 0; i < documents.size(); ++i) {
        const SigningOutcome placed =
            PlaceItem(batch.items[i], documents[i], answer == EngineSuccess, elapsed);
        // Refused with all the others.
        if (answer != EngineSuccess && !batch.items[i].HasError()) {
            batch.items[i].errorCode = result.errorCode;
            batch.items[i].errorDescr = result.message;
        }
        // If the second of three documents is interrupted, the first may already have its place.
        // All three items are still reset to their task and its ID, and the whole batch is fetched
        // again. That works because no dialogue has been discarded yet.
        if (IsInterrupted(placed)) {
            // The service answers for all documents or none, so none counts as done.
            for (CRemoteSignBatchItem& item : batch.items) item = {item.taskID, std::move(item.task)};
            result.FetchLater();
            return {EngineSuccess, AwaitsSigner};
        }
        anyPlaced |= placed.answer == EngineSuccess;
    }
    // Not before all have their places: a batch that was interrupted is completed as a whole.
    if (answer == EngineSuccess)
        for (const RemoteSignDocument& document : documents) document.Discard();
    // One placed document is enough for Signed. The others are told apart by the error in their
    // items.
    return anyPlaced ? SigningOutcome{EngineSuccess, Signed} : Fail(batch.inputFilename, result);
}

void RemoteSigner::EndDialogue(const CTaskDescriptor& task) {
    RemoteSignDocument(task).Discard();
}

RemoteSignDocument RemoteSigner::PrepareDocument(const CTaskDescriptor& task, bool isFirst) {
    RemoteSignDocument document(task);
    // The algorithm is set before Prepare gets the settings, so Prepare has the last word on it
    // for a single document.
    document.settings = m_documents.GetSettings().For(task);
    document.settings.setSignatureHashAlgo(m_config->GetDigestAlgo());
    document.content = text::fromBytes(task.document.getSource().content().native());
    // A later step must go on with what the first one prepared, so it reads that and prepares
    // nothing anew.
    if (!isFirst) {
        document.ReadDialogue();
    } else {
        // Not at once: by then what an older version has prepared there is beside its document.
        m_documents.TidyDaily(task.document, std::chrono::hours(1));
        m_documents.Prepare(task, document.content, document.settings);
    }
    return document;
}

SigningOutcome RemoteSigner::Fail(const wxString& source, SignResultDescriptor& result) {
    NameReason(result);
    m_core.LogEvent(event::Error, event::Signature, source,
                    CMsg::Format(msg::TextWithErrorCode, result.message, result.errorCode));
    // Counted here and not by the callers, so a failure that has gone through Fail mustn't be
    // counted again.
    ++m_progress.processed;
    ++m_progress.failed;
    return {EngineNotRunning, Failed};
}

// Each fares for itself: what is signed needn't be confirmed again.
SigningOutcome RemoteSigner::PlaceItem(CRemoteSignBatchItem& item, RemoteSignDocument& document,
                                       bool isAnswered, int elapsed) {
    SignResultDescriptor own;
    own.errorCode = document.errorCode;
    own.message = document.errorDescr;
    SigningOutcome outcome{EngineNotRunning, Failed};
    // The outcome stays Failed here and also when the service gave no answer, so SignBatch takes
    // neither for an interruption.
    if (own.errorCode != 0)
        Fail(item.task.document.getSourcefile(), own);
    else if (isAnswered)
        outcome = Place(item.task, document, own, elapsed);
    item.errorCode = own.errorCode;
    item.errorDescr = own.message;
    item.signedFile = own.signedFile;
    return outcome;
}

// LeftInPlace when the server stops meanwhile.
SigningOutcome RemoteSigner::Place(CTaskDescriptor& task, RemoteSignDocument& document,
                                   SignResultDescriptor& result, int elapsed) {
    StagedDocument& staged = document.signedCopy;
    // Holds references to the parameters of this call, so it may only run while Place does.
    staged.onPlaced = [&] {
        if (task.afterPlaced) task.afterPlaced();
        m_core.LogEvent(event::Success, event::Signature, staged.source,
                        CMsg::Format(msg::TaskDoneIn, elapsed));
    };
    const auto* service = GetConnector();
    const auto refused = m_documents.Check(task, document.settings, document.content, staged, staged.Open(),
                                           service && service->CheckSignatureSigningTime());
    // Leaves before the task or the result is touched, so the caller can try again later with both
    // as they were.
    if (refused && refused->result == LeftInPlace) return *refused;
    task.processingMode = SignedInPdf;
    // Only a copy that passed the check gets this far, and beforePlaced sees it while it is still
    // staged.
    if (!refused && task.beforePlaced) task.beforePlaced(staged.copy);
    const SigningOutcome outcome = refused ? *refused : m_documents.Place(staged, result);
    if (outcome.answer == EngineSuccess) return {EngineSuccess, Signed};
    // Each way to miss the place has its message: a refused copy CheckFailedUnknown, one that was
    // left in place RemoteNoLongerPrepared, any other CopyNotPlaced. The code is the same for all.
    result.errorCode = notUsable;
    result.message = CMsg::Text(refused                         ? msg::CheckFailedUnknown
                                : outcome.result == LeftInPlace ? msg::RemoteNoLongerPrepared
                                                                : msg::CopyNotPlaced);
    return outcome;
}
