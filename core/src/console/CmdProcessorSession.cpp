// Commands that start, hold and end the signing session.
#include "apiext/src/CertRaw.h"
#include "apiext/src/SignatureProvider.h"
#include "core/src/config/Configuration.h"
#include "core/src/console/CmdProcessor.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/core/RemoteSignAccount.h"
#include "core/src/vocabulary/Msg.h"

using Quillmark::Configuration::CConfiguration;

// AppStarted passes here and in HandlePause, so in that status both a start and a pause are
// accepted.
bool CmdProcessor::IsStopped() const {
    const int status = m_core.GetStatus();
    return status == QuillmarkCore::Stopped || status == QuillmarkCore::AppStarted;
}

void CmdProcessor::LogRequest(event::Severity severity, unsigned message) {
    // Logged for RemoteConnector, which CmdProcessorLogger skips: clients don't find these
    // requests in its list.
    m_core.LogEvent(severity, event::RemoteConnector, CMsg::Format(message, m_user));
}

CmdProcessor::Reply CmdProcessor::StartSession(const wxString& pin, bool timestampOnly) {
    LogRequest(event::Info, msg::ConsoleStart);
    // Set at each start, to false as well: else a normal session after a time-stamping one would
    // keep the mark.
    m_core.SetTimestampInstance(timestampOnly);
    const int result = pin.empty() ? m_core.Start(true) : m_core.Start(true, pin);
    if (result != QuillmarkCore::Success) return {InternalError, "UNABLE TO START SIGNING SESSION"};
    return {Success, pin.empty() ? "SESSION STARTED" : "SESSION STARTED, PIN ACCEPTED"};
}

CmdProcessor::Reply CmdProcessor::ResumeSession() {
    LogRequest(event::Warning, msg::ConsoleResume);
    if (m_core.Resume() != QuillmarkCore::Success) return {};
    return {Success, "SESSION RESUMED"};
}

CmdProcessor::Reply CmdProcessor::HandleStart(const wxString& line) {
    // A paused session is only resumed: the line's PIN isn't read and the configuration isn't
    // loaded anew.
    if (m_core.GetStatus() == QuillmarkCore::Paused) return ResumeSession();
    if (!IsStopped()) return {LifecycleError, running};
    if (!HasCertificate()) return {LifecycleError, noCertificate};
    // Follows the checks, so a refused start loads nothing. It also brings back the modes that
    // HandleStartTs replaced.
    m_core.LoadConfig(true);
    return StartSession(GetArgument(line, 1), false);
}

CmdProcessor::Reply CmdProcessor::HandleAutostart(const wxString&) {
    // Unlike HandleStart, this refuses a paused session instead of resuming it.
    if (!IsStopped()) return {LifecycleError, running};
    if (!m_core.GetSignatureProvider()->GetCertificate(m_core.GetConfig()->GetAutostartCertificate()))
        return {LifecycleError, noCertificate};
    m_core.LoadConfig(true);
    // Read after LoadConfig, so the PIN is that of the configuration just loaded. An empty one
    // starts without a PIN.
    return StartSession(m_core.GetConfig()->GetCSPModuleDescriptor()->GetAdvancedPin(), false);
}

// A session that only time-stamps. The file keeps its settings: they count again at the next start.
CmdProcessor::Reply CmdProcessor::HandleStartTs(const wxString&) {
    using Modes = CSignatureModeDescriptor;
    if (!IsStopped()) return {LifecycleError, running};
    // Comes before the copy and UpdateConfig, since a later load would replace the modes set
    // below.
    m_core.LoadConfig(true);
    const auto config = std::make_shared<CConfiguration>(*m_core.GetConfig());
    Modes& modes = *config->GetSignatureMode();
    modes.SetPDFMode(Modes::SMIME_TIMESTAMP);
    modes.SetXMLMode(Modes::SMIME_TIMESTAMP);
    modes.SetBinaryMode(Modes::SMIME_TIMESTAMP);
    // Images that are to be converted keep that mode.
    if (modes.GetImageMode() != Modes::CONVERT_IMAGE) modes.SetImageMode(Modes::SMIME_TIMESTAMP);
    m_core.UpdateConfig(config, false);
    // No certificate is asked for here, and no PIN is passed on.
    return StartSession({}, true);
}

CmdProcessor::Reply CmdProcessor::HandleStop(const wxString&) {
    const int status = m_core.GetStatus();
    // A waiting core counts, too: no session runs, but the server may begin one by itself, and the
    // command must end that as well.
    if (status != QuillmarkCore::Running && status != QuillmarkCore::Paused && !m_core.IsWaiting())
        return {LifecycleError, "QUILLMARK IS NOT RUNNING, UNABLE TO STOP INSTANCE"};
    LogRequest(event::Info, msg::ConsoleStop);
    m_core.StopForGood();
    return {Success, {}};
}

CmdProcessor::Reply CmdProcessor::HandlePause(const wxString&) {
    const int status = m_core.GetStatus();
    if (status != QuillmarkCore::Running && status != QuillmarkCore::AppStarted)
        return {LifecycleError, "QUILLMARK IS CURRENTLY NOT STARTED, UNABLE TO PAUSE"};
    LogRequest(event::Info, msg::ConsolePause);
    if (m_core.Pause() != QuillmarkCore::Success) return {};
    return {Success, "SESSION PAUSED"};
}

CmdProcessor::Reply CmdProcessor::HandleResume(const wxString&) {
    // HandleStart reaches the same ResumeSession from Paused; in any other status this command
    // begins nothing.
    if (m_core.GetStatus() != QuillmarkCore::Paused)
        return {LifecycleError, "QUILLMARK IS CURRENTLY NOT PAUSED, UNABLE TO RESUME"};
    return ResumeSession();
}
