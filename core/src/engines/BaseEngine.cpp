/*
 * Runs one document at a time through an open signing session and hands the signing itself to
 * DocumentSigner or RemoteSigner. Initialize builds those two, Start opens the session, and
 * InSession is the gate that local, staged and remote signing pass through. It holds m_signing,
 * checks state, session limit and free file handles, runs the work, and then decides whether the
 * core has to stop. The state in m_progress is atomic, so Pause, Resume and the first half of Stop
 * act without that lock, while Start and Stop take it to replace or close the session.
 */
#include "core/src/engines/BaseEngine.h"

#include <unistd.h>

#include <cstring>

#include "core/src/config/Configuration.h"
#include "core/src/filing/Filing.h"
#include "core/src/signing/RemoteSigner.h"
#include "core/src/signing/SigningSession.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/TaskDescriptor.h"
#include "platform/Http.h"
#include "platform/Log.h"

using cordelapi::core::CSignatureDescriptor;
using std::chrono::steady_clock;

namespace {

const platform::Logger logger("Quillmark.CBaseEngine");

}

// Defined here because the header only declares RemoteSigner, and a unique_ptr needs the whole
// type to destroy it.
CBaseEngine::CBaseEngine() = default;
CBaseEngine::~CBaseEngine() = default;

int CBaseEngine::Initialize(IEngineHost* core) {
    m_core = core;
    m_config = std::make_shared<Quillmark::Configuration::CConfiguration>(*core->GetConfig());
    // The old RemoteSigner was built on the old DocumentSigner, so it has to go before that one is
    // replaced.
    m_remote.reset();
    m_documents = std::make_unique<DocumentSigner>(*core, m_config, m_progress, *this);
    m_remote = std::make_unique<RemoteSigner>(*core, m_config, m_progress, *m_documents);
    return EngineSuccess;
}

int CBaseEngine::Start(bool silent, const wxString& pin) {
    // Waits for a document in progress. The state is stopped and the old session closed before a
    // new one opens, so a failed start leaves an engine that refuses documents.
    const std::lock_guard lock(m_signing);
    m_progress.SetState(EngineStopped);
    m_session.reset();
    m_sessionStart = 0;
    if (!m_core) return EngineMisconfigured;
    m_session = std::make_unique<SigningSession>(*m_core, m_config);
    const int result = m_session->Open(silent, pin);
    // A timestamp instance keeps 0 here even when its session opens, and GetSessionStart then
    // gives an invalid date.
    if (result == EngineSuccess && !IsTimestampInstance())
        m_sessionStart = wxDateTime::Now().GetValue().GetValue();
    // The counters are cleared before the state changes, since the session limit is measured
    // against them. EngineRunning comes last: InSession uses m_session without a null check once
    // it sees that state.
    Cleanup();
    if (result == EngineSuccess) m_progress.SetState(EngineRunning);
    return result;
}

// The core decides when to pause and resume; a stop that comes at the same time wins.
int CBaseEngine::Pause() {
    // Only a running engine becomes paused. In any other state the exchange does nothing, and the
    // answer is still EngineSuccess.
    int running = EngineRunning;
    m_progress.state.compare_exchange_strong(running, EnginePaused);
    return EngineSuccess;
}

int CBaseEngine::Resume() {
    int paused = EnginePaused;
    m_progress.state.compare_exchange_strong(paused, EngineRunning);
    m_progress.state.notify_all();
    return EngineSuccess;
}

// Must not be called by work that runs inside InSession: m_signing is not recursive, so the thread
// would wait for itself.
int CBaseEngine::Stop() {
    m_progress.SetState(EngineStopped);  // ends waits in Sign
    const std::lock_guard lock(m_signing);
    m_progress.SetState(EngineStopped);  // a start may have come in between
    m_session.reset();
    m_sessionStart = 0;
    return EngineSuccess;
}

int CBaseEngine::Cleanup() {
    m_progress.processed = m_progress.succeeded = m_progress.failed = 0;
    return EngineSuccess;
}

wxDateTime CBaseEngine::GetSessionStart() {
    // Read once, so that a Stop between the test and the use can't turn the answer into a date in
    // 1970.
    const int64_t start = m_sessionStart;
    return start ? wxDateTime(wxLongLong(start)) : wxDateTime();
}

bool CBaseEngine::AddsProof() const {
    return m_config->GetPDFSignatureAttributes()->IsAddDSSInfos();
}

bool CBaseEngine::IsTimestampInstance() const {
    return m_core && m_core->IsTimestampInstance();
}
bool CBaseEngine::IsRemoteSigning() const {
    return m_core && m_core->IsUseRemoteSign();
}
bool CBaseEngine::IsRemoteSignSynchronRequest() const {
    return m_core && m_core->IsRemoteSignSynchronRequest();
}
bool CBaseEngine::IsRemoteConsoleActive() const {
    return m_config && m_config->GetRemoteConnDescriptor()->IsActivated();
}

int CBaseEngine::Sign(CTaskDescriptor* task, SignResultDescriptor* result) {
    return Sign(task, &GetSignatureSettings().For(*task), result);
}

int CBaseEngine::Sign(const wxString&, SignResultDescriptor* result) {
    result->result = Failed;
    return EngineUnsupported;
}

int CBaseEngine::Sign(CTaskDescriptor* task, CSignatureDescriptor* settings, SignResultDescriptor* result) {
    // Missing settings are only noticed inside the session. An engine that isn't running answers
    // LeftInPlace before it gets that far.
    return InSession(*result, [&]() -> SigningOutcome {
        if (settings) return m_documents->Sign(*m_session, *task, *settings, *result);
        m_core->LogEvent(event::Error, event::Signature, task->document.getSourcefile(),
                         CMsg::Text(msg::NotSignable));
        return {EngineMisconfigured, Failed};
    });
}

