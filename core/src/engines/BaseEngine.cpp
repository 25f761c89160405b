#include "core/src/engines/BaseEngine.h"

#include <wx/filename.h>

#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/core/IEngineHost.h"
#include "core/src/core/Msg.h"
#include "core/src/core/Setup.h"
#include "core/src/engines/TaskDescriptor.h"
#include "core/src/remotesign/RemoteSignProcessor.h"
#include "platform/Activity.h"
#include "platform/Log.h"
#include "platform/Prompt.h"

using cordelapi::core::CSignatureProvider;

namespace {

const platform::Logger logger("Quillmark.CBaseEngine");

bool AddsIssuers(const CPDFSignatureAttributes& pdf, const cordelapi::core::CCertRaw* certificate) {
    switch (pdf.GetAddCACertDSSInfos()) {
        case CPDFSignatureAttributes::ALWAYS:
            return true;
        case CPDFSignatureAttributes::AES:
            return certificate && !certificate->isQualified();
        case CPDFSignatureAttributes::QES:
            return certificate && certificate->isQualified();
        default:
            return false;
    }
}

}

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
    m_signaturesPerPin = -1;
    if (!m_core) return EngineMisconfigured;
    m_certificate = m_core->GetCertificate();

    const int result = OpenSession(silent, pin);
    if (result == EngineSuccess) LimitSession();
    Cleanup();
    if (result == EngineSuccess) SetState(EngineRunning);
    return result;
}

// False when the issuers are to be added to signatures, and their folder is missing.
bool CBaseEngine::ConfigureProvider() {
    const auto* modes = m_config->GetSignatureMode();
    const auto* pdf = m_config->GetPDFSignatureAttributes();
    m_provider->SetProxySettings(m_config->GetProxySetting());  // also ends the use of an earlier one

    const wxString issuers = modes->IsAddCertChainToSignature() ? modes->GetSSLCAPath() : wxString();
    const bool addChain = !issuers.empty() && wxFileName::DirExists(issuers);
    if (addChain)
        m_core->LogEvent(event::Info, event::Configuration, issuers,
                         CMsg::Format(msg::ChainFolderUsed, issuers));
    m_provider->SetAddCertChainToSignature(addChain);
    m_provider->setCApath(addChain ? issuers : wxString());

    m_provider->SetAddDSSInformationToPDF(pdf->IsAddDSSInfos());
    m_provider->SetAddCACertDSSInformationToPDF(AddsIssuers(*pdf, m_certificate.get()));
    if (pdf->IsAddDSSInfos()) m_provider->SetDssInfosOCSPRetryCount(pdf->GetDssInfosOCSPRetryCount());
    return addChain || !modes->IsAddCertChainToSignature();
}

