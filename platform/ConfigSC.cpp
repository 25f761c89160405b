/*
 * Fills a ConfigSC from one settings key and writes it back for the user. Both read methods share
 * read(), whose two helpers get a field by reference and assign it only when the store has a
 * number of that name.
 */
#include "platform/ConfigSC.h"

#include "platform/Files.h"
#include "platform/Settings.h"

namespace platform {

namespace {

constexpr const char* key = "Software\\Vorlund\\Minidriver";

void read(Hive hive, ConfigSC& settings) {
    const auto number = [&](const char* name, int& setting) {
        if (const auto value = readNumber(hive, key, name)) setting = *value;
    };
    const auto flag = [&](const char* name, bool& setting) {
        // A stored 1 switches the flag on; another number, such as 0 or 2, switches it off.
        if (const auto value = readNumber(hive, key, name)) setting = *value == 1;
    };
    number("Language", settings.language);
    number("Logging", settings.logLevel);
    number("Blocksize", settings.blockSize);
    flag("lsk", settings.lskProfile);
    flag("hideunusedcerts", settings.hideUnusedCerts);
    flag("KeyboardPIN", settings.keyboardPIN);
    if (hive == Hive::machine) flag("pinDialogEnabled", settings.pinDialogEnabled);
    if (const auto file = readText(hive, key, "Logfile")) settings.logFile = withSlashes(*file);
    // Runs after each hive, so that a 0 from either one doesn't stay.
    if (settings.blockSize == 0) settings.blockSize = 240;  // 256, of which only the lowest octet counts
}

}

ConfigSC::ConfigSC() : logFile(settingsHome() / "quillmark" / "md.log") {}

void ConfigSC::readLMConfigSC() {
    read(Hive::machine, *this);
}

void ConfigSC::readLUConfigSC() {
    read(Hive::user, *this);
}

bool ConfigSC::writeLUConfigSC() const {
    // The first write that fails ends the chain, and the values before it stay stored.
    // pinDialogEnabled is left out because read() takes it from the machine only.
    return writeNumber(key, "Language", static_cast<uint32_t>(language)) &&
           writeNumber(key, "Logging", static_cast<uint32_t>(logLevel)) &&
           writeNumber(key, "Blocksize", static_cast<uint32_t>(blockSize)) &&
           writeNumber(key, "lsk", lskProfile) && writeNumber(key, "hideunusedcerts", hideUnusedCerts) &&
           writeNumber(key, "KeyboardPIN", keyboardPIN) && writeText(key, "Logfile", logFile.native());
}

}
