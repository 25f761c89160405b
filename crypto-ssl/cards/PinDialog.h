#pragma once

#include <memory>
#include <optional>
#include <string>

#include "crypto-ssl/cards/ProfileBase.h"

namespace CordelCryptoSSL {

// What the window that asks for a PIN gets to know, and fills in. Valid only during the call.
struct FPINDialogCallBackParams {
    enum Action : int32_t { show, close, key, askAgain, newText, error };
    enum KeyEvent : int32_t { digitEntered, entryCleared, noKey };
    enum ErrorKind : int32_t { noError, initialPin, wrongPin, blockedPin, cancelled };

    Action action = show;
    bool isPinPad = false;  // the PIN is typed on the reader's own keys: only show the prompt
    std::string text;       // the prompt, or the message about an error. UTF-8
    std::string readerName;
    KeyEvent keyEvent = noKey;
    std::string pin;  // to be filled in when the PIN is typed on the computer
    ErrorKind errorKind = noError;
    int32_t pinRole = 0;  // CPinObj::Role
    int32_t reserved = 0;
};

// Asks a person for a PIN, and tells what became of it. This library has no windows: either the application
// draws them itself (ConfigSC::pinDialogCallback), or the host has registered some (ConfigSC::pinWindow).
// Without both, and in a service, the answer is always "cancelled". While the reader takes a PIN the card is
// in use, so what shows its prompts mustn't wait for a thread that may want the card as well.
class CPIN_Interface {
public:
    enum Input { keyboard, pinPad };
    // `windowOnly`: never ask the application, which only knows how to verify a PIN.
    CPIN_Interface(const CSC_Profile_Base& card, Input input, int pinRole = 0, bool windowOnly = false);
    ~CPIN_Interface();  // closes the window
    CPIN_Interface(const CPIN_Interface&) = delete;
    CPIN_Interface& operator=(const CPIN_Interface&) = delete;

    // Waits for the PIN. Nothing: cancelled.
    std::optional<std::string> AskPIN(const std::string& prompt);

    // While the reader takes the PIN: opens the prompt, changes it, and shows that something was typed.
    void ShowPrompt(const std::string& prompt);
    void OnKey(uint8_t key);  // a PinPad::Key

    // True when the person wants to try again, which is asked only after a wrong PIN.
    bool ShowError(FPINDialogCallBackParams::ErrorKind kind, const std::string& message);

private:
    class StatusThread;

    bool call(FPINDialogCallBackParams::Action action);

    CardLink* const m_link;
    bool (*m_window)(FPINDialogCallBackParams*) = nullptr;  // null: nobody to ask
    bool m_asksApplication = false, m_showsPrompts = false, m_isOpen = false;
    FPINDialogCallBackParams m_params;
    std::unique_ptr<StatusThread> m_status;
};

}