int CBaseEngine::OpenSession(bool silent, const wxString& pin) {
    const auto log = [this](event::Severity severity, event::Module module, unsigned key) {
        m_core->LogEvent(severity, module, CMsg::Text(key));
    };
    const auto* modes = m_config->GetSignatureMode();
    const bool issuersFound = ConfigureProvider();

    if (IsTimestampInstance()) {
        const bool needsServer = modes->GetPDFMode() == CSignatureModeDescriptor::SMIME_TIMESTAMP ||
                                 modes->GetBinaryMode() == CSignatureModeDescriptor::SMIME_TIMESTAMP;
        if (needsServer && m_config->GetPDFSignatureAttributes()->GetTimestampURL().empty()) {
            log(event::Fatal, event::Configuration, msg::NoTimestampServer);
            return EngineMisconfigured;
        }
        log(event::Success, event::SignatureSession, msg::TimestampSessionOpened);
        return EngineSuccess;
    }
    if (IsRemoteSigning()) {
        if (!m_core->GetRemoteSignCertInfo()) {
            log(event::Fatal, event::Configuration, msg::NoRemoteCertificate);
            return EngineMisconfigured;
        }
        log(event::Success, event::SignatureSession, msg::RemoteSessionOpened);
        m_sessionStart = wxDateTime::Now().GetValue().GetValue();
        return EngineSuccess;
    }
    if (!m_certificate) {
        log(event::Error, event::SignatureSession, msg::SessionNotOpened);
        log(event::Fatal, event::SignatureSession, msg::SessionFailed);
        return EngineUnsupported;
    }
    if (!issuersFound) {
        logger.error("<sslcapath> names no folder: \"", cordelapi::text::utf8(modes->GetSSLCAPath()), "\"");
        log(event::Error, event::SignatureSession, msg::BadChainFolder);
        return EngineMisconfigured;
    }

    m_provider->setSignHashAlgo(m_config->GetDigestAlgo());
    if (m_provider->GetSignCSPMode() == CSignatureProvider::SMARTCARD_MODULE) {
        m_session = OpenCardSession(silent, pin);
        if (!m_session) return EngineNoSession;
    } else {
        if (!silent) m_core->StartPINInputOnCSP();
        std::optional<platform::KnownSecret> entered;  // opens an encrypted key
        if (silent && !pin.empty()) entered.emplace(cordelapi::text::utf8(pin));
        m_session = m_provider->OpenSignSession(m_certificate.get(), {});
        if (!silent) m_core->EndPINInputOnCSP();
    }

    if (!m_session->isSessionOpen()) {
        if (m_session->hasErrorOnBuildCertificateChain()) {
            log(event::Error, event::SignatureSession, msg::NoCertificateChain);
            log(event::Info, event::SignatureSession, msg::SessionClosed);
        } else {
            LogNoSession();
        }
        m_session.reset();
        return EngineNoSession;
    }
    if (m_session->getCertificateChainListSize() > 0)
        log(event::Success, event::SignatureSession, msg::CertificateChainBuilt);
    log(event::Success, event::SignatureSession, msg::SessionOpened);
    m_sessionStart = m_session->getStartedAt().GetValue().GetValue();
    return EngineSuccess;
}

// With the reason, where the key source has told one.
void CBaseEngine::LogNoSession() {
    const int code = m_session->getErrorCode();
    const wxString reason = code ? " " + m_provider->status(code).getErrorDescription() : wxString();
    m_core->LogEvent(event::Error, event::SignatureSession, CMsg::Text(msg::SessionNotOpened) + reason);
}

void CBaseEngine::LimitSession() {
    m_limitMode = m_core->GetSessionConstraintMode();
    m_limit = m_core->GetSessionConstraintLimit();
    if (CSetup::APPLICATION_MODE == CSetup::Reduced) {
        m_limitMode = CSignatureSessionConstraint::NONE;
        return;
    }
    // The card would ask for its PIN again, with nobody there to enter it.
    if (m_limitMode == CSignatureSessionConstraint::NONE && m_signaturesPerPin > 1) {
        m_limitMode = CSignatureSessionConstraint::DOCUMENT_COUNT;
        m_limit = m_signaturesPerPin - 1;
    }
    const auto log = [this](const wxString& text) {
        m_core->LogEvent(event::Info, event::SignatureSession, text);
    };
    switch (m_limitMode) {
        case CSignatureSessionConstraint::NONE:
            return log(CMsg::Text(msg::SessionUnlimited));
        case CSignatureSessionConstraint::DOCUMENT_COUNT:
            return log(CMsg::Format(msg::SessionEndsAfterCount, int(m_limit)));
        case CSignatureSessionConstraint::TIMESPAN:
            m_limitedSince = std::chrono::steady_clock::now();
            return log(
                CMsg::Format(msg::SessionEndsAt,
                             (wxDateTime::Now() + wxTimeSpan::Minutes(m_limit)).Format("%d.%m.%Y %H:%M")));
    }
}

bool CBaseEngine::CheckSessionConstraint() const {
    switch (m_limitMode) {
        case CSignatureSessionConstraint::DOCUMENT_COUNT:
            return m_processed < m_limit;
        case CSignatureSessionConstraint::TIMESPAN:
            return std::chrono::floor<std::chrono::minutes>(std::chrono::steady_clock::now() - m_limitedSince)
                       .count() < m_limit;
        default:
            return true;
    }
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
