/*
 * Writes small settings files, points the user's and the machine's hive at them, and checks what a
 * ConfigSC built afterwards makes of them. A second test changes the language in the shared
 * config() and checks that the module's texts follow it.
 */
#include <gtest/gtest.h>

#include "crypto-ssl/cards/ConfigSC.h"
#include "crypto-ssl/cards/ModuleTexts.h"
#include "platform/Settings.h"
#include "tests/lab/Lab.h"

using namespace CordelCryptoSSL;
using platform::Hive;

namespace {

void write(Hive hive, const std::string& settings) {
    const auto file = lab::get().file(hive == Hive::user ? "user" : "machine");
    lab::writeFile(file, platform::bytesOf("[Software\\Vorlund\\Minidriver]\n" + settings));
    platform::setHiveFile(hive, file);
}

TEST(ConfigSC, TakesTheUsersSettingsBeforeTheMachines) {
    write(Hive::machine, "Language = 0\nLogging = 3\nKeyboardPIN = 1\nhideunusedcerts = 1\n");
    write(Hive::user,
          "Language = 2\nKeyboardPIN = 2\nBlocksize = 256\npinDialogEnabled = 0\n"
          "Logfile = \"/tmp\\\\cards.log\"\n");
    const ConfigSC settings;
    EXPECT_EQ(settings.language, ConfigSC::Swedish);
    // Only the machine's file has Logging, so a value the user lacks is taken from there.
    EXPECT_EQ(settings.logLevel, 3);
    EXPECT_FALSE(settings.keyboardPIN) << "only 1 is on";
    EXPECT_TRUE(settings.hideUnusedCerts);
    EXPECT_TRUE(settings.pinDialogEnabled) << "for the machine to say";
    EXPECT_EQ(settings.blockSize, 240) << "256 reads as 0, with which nothing could be read";
    // The file holds two backslashes, which stand for one, and that one comes out as a slash.
    EXPECT_EQ(settings.logFile, "/tmp/cards.log");
}

TEST(ModuleTexts, SpeakTheLanguageOfTheSettings) {
    // EXPECT does not leave the test on failure, so the last line still restores the shared
    // language.
    const int before = std::exchange(config().language, ConfigSC::Swedish);
    EXPECT_EQ(GetModuleText(107, GetModuleText(204)), "Ange ny Kryptering-PIN.");
    // No language has this number, so the German texts are used.
    config().language = 7;
    EXPECT_STREQ(GetModuleText(204), "Verschlüsselungs");
    EXPECT_STREQ(GetModuleText(1), "----Error in Stringtable----");
    config().language = before;
}

}
