// Files and settings around card readers, and the file with several configurations to choose from.
#include <gmock/gmock.h>

#include "apiext/src/SignatureProvider.h"
#include "core/src/config/ProfilesConfiguration.h"
#include "core/src/config/ReaderConfig.h"
#include "platform/Settings.h"
#include "tests/core/CoreFixture.h"

using namespace Quillmark::Configuration;
using testing::IsNull;

namespace {

// Returns the path and not the text, so a call can stand right in the argument of the loader being
// tested. The bytes go to disk as given, with no conversion, which the ISO-8859-1 text below
// depends on.
wxString fileWith(const char* name, const std::string& content) {
    const std::string file = lab::get().file(name);
    lab::writeFile(file, platform::bytesOf(content));
    return file;
}

TEST(ReadersFile, NamesReadersAsOperatorsDo) {
    const cordelapi::core::CSignatureProvider provider;
    const wxString file = fileWith(
        "readers.xml",
        "<?xml version='1.0' encoding='ISO-8859-1'?><READERS><reader><ALIAS>B\xFCro</ALIAS><id>2x</id>"
        "<model>m</model></reader><reader><alias>Left</alias></reader>"
        "<reader><id>7</id><alias>Left</alias><name></name></reader></READERS>");
    ReaderConfig readers(provider, file);
    ASSERT_EQ(readers.getReaderCount(), 3);
    EXPECT_EQ(readers.getReaderForAlias(L"B\u00fcro")->getId(), 2);
    EXPECT_EQ(readers.getReaderForIdx(1)->getId(), -1);
    EXPECT_EQ(readers.getReaderForAlias("Left")->getId(), 7);  // the last one
    EXPECT_THAT(readers.getReaderForAlias("left"), IsNull());
    EXPECT_THAT(readers.getReaderForIdx(3), IsNull());

    // Neither the id nor the name is in the list, so the result must be -1; 0 would point at the
    // first reader.
    ReaderEntry gone;
    gone.setId(0);
    gone.setName("No such reader");
    EXPECT_EQ(readers.findDevice(gone), -1);

    ASSERT_TRUE(readers.storeCfgFile());
    // A second ReaderConfig reads the stored file from disk, so the umlaut has to survive the
    // writing as well.
    EXPECT_EQ(ReaderConfig(provider, file).getReaderForAlias(L"B\u00fcro")->getId(), 2);
    EXPECT_EQ(lab::run({"xmllint", "--noout", file.utf8_string()}).code, 0);
}

TEST(ProfilesFile, HoldsGroupsOfConfigurations) {
    CProfilesConfiguration profiles;
    // The path is kept although nothing could be loaded, whereas the wrong root element below
    // clears it. The right root without any section fails too.
    EXPECT_FALSE(profiles.loadConfig("/nowhere.xml"));
    EXPECT_EQ(profiles.getConfigFile(), "/nowhere.xml");
    EXPECT_FALSE(profiles.loadConfig(fileWith("profiles.xml", "<readers/>")));
    EXPECT_TRUE(profiles.getConfigFile().empty());
    EXPECT_FALSE(profiles.loadConfig(fileWith("profiles.xml", "<profiles/>")));

    // The configuration outside a section is dropped. Both sections are named A and still stay
    // apart, which gives two groups.
    ASSERT_TRUE(profiles.loadConfig(fileWith(
        "profiles.xml",
        "<profiles><language>english</language><config><name>lost</name></config>"
        "<section><name>A</name><config><name>One</name><description>First</description>"
        "<location>/a.xml</location><homepath>/a</homepath><language>Deutsch</language></config>"
        "<config><name>Two</name><language>ENGLISCH</language></config></section>"
        "<section><name>A</name><config><language>Polski</language></config></section></profiles>")));
    EXPECT_EQ(profiles.getDefLanguage(), ProfileConfig::ENGLISH);
    ASSERT_EQ(profiles.getProfiles().size(), 2u);
    const auto& configs = profiles.getProfiles()[0].GetConfigs();
    ASSERT_EQ(configs.size(), 2u);
    EXPECT_EQ(configs[0].GetName() + configs[0].GetDescription() + configs[0].GetLocation() +
                  configs[0].GetHomePath(),
              "OneFirst/a.xml/a");
    // Language names count in German and English and in any case; an unknown one such as Polski
    // becomes KEEP.
    EXPECT_EQ(configs[0].GetLanguageID(), ProfileConfig::GERMAN);
    EXPECT_EQ(configs[1].GetLanguageID(), ProfileConfig::ENGLISH);
    EXPECT_EQ(profiles.getProfiles()[1].GetConfigs()[0].GetLanguageID(), ProfileConfig::KEEP);
}

TEST(CardModule, KeepsWhatTheOperatorChanged) {
    // Has to come before the first write, so that the settings go to a file of the test.
    platform::setHiveFile(platform::Hive::user, lab::get().file("user-settings"));
    platform::ConfigSC settings;
    settings.keyboardPIN = settings.lskProfile = true;
    settings.language = platform::ConfigSC::English;
    // Blanks and quotes in the value show whether it is escaped on writing and restored on
    // reading.
    settings.logFile = "/tmp/a \"b\".log";
    ASSERT_TRUE(settings.writeLUConfigSC());
    platform::ConfigSC read;
    read.readLUConfigSC();
    EXPECT_TRUE(read.keyboardPIN && read.lskProfile);
    EXPECT_FALSE(read.hideUnusedCerts);
    EXPECT_EQ(read.language, settings.language);
    EXPECT_EQ(read.logFile, settings.logFile);
}

}
