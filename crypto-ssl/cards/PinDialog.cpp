/*
 * Asks for a PIN through a callback that draws the window, passing it one parameter block that all
 * calls share. The constructor chooses the callback once; when it finds none, the methods do
 * nothing and AskPIN() returns nothing. Opening a window sets m_isOpen, which makes the destructor
 * close it. While a person is being waited for, a StatusThread queries the card twice a second.
 */
#include "crypto-ssl/cards/PinDialog.h"

#include <openssl/crypto.h>

#include <utility>

#include "crypto-ssl/cards/ConfigSC.h"
#include "crypto-ssl/cards/PinPad.h"
#include "platform/Worker.h"

namespace CordelCryptoSSL {

using Params = FPINDialogCallBackParams;

// Keeps the connection to the card in use for as long as a person takes.
class CPIN_Interface::StatusThread : platform::Worker {
public:
    explicit StatusThread(CardLink& link) : m_link(link) { start(); }
    // Stops the thread here, while run() and m_link still belong to a complete object.
    ~StatusThread() override { stop(); }

private:
    void run() override {
        repeat(std::chrono::milliseconds(500), [this] { m_link.isAlive(); });
    }

    CardLink& m_link;
};

CPIN_Interface::CPIN_Interface(const CSC_Profile_Base& card, Input input, int pinRole, bool windowOnly)
    : m_link(card.link()) {
    const ConfigSC& settings = config();
    // Leaves m_window null, which the other methods check before they use m_link.
    if (settings.isService || !m_link) return;
    m_asksApplication = !windowOnly && settings.IsPINDialogCallbackActive();
    m_window = m_asksApplication ? settings.pinDialogCallback : settings.pinWindow;
    m_showsPrompts = m_asksApplication || windowOnly || settings.pinDialogEnabled;
    if (!m_window) return;

    m_params.isPinPad = input == pinPad;
    m_params.pinRole = pinRole;
    m_params.readerName = card.GetReaderSystemName();
}

CPIN_Interface::~CPIN_Interface() {
    if (m_isOpen) call(Params::close);
    OPENSSL_cleanse(m_params.pin.data(), m_params.pin.size());
}

bool CPIN_Interface::call(Params::Action action) {
    m_params.action = action;
    // An old key event mustn't reach the window with another action.
    if (action != Params::key) m_params.keyEvent = Params::noKey;
    return m_window && m_window(&m_params);
}

std::optional<std::string> CPIN_Interface::AskPIN(const std::string& prompt) {
    if (!m_window) return {};
    const StatusThread status(*m_link);
    m_params.text = prompt;
    // Set before the call, so the destructor sends the closing action even after a cancelled
    // entry.
    m_isOpen = true;
    bool isEntered = call(Params::show);
    // An empty entry is asked for once more. If that one is confirmed empty too, an empty string
    // is returned, not nothing.
    if (isEntered && m_params.pin.empty()) isEntered = call(Params::askAgain);
    // Takes the PIN out even after a cancellation, so the shared block doesn't carry it into later
    // calls.
    std::string pin = std::exchange(m_params.pin, {});
    if (!isEntered) return {};
    return pin;
}

void CPIN_Interface::ShowPrompt(const std::string& prompt) {
    m_params.text = prompt;
    if (m_isOpen) {
        call(Params::newText);
    } else if (m_window && m_showsPrompts) {
        m_isOpen = call(Params::show);
        // Lives on after this call, until the destructor has closed the window.
        if (m_isOpen) m_status = std::make_unique<StatusThread>(*m_link);
    }
}

void CPIN_Interface::OnKey(uint8_t key) {
    if (!m_isOpen || (key != PinPad::digit && key != PinPad::clear && key != '\n')) return;
    m_params.keyEvent = key == PinPad::digit ? Params::digitEntered : Params::entryCleared;
    call(Params::key);
}

bool CPIN_Interface::ShowError(Params::ErrorKind kind, const std::string& message) {
    // Only an application wants to hear of it: who closes a window knows.
    if (!m_window || (kind == Params::cancelled && !m_asksApplication)) return false;
    const StatusThread status(*m_link);
    m_params.text = message;
    m_params.errorKind = kind;
    return call(Params::error) && kind == Params::wrongPin;
}

}
