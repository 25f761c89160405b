#pragma once

#include <filesystem>
#include <string>

namespace CordelCryptoSSL {

struct FPINDialogCallBackParams;

// Settings of the card module, one set for the process: those below "Software\Vorlund\Minidriver", the user's
// before the machine's, and what callers change.
struct ConfigSC {
    enum Language { English = 0, German = 1, Swedish = 2 };

    int language = German;
    int logLevel = 9;               // 0: no log
    std::filesystem::path logFile;  // empty: no log
    int blockSize = 240;            // octets that go to or come from a card at once
    bool hideUnusedCerts = false;
    bool keyboardPIN = false;  // PINs are typed on the computer even if the reader has keys
    bool pinDialogEnabled = true;

    // Set by callers only.
    bool isService = false;  // nobody is there to be asked or told anything
    bool usePINDialogCallback = false;
    bool (*pinDialogCallback)(FPINDialogCallBackParams*) = nullptr;
    // Draws the windows of this library, which has none itself. Registered by hosts with a desktop.
    bool (*pinWindow)(FPINDialogCallBackParams*) = nullptr;
    bool IsPINDialogCallbackActive() const { return usePINDialogCallback && pinDialogCallback; }

    ConfigSC();
    void ReadConfig();  // again
};

ConfigSC& config();

}
