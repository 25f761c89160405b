// Events, and the talk with an operator.
#include "core/src/config/Configuration.h"
#include "core/src/core/PINEnterItem.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/vocabulary/Msg.h"

using Quillmark::Configuration::CConfiguration;

// Hands the event to the view's list, e-mail, the configured log and the registered targets, in
// this order. May be called from any thread that reports something.
void QuillmarkCore::LogEvent(event::Severity severity, event::Module module, const wxString& file,
                             const wxString& message) {
    m_viewSlot.LogEvent(severity, module, file, message);
    // An event exactly at the threshold is mailed too. Without a configuration there is no
    // threshold, and nothing is mailed.
    if (const auto config = GetConfig(); config && severity >= config->GetEmailThreshold())
        m_emailSlot.LogEvent(severity, module, file, message);
    m_configuredSlot.LogEvent(severity, module, file, message);
    m_eventLoggers.LogEvent(severity, module, file, message);
}

void QuillmarkCore::SetViewLog(std::unique_ptr<ILogTarget> log) {
    // The slot has to change before m_viewLog does: the assignment below deletes the old list,
    // which another thread could still be writing to.
    m_viewSlot.Set(log.get());  // waits until the old one is idle
    m_viewLog = std::move(log);
}

// Without a view the answer is no, so a document that needs a review isn't signed.
bool QuillmarkCore::ReviewDocument(const ReviewRequest& request) {
    return m_view && m_view->ReviewDocument(request);
}

// The other way round from ReviewDocument: with nobody to ask, the answer counts as yes.
bool QuillmarkCore::AskOperator(unsigned title, unsigned question) {
    return !m_view || m_view->Ask(CMsg::Text(title), CMsg::Text(question));
}

// An empty result means either no view or a cancelled dialog; the caller can't tell which.
wxString QuillmarkCore::StartPINInput() {
    LogEvent(event::Info, event::SignatureSession, CMsg::Text(msg::PinByKeyboard));
    if (!m_view) return {};
    const auto config = GetConfig();
    const auto* card = config->GetCSPModuleDescriptor();
    // The item doesn't own the certificate. This pointer, like `config` for `card`, must live
    // until the dialog has closed.
    const auto certificate = GetCertificate();
    CPINEnterItem item(card->GetReaderId(), card->GetName(), false, certificate.get());
    return m_view->OpenSignPINEnterDialog(&item) ? item.getPIN() : wxString();
}

wxString QuillmarkCore::StartPacePINInput(int pinLength) {
    // Refused in a service even if a view was set.
    if (m_callerIsService) {
        LogEvent(event::Warning, event::SignatureSession, CMsg::Text(msg::CanNotInService));
        return {};
    }
    LogEvent(event::Info, event::SignatureSession, CMsg::Text(msg::CanByKeyboard));
    if (!m_view) return {};
    const auto config = GetConfig();
    const auto* card = config->GetCSPModuleDescriptor();
    const auto certificate = GetCertificate();
    auto cache = *card->GetPacePINCache();
    CPINEnterItem item(card->GetReaderId(), card->GetName(), cache.isSavePIN(), certificate.get());
    item.setPINLen(pinLength);
    if (!m_view->OpenPacePINEnterDialog(&item)) return {};
    // Only the wish to save is noted, not the number itself, and only in memory; the next
    // SaveConfig writes it to the file. A cancelled dialog changes nothing.
    cache.setSavePIN(item.isSaveToConfig());
    SetPacePINCache(cache, false);
    return item.getPIN();
}

void QuillmarkCore::StartPINInputOnReader() {
    LogEvent(event::Info, event::SignatureSession, CMsg::Text(msg::PinByPad));
    const auto config = GetConfig();
    // The event is logged in any mode, the dialog opens in this one only. EndPINInputOnReader
    // makes the same test: change both together, or a dialog may stay open.
    if (m_view && config->GetCSPMode() == CConfiguration::VORLUND_CSP)
        m_view->OpenPINDialog(config->GetCSPModuleDescriptor()->GetName());
}

void QuillmarkCore::EndPINInputOnReader() {
    LogEvent(event::Info, event::SignatureSession, CMsg::Text(msg::PinEntered));
    if (m_view && GetConfig()->GetCSPMode() == CConfiguration::VORLUND_CSP) m_view->ClosePINDialog();
}

// No dialog here, and none to close in EndPINInputOnCSP: both only log.
void QuillmarkCore::StartPINInputOnCSP() {
    LogEvent(event::Info, event::SignatureSession, CMsg::Text(msg::PinByCsp));
}

void QuillmarkCore::EndPINInputOnCSP() {
    LogEvent(event::Info, event::SignatureSession, CMsg::Text(msg::CspPinEntered));
}

void QuillmarkCore::RemoteConnEstablished(const wxString& peer) {
    LogEvent(event::Info, event::RemoteConnector, CMsg::Format(msg::ConsoleConnected, peer));
}

void QuillmarkCore::RemoteConnFinished() {
    LogEvent(event::Info, event::RemoteConnector, CMsg::Text(msg::ConsoleDisconnected));
}

void QuillmarkCore::RemoteUserLogonSucceeded(const wxString& user) {
    LogEvent(event::Success, event::RemoteConnector, CMsg::Format(msg::ConsoleLogon, user));
}

// Logged as an error, unlike the other console events, so it can pass an e-mail threshold that
// they don't reach.
void QuillmarkCore::RemoteUserLogonFailed(const wxString& user) {
    LogEvent(event::Error, event::RemoteConnector, CMsg::Format(msg::ConsoleLogonFailed, user));
}

void QuillmarkCore::RemoteUserLogoff(const wxString& user) {
    LogEvent(event::Success, event::RemoteConnector, CMsg::Format(msg::ConsoleLogoff, user));
}
