#include "crypto-ssl/cards/ConfigSC.h"

#include "platform/Files.h"
#include "platform/Settings.h"

namespace CordelCryptoSSL {

ConfigSC::ConfigSC() : logFile(platform::settingsHome() / "quillmark" / "md.log") {
    ReadConfig();
}

void ConfigSC::ReadConfig() {
    using platform::Hive;
    constexpr const char* key = "Software\\Vorlund\\Minidriver";

    for (const Hive hive : {Hive::machine, Hive::user}) {
        const auto number = [&](const char* name, int& setting) {
            if (const auto value = platform::readNumber(hive, key, name)) setting = *value;
        };
        const auto flag = [&](const char* name, bool& setting) {
            if (const auto value = platform::readNumber(hive, key, name)) setting = *value == 1;
        };
        number("Language", language);
        number("Logging", logLevel);
        number("Blocksize", blockSize);
        flag("hideunusedcerts", hideUnusedCerts);
        flag("KeyboardPIN", keyboardPIN);
        if (hive == Hive::machine) flag("pinDialogEnabled", pinDialogEnabled);
        if (const auto file = platform::readText(hive, key, "Logfile"))
            logFile = platform::withSlashes(*file);
    }
    if (blockSize == 0) blockSize = 240;  // 256, of which only the lowest octet counts
}

ConfigSC& config() {
    static ConfigSC settings;
    return settings;
}

}
