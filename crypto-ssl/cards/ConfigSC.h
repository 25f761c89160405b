#pragma once

#include <filesystem>
#include <string>

namespace CordelCryptoSSL {

struct FPINDialogCallBackParams;

// Settings of the card module, one set for the process. They start with their defaults; ReadConfig takes in
// what the settings below "Software\Vorlund\Minidriver" say, the user's before the machine's.
struct ConfigSC {
    enum Language { English = 0, German = 1, Swedish = 2 };

    int language = German;
    bool logging = true;
    int logLevel = 9;
    std::filesystem::path logFile;  // empty: no log
    int blockSize = 240;            // octets that go to or come from a card at once
    bool hideUnusedCerts = false;
    bool keyboardPIN = false;  // PINs are typed on the computer even if the reader has keys
    bool pinDialogEnabled = true;

    // Set by callers only.
    bool isService = false;  // nobody is there to be asked or told anything
    bool usePINDialogCallback = false;
    bool (*pinDialogCallback)(FPINDialogCallBackParams*) = nullptr;
    bool IsPINDialogCallbackActive() const { return usePINDialogCallback && pinDialogCallback; }

    ConfigSC();
    void ReadConfig(bool again = false);  // once, unless told so

private:
    void read(int hive);
    bool m_isRead = false;
};

ConfigSC& config();

}
