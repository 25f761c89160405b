// The signing session on a smart card of the system's own module: its PIN, and the access number that newer
// cards ask for before they talk at all.
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/SmartcardModule.h"
#include "core/src/config/Configuration.h"
#include "core/src/config/ReaderConfig.h"
#include "core/src/signing/SigningSession.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"

using cordelapi::core::CSignSession;
using Card = cordelapi::core::CSmartcardModule;

namespace {

enum { TCOS3 = 2 };  // as the module numbers cards

const char hidden[] = "***";  // access numbers are secrets

class AccessNumber {
public:
    AccessNumber(IEngineHost& core, CCSPModuleDescriptor& settings, const FSmartCardInfos& card)
        : m_core(core), m_cache(*settings.GetPacePINCache()), m_card(card) {}

    // From the cache, else from the operator. Empty when nobody knows it.
    wxString Find() {
        const wxString serial = Card::GetSmartCardSerialNum(&m_card);
        Log(event::Info, CMsg::Format(msg::CanSearched, serial));
        const wxString known = m_cache.findPacePIN(serial);
        if (Card::IsSmartCardValiedPACEPin(&m_card, known)) {
            Log(event::Success, CMsg::Format(msg::CanFound, serial, hidden));
            return known;
        }
        Log(event::Info, CMsg::Format(msg::CanNotFound, serial));
        const wxString entered = m_core.StartPacePINInput(Card::GetSmartCardPACEPinLen(&m_card));
        if (entered.empty()) return {};
        Log(event::Info, CMsg::Format(msg::CanEntered, serial, hidden));
        // What the operator has chosen in that dialog.
        m_cache.setSavePIN(m_core.GetConfig()->GetCSPModuleDescriptor()->GetPacePINCache()->isSavePIN());
        if (m_cache.isSavePIN() && m_cache.appendPacePIN(serial, entered)) {
            Log(event::Info, CMsg::Format(msg::CanStored, hidden, serial));
            m_stored = true;
        }
        return entered;
    }
    bool WasStored() const { return m_stored; }

private:
    void Log(event::Severity severity, const wxString& text) {
        m_core.LogEvent(severity, event::SignatureSession, text);
    }

    IEngineHost& m_core;
    Quillmark::Configuration::CPacePINCache& m_cache;
    const FSmartCardInfos& m_card;
    bool m_stored = false;
};

}

std::optional<FSmartCardInfos> SigningSession::DescribeCard(bool isNews) {
    FSmartCardInfos card{};
    const bool isRead = Card::LoadSmartCardInfos(m_provider->getSSLReaderID(), &card);
    const auto log = [&](event::Severity severity, const wxString& text) {
        if (isNews) m_core.LogEvent(severity, event::SignatureSession, text);
    };
    const wxString reader = Card::GetReaderName(&card);
    if (!reader.empty()) log(event::Info, CMsg::Format(msg::ReaderName, reader));
    if (!isRead) return {};

    const bool many = Card::IsSmartCardMultiSign(&card);
    wxString text = CMsg::Text(many ? msg::CardSignsOften : msg::CardSignsOnce);
    if (const wxString name = Card::GetSmartCardName(&card); !name.empty()) text += " [" + name + "]";
    log(many ? event::Info : event::Warning, text);
    m_signaturesPerPin = Card::GetSmartCardMaxSignCount(&card);
    if (m_signaturesPerPin > 1) log(event::Info, CMsg::Format(msg::CardSignsCount, m_signaturesPerPin));
    return card;
}

std::unique_ptr<CSignSession> SigningSession::OpenCard(bool silent, const wxString& pin, bool isNews) {
    const auto log = [this](event::Severity severity, unsigned key) {
        m_core.LogEvent(severity, event::SignatureSession, CMsg::Text(key));
    };
    auto& settings = *m_config->GetCSPModuleDescriptor();
    const int reader = m_provider->getSSLReaderID();
    const auto described = DescribeCard(isNews);
    if (!described) {  // to be read again: nobody knows now how it wants its PIN
        auto none = std::make_unique<CSignSession>();
        none->openSession(nullptr, nullptr, false, "", noCard);
        return none;
    }
    const FSmartCardInfos& card = *described;

    if (m_provider->getSSLActive() && Card::GetCardType(reader) == TCOS3 &&
        !Card::CheckTCOSIFDPubkey(reader)) {
        log(event::Error, msg::CardWithoutServerKey);
        return nullptr;
    }

    const int input = Card::GetAllowedPINInputMethod(&card);
    AccessNumber accessNumber(m_core, settings, card);
    wxString pace;
    if (Card::IsSmartCardPACECAN(&card)) {
        log(event::Info, msg::CanRequired);
        if (!pin.empty() && input == Card::OnlyPinPad) log(event::Warning, msg::PinOnlyByPad);
        if (Card::GetReaderPINPADSupport(&card) && input == Card::OnlyDialog)
            log(event::Warning, msg::PinNotByPad);
        pace = accessNumber.Find();
        if (pace.empty() && !Card::IsSmartCardPACEDirect(&card)) {
            log(event::Error, msg::CanMissing);
            log(event::Error, msg::SessionNotOpened);
            return nullptr;
        }
    }

    wxString cardPin;
    const bool onReader = input != Card::OnlyDialog && !silent;
    if (input == Card::OnlyDialog)
        cardPin = silent && !pin.empty() ? pin : m_core.StartPINInput();
    else if (silent && input != Card::OnlyPinPad)
        cardPin = pin;
    if (onReader) m_core.StartPINInputOnReader();
    auto session = m_provider->OpenSignSessionSilent(m_certificate.get(), cardPin, pace);
    if (onReader) m_core.EndPINInputOnReader();
    if (accessNumber.WasStored() && session->isSessionOpen())
        m_core.SetPacePINCache(*settings.GetPacePINCache(), true);
    return session;
}