int CBaseEngine::SignStaged(CTaskDescriptor* task, SignResultDescriptor* result, StagedDocument& staged) {
    return InSession(*result, [&] {
        return m_documents->SignStaged(*m_session, *task, GetSignatureSettings().For(*task), *result, staged);
    });
}

int CBaseEngine::Place(StagedDocument& staged, SignResultDescriptor* result) {
    // Takes neither the lock nor a look at the state, so a document that was staged before a Stop
    // can still be placed after it. On success the result stays as DocumentSigner left it.
    const SigningOutcome outcome = m_documents->Place(staged, *result);
    if (outcome.answer != EngineSuccess) result->result = outcome.result;
    return outcome.answer;
}

int CBaseEngine::SignRemote(CTaskDescriptor* task, CRemoteSignTaskDescriptor* remoteTask,
                            SignResultDescriptor* result) {
    return InSession(*result, [&] { return m_remote->Sign(*task, *remoteTask, *result); });
}

int CBaseEngine::SignRemote(CTaskDescriptor* task, SignResultDescriptor* result) {
    // No lock here: the callback enters InSession, which takes m_signing itself, and holding it
    // already would block for good.
    return m_remote->DoNextStep(
        *task, *result, [&](CRemoteSignTaskDescriptor& step) { return SignRemote(task, &step, result); });
}

int CBaseEngine::SignRemoteBatch(CRemoteSignBatch* batch, SignResultDescriptor* result) {
    return InSession(*result, [&] { return m_remote->SignBatch(*batch, *result); });
}

IRemoteSignConnector* CBaseEngine::GetRemoteSignConnector() const {
    return m_remote ? m_remote->GetConnector() : nullptr;
}

bool CBaseEngine::NeedsTANTransmission() const {
    const auto* connector = GetRemoteSignConnector();
    return connector && connector->NeedsTANTransmition();
}

bool CBaseEngine::EndConversion(const CTaskDescriptor& task, SignResultDescriptor& result) {
    if (!task.converted) return true;
    StagedDocument pdf;
    const bool isNeeded = result.IsSigned() && IsBeside(task.processingMode);
    // The copy is made before the unlink, which removes its source whether or not the document was
    // signed. A copy that could not be staged counts like one that could not be placed: the result
    // becomes Failed.
    if (isNeeded) pdf = filing::StageCopy(*m_core, task.document, {});
    ::unlink(task.document.getSourcePath().c_str());
    if (!isNeeded || (pdf && PlaceCompanion(pdf) == EngineSuccess)) return true;
    result.result = Failed;
    result.message = CMsg::Text(msg::CopyNotPlaced);
    return false;
}

void CBaseEngine::AwaitFolder(const platform::Path& folder) const {
    if (!folder.empty()) m_core->SetWaiting(true);
}

int CBaseEngine::RefuseRemoteSigning() const {
    m_core->LogEvent(event::Fatal, event::Configuration, CMsg::Text(msg::OnlySignsLocally));
    return EngineMisconfigured;
}

int CBaseEngine::InSession(SignResultDescriptor& result, const std::function<SigningOutcome()>& work) {
    // What the caller gets when the work is never run: the document counts as not tried.
    SigningOutcome outcome{EngineNotRunning, LeftInPlace};
    {
        const std::lock_guard lock(m_signing);
        const platform::EndRequestsWhen stopped([this] { return m_progress.IsStopped(); });
        if (m_progress.state == EngineRunning && !m_session->HasReachedLimit(m_progress.processed) &&
            (steady_clock::now() < m_nextLookForRoom || HasRoomForFiles()))
            outcome = work();
        const bool isFaulty = outcome.result == Failed || outcome.stopsCore;
        // Looks again even within that second, as handles may have run out during the work. The
        // whole outcome is replaced, so the failure is not held against the document and it can be
        // tried again.
        if (isFaulty && !HasRoomForFiles()) outcome = {EngineNotRunning, LeftInPlace};
        // Asked again after the work, so the document that reaches the limit also ends the
        // session. If the limit is reached at 100, the 100th document keeps its own answer and
        // result, and the core is stopped right after it.
        if (m_progress.state == EngineRunning && !outcome.stopsCore &&
            m_session->HasReachedLimit(m_progress.processed)) {
            m_core->LogEvent(event::Info, event::SignatureSession, CMsg::Text(msg::SessionLimitReached));
            outcome.stopsCore = true;
        }
        // At once: while somebody stops the core, it doesn't tell this engine anew.
        if (outcome.stopsCore) m_progress.SetState(EngineStopped);
    }
    result.result = outcome.result;
    if (outcome.stopsCore) m_core->Stop();  // which stops this engine too, so not while it is locked
    return outcome.answer;
}

// Too many open files are no document's fault, nor the key's: both wait.
bool CBaseEngine::HasRoomForFiles() {
    if (platform::canOpenFiles()) {
        // Only a good answer is remembered; after a bad one the next document looks again.
        m_nextLookForRoom = steady_clock::now() + std::chrono::seconds(1);
        return true;
    }
    logger.error("documents wait: ", std::strerror(errno));
    // Slows down a worker that would otherwise retry at once. The lock is held meanwhile, which is
    // why Stop changes the state before it asks for the lock.
    m_progress.WaitWhileRunning(1);
    return false;
}
