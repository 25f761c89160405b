#include "core/src/signing/SigningSession.h"

#include <wx/filename.h>

#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/vocabulary/EngineResult.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/Setup.h"
#include "platform/Log.h"
#include "platform/OwnPlaces.h"
#include "platform/Prompt.h"

using cordelapi::core::CCertRaw;
using cordelapi::core::CSignatureDescriptor;
using cordelapi::core::CSignatureProvider;
using cordelapi::core::CSignatureStatus;
namespace text = cordelapi::text;

namespace {

const platform::Logger logger("Quillmark.SigningSession");

enum ProviderError { pinRefused = -1417, unknownException = -500 };

bool AddsIssuers(const CPDFSignatureAttributes& pdf, const CCertRaw* certificate) {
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

SigningSession::SigningSession(IEngineHost& host,
                               std::shared_ptr<Quillmark::Configuration::CConfiguration> config)
    : m_core(host), m_config(std::move(config)), m_provider(host.GetSignatureProvider()) {}

int SigningSession::Open(bool silent, const wxString& pin) {
    m_certificate = m_core.GetCertificate();
    const int result = OpenKey(silent, pin);
    if (result == EngineSuccess) SetLimit();
    return result;
}

// False when the issuers are to be added to signatures, and their folder is missing.
bool SigningSession::ConfigureProvider() {
    const auto* modes = m_config->GetSignatureMode();
    const auto* pdf = m_config->GetPDFSignatureAttributes();
    m_provider->SetProxySettings(m_config->GetProxySetting());  // also ends the use of an earlier one

    const wxString issuers = modes->IsAddCertChainToSignature() ? modes->GetSSLCAPath() : wxString();
    const bool addChain = !issuers.empty() && wxFileName::DirExists(issuers);
    if (addChain) {
        platform::keepFilesToOurselves(text::path(issuers));
        m_core.LogEvent(event::Info, event::Configuration, issuers,
                        CMsg::Format(msg::ChainFolderUsed, issuers));
    }
    m_provider->SetAddCertChainToSignature(addChain);
    m_provider->setCApath(addChain ? issuers : wxString());

    m_provider->SetAddDSSInformationToPDF(pdf->IsAddDSSInfos());
    m_provider->SetAddCACertDSSInformationToPDF(AddsIssuers(*pdf, m_certificate.get()));
    if (pdf->IsAddDSSInfos()) m_provider->SetDssInfosOCSPRetryCount(pdf->GetDssInfosOCSPRetryCount());
    return addChain || !modes->IsAddCertChainToSignature();
}

int SigningSession::OpenKey(bool silent, const wxString& pin) {
    const auto log = [this](event::Severity severity, event::Module module, unsigned key) {
        m_core.LogEvent(severity, module, CMsg::Text(key));
    };
    const auto* modes = m_config->GetSignatureMode();
    const bool issuersFound = ConfigureProvider();

    if (m_core.IsTimestampInstance()) {
        const bool needsServer = modes->GetPDFMode() == CSignatureModeDescriptor::SMIME_TIMESTAMP ||
                                 modes->GetBinaryMode() == CSignatureModeDescriptor::SMIME_TIMESTAMP;
        if (needsServer && m_config->GetPDFSignatureAttributes()->GetTimestampURL().empty()) {
            log(event::Fatal, event::Configuration, msg::NoTimestampServer);
            return EngineMisconfigured;
        }
        log(event::Success, event::SignatureSession, msg::TimestampSessionOpened);
        return EngineSuccess;
    }
    if (m_core.IsUseRemoteSign()) {
        if (!m_core.GetRemoteSignCertInfo()) {
            log(event::Fatal, event::Configuration, msg::NoRemoteCertificate);
            return EngineMisconfigured;
        }
        log(event::Success, event::SignatureSession, msg::RemoteSessionOpened);
        return EngineSuccess;
    }
    if (!m_certificate) {
        log(event::Error, event::SignatureSession, msg::SessionNotOpened);
        log(event::Fatal, event::SignatureSession, msg::SessionFailed);
        return EngineUnsupported;
    }
    if (!issuersFound) {
        logger.error("<sslcapath> names no folder: \"", text::utf8(modes->GetSSLCAPath()), "\"");
        log(event::Error, event::SignatureSession, msg::BadChainFolder);
        return EngineMisconfigured;
    }

    m_provider->setSignHashAlgo(m_config->GetDigestAlgo());
    if (m_provider->GetSignCSPMode() == CSignatureProvider::SMARTCARD_MODULE) {
        m_key = OpenCard(silent, pin);
        if (!m_key) return EngineNoSession;
    } else {
        if (!silent) m_core.StartPINInputOnCSP();
        std::optional<platform::KnownSecret> entered;  // opens an encrypted key
        if (silent && !pin.empty()) entered.emplace(text::utf8(pin));
        m_key = m_provider->OpenSignSession(m_certificate.get(), {});
        if (!silent) m_core.EndPINInputOnCSP();
    }

    if (!m_key->isSessionOpen()) {
        if (m_key->hasErrorOnBuildCertificateChain()) {
            log(event::Error, event::SignatureSession, msg::NoCertificateChain);
            log(event::Info, event::SignatureSession, msg::SessionClosed);
        } else {
            LogNotOpened();
            if (m_key->getErrorCode() == noCard) m_core.SetWaiting(true);
        }
        m_key.reset();
        return EngineNoSession;
    }
    if (m_key->getCertificateChainListSize() > 0)
        log(event::Success, event::SignatureSession, msg::CertificateChainBuilt);
    log(event::Success, event::SignatureSession, msg::SessionOpened);
    return EngineSuccess;
}

// With the reason, where the key source has told one.
void SigningSession::LogNotOpened() {
    const int code = m_key->getErrorCode();
    const wxString reason = code ? " " + m_provider->status(code).getErrorDescription() : wxString();
    m_core.LogEvent(event::Error, event::SignatureSession, CMsg::Text(msg::SessionNotOpened) + reason);
}

void SigningSession::SetLimit() {
    m_limitMode = m_core.GetSessionConstraintMode();
    m_limit = m_core.GetSessionConstraintLimit();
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
        m_core.LogEvent(event::Info, event::SignatureSession, text);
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

bool SigningSession::HasReachedLimit(int documents) const {
    switch (m_limitMode) {
        case CSignatureSessionConstraint::DOCUMENT_COUNT:
            return documents >= m_limit;
        case CSignatureSessionConstraint::TIMESPAN:
            return std::chrono::floor<std::chrono::minutes>(std::chrono::steady_clock::now() - m_limitedSince)
                       .count() >= m_limit;
        default:
            return false;
    }
}

CSignatureStatus SigningSession::Sign(const wxString& input, const platform::Path& output,
                                      const CSignatureDescriptor& settings) {
    if (m_isLost) return m_provider->status(connectionLost);
    // Without an address the provider would sign and leave the time stamp out.
    if (settings.isTimestampedSignature() && settings.getTimestampURL().empty())
        return {CSignatureStatus::NOT_AVAILABLE, CMsg::Text(msg::NoTimestampServer), 0};
    const wxString copy = text::fromBytes(output.native());
    const bool embedded = settings.isEmbeddedSignature() || settings.isTiffEmbeddedSignature();
    try {
        if (settings.isTimestampedSignature() && !embedded)
            return m_provider->TimestampDocument(input, copy, &settings);
        const CSignatureStatus status =
            m_provider->SignDocument(input, copy, &settings, m_certificate.get(), m_key.get());
        if (status.wasSuccesful() && m_key) m_key->incSignatureCount();
        return status;
    } catch (const std::exception& error) {
        logger.error("exception while signing ", text::utf8(input), ": ", error.what());
    } catch (...) {
        logger.error("exception while signing ", text::utf8(input));
    }
    return {unknownException, "General error!", 0};
}

bool SigningSession::Reopen(Reopening reason) {
    const wxString pin = m_config->GetCSPModuleDescriptor()->GetAdvancedPin();
    if (!m_config->IsAutostart() || pin.empty()) return true;

    // As long as the old session is open, nothing is read from the card again.
    const auto former = reason == GivePinAgain ? std::move(m_key) : nullptr;
    m_key.reset();
    m_isLost = true;
    // Another card may be there by now, and this isn't its PIN.
    std::shared_ptr<const CCertRaw> certificate = m_core.FindAgain(*m_certificate);
    if (!certificate) return true;
    m_certificate = std::move(certificate);

    m_provider->setSignHashAlgo(m_config->GetDigestAlgo());
    const bool isCard = m_provider->GetSignCSPMode() == CSignatureProvider::SMARTCARD_MODULE;
    m_key = isCard ? OpenCard(true, pin, reason == AfterLoss)
                   : m_provider->OpenSignSession(m_certificate.get(), {});
    m_isLost = !m_key || !m_key->isSessionOpen();
    if (!m_isLost) m_isPinInDoubt = false;
    if (!m_key || !m_isLost) return true;
    // A card that was gone before it answered may have counted a wrong PIN, each time.
    const int code = m_key->getErrorCode();
    const bool staysInDoubt = code == connectionLost && std::exchange(m_isPinInDoubt, true);
    if (staysInDoubt)
        logger.error("the card has left its PIN unanswered twice: is that still the right one?");
    const bool isRefused = code == pinRefused || staysInDoubt;
    if (isRefused) LogNotOpened();
    m_key.reset();
    return !isRefused;
}
