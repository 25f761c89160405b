#pragma once
// What the smart-card module can be told, in the settings below "Software\Vorlund\Minidriver".

#include <filesystem>

namespace platform {

struct ConfigSC {
    enum Language { English = 0, German = 1, Swedish = 2 };

    int language = German;
    int logLevel = 9;               // 0: no log
    std::filesystem::path logFile;  // empty: no log
    int blockSize = 240;            // octets that go to or come from a card at once
    bool lskProfile = false;
    bool hideUnusedCerts = false;
    bool keyboardPIN = false;  // PINs are typed on the computer even if the reader has keys
    bool pinDialogEnabled = true;

    ConfigSC();

    // What is missing there stays as it is. The machine's settings come first, so that the user's win, but
    // only the machine says whether there is a PIN dialog.
    void readLMConfigSC();
    void readLUConfigSC();
    bool writeLUConfigSC() const;  // false: not all could be stored
};

}
