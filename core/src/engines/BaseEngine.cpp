#include "core/src/engines/BaseEngine.h"

#include "core/src/config/Configuration.h"
#include "core/src/core/IEngineHost.h"
#include "core/src/engines/SigningSession.h"
#include "core/src/engines/TaskDescriptor.h"
#include "core/src/remotesign/RemoteSignProcessor.h"
#include "platform/Activity.h"

CBaseEngine::CBaseEngine() = default;
CBaseEngine::~CBaseEngine() = default;

int CBaseEngine::Initialize(IEngineHost* core) {
    m_core = core;
    m_config = std::make_shared<Quillmark::Configuration::CConfiguration>(*core->GetConfig());
    m_provider = core->GetSignatureProvider();
    PrepareDescriptors();
    m_remoteProcessor.reset();
    if (IsRemoteSigning()) {
        m_remoteProcessor = std::make_unique<CRemoteSignProcessor>();
        m_remoteProcessor->Initialize(core);
    }
    return EngineSuccess;
}

int CBaseEngine::Start(bool silent, const wxString& pin) {
    const std::lock_guard lock(m_signing);
    SetState(EngineStopped);
    m_nextTidying.clear();
    m_session.reset();
    m_sessionStart = 0;
    if (!m_core) return EngineMisconfigured;
    m_session = std::make_unique<SigningSession>(*m_core, m_config);
    const int result = m_session->Open(silent, pin);
    if (result == EngineSuccess && !IsTimestampInstance())
        m_sessionStart = wxDateTime::Now().GetValue().GetValue();
    Cleanup();
    if (result == EngineSuccess) SetState(EngineRunning);
    return result;
}

void CBaseEngine::SetState(int state) {
    m_state = state;
    m_state.notify_all();
}

bool CBaseEngine::WaitWhilePaused() const {
    const platform::Activity resting(platform::Activity::rest);
    m_state.wait(EnginePaused);
    return m_state != EngineStopped;
}

// The core decides when to pause and resume; a stop that comes at the same time wins.
int CBaseEngine::Pause() {
    int running = EngineRunning;
    m_state.compare_exchange_strong(running, EnginePaused);
    return EngineSuccess;
}

int CBaseEngine::Resume() {
    int paused = EnginePaused;
    m_state.compare_exchange_strong(paused, EngineRunning);
    m_state.notify_all();
    return EngineSuccess;
}

int CBaseEngine::Stop() {
    SetState(EngineStopped);  // ends waits in Sign
    const std::lock_guard lock(m_signing);
    SetState(EngineStopped);  // a start may have come in between
    m_session.reset();
    m_sessionStart = 0;
    return EngineSuccess;
}

int CBaseEngine::Cleanup() {
    m_processed = m_succeeded = m_failed = 0;
    return EngineSuccess;
}

wxDateTime CBaseEngine::GetSessionStart() {
    const int64_t start = m_sessionStart;
    return start ? wxDateTime(wxLongLong(start)) : wxDateTime();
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
