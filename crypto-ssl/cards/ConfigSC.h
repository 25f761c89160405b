#pragma once

#include "platform/ConfigSC.h"

namespace CordelCryptoSSL {

struct FPINDialogCallBackParams;

// Settings of the card module, one set for the process: the stored ones, and what callers change.
struct ConfigSC : platform::ConfigSC {
    // Set by callers only.
    bool isService = false;  // nobody is there to be asked or told anything
    bool usePINDialogCallback = false;
    bool (*pinDialogCallback)(FPINDialogCallBackParams*) = nullptr;
    // Draws the windows of this library, which has none itself. Registered by hosts with a desktop.
    bool (*pinWindow)(FPINDialogCallBackParams*) = nullptr;
    bool IsPINDialogCallbackActive() const { return usePINDialogCallback && pinDialogCallback; }

    ConfigSC() { ReadConfig(); }
    void ReadConfig() {  // again
        readLMConfigSC();
        readLUConfigSC();
    }
};

ConfigSC& config();

}
