/*
 * Runs CConfiguration against real files in a temporary home folder: a test writes XML, loads it,
 * looks at the values and often stores and reads them again. Loading can itself change the disk,
 * since a missing or invalid file is replaced by one with defaults, so several tests look at the
 * folder as well as at the object. Two tests compare whole files with ones kept in the source
 * tree, which are named by relative paths; the tests therefore have to start in the top folder of
 * the sources.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <regex>

#include "apiext/src/XMLPasswordCoder.h"
#include "core/src/config/Configuration.h"
#include "core/src/vocabulary/ApplicationContext.h"
#include "platform/Files.h"

using namespace Quillmark::Configuration;
using testing::HasSubstr;
using testing::Not;

namespace {

// Each test gets a new instance and with it an own home folder, so no test sees the files of
// another one. The settings folder is not created here, which lets a test begin without any
// configuration.
class ConfigFile : public testing::Test {
protected:
    ConfigFile() {
        // mkdtemp replaces the X characters in place, so this has to be a writable array and not a
        // pointer to a literal.
        char folder[] = "/tmp/config.XXXXXX";
        m_home = mkdtemp(folder);
        m_context = std::make_unique<ApplicationContext>("App", "1.0", m_home.string());
        m_context->SetConfigfile((m_home / "settings/config.xml").string());
        m_context->SetRessourcePath("resources/");
    }
    ~ConfigFile() override { std::filesystem::remove_all(m_home); }

    platform::Path file() const { return m_home / "settings/config.xml"; }
    std::string text() const { return contents(file()); }
    // A file that cannot be read gives the same empty text as an empty one. Tests that depend on a
    // file being there have to check for that themselves.
    static std::string contents(const platform::Path& file) {
        const auto data = platform::readFile(file);
        return data ? std::string(data->begin(), data->end()) : "";
    }
    // The assertion leaves only this helper when it fails; the calling test goes on.
    void write(const std::string& text) {
        platform::makeFolders(file().parent_path());
        ASSERT_TRUE(platform::writeFile(file(), platform::bytesOf(text)));
    }
    CConfiguration load() { return CConfiguration(m_context.get()); }
    // Wraps the sections in the root element and overwrites the file, so one test can load several
    // configurations in turn.
    CConfiguration load(const std::string& sections) {
        write("<configuration>" + sections + "</configuration>");
        return load();
    }
    // A new setting shows here first: look at the difference and take it over.
    static void expectSame(const std::string& written, const platform::Path& expected) {
        if (written == contents(expected)) return;
        // The copy goes to the general temporary folder because the home folder is removed at the
        // end of the test, and the diff command in the message has to work after that.
        const platform::Path kept = testing::TempDir() / expected.filename();
        platform::writeFile(kept, platform::bytesOf(written));
        ADD_FAILURE() << "diff " << expected.string() << " " << kept.string();
    }
    // Finds the copies that loading puts beside the configuration file when its content is
    // invalid. They are recognised by ".invalid-" in the name.
    std::vector<platform::Path> invalidFiles() const {
        return platform::listFolder(
            file().parent_path(), platform::Listing::files, 0,
            [](const platform::Path& name) { return name.string().find(".invalid-") != std::string::npos; });
    }

    platform::Path m_home;
    std::unique_ptr<ApplicationContext> m_context;
};

}

// The file holds another value than the usual one for each setting, so a key that is only read, only written,
// or mixed up with its neighbour shows.
TEST_F(ConfigFile, EverySettingSurvivesReadingAndWriting) {
    const std::string original = contents("tests/core/config_full.xml");
    // Without this check a wrong working directory would give an empty text here, and the failure
    // would show up later as a confusing difference.
    ASSERT_FALSE(original.empty());
    write(original);
    CConfiguration config = load();
    // Only the copy is stored, so a setting that the copying forgets is missing in the text
    // compared below.
    ASSERT_TRUE(CConfiguration(&config).Store());  // through a copy: nothing may be lost there either
    // The timestamp is blanked in the written text only, so the expected file must itself hold an
    // empty one.
    expectSame(std::regex_replace(text(), std::regex("timestamp=\"[^\"]+\""), "timestamp=\"\""),
               "tests/core/config_full.xml");

    // Umlauts, the euro sign and the characters that XML has to escape must come back as they
    // were.
    EXPECT_EQ(config.GetPDFSignatureAttributes()->GetReason(),
              wxString::FromUTF8("Geprüft & für gut befunden: 5 < 7 €"));
    // Reading again into the same object has to replace the list of positions. If it appended to
    // it, there would be two.
    ASSERT_TRUE(config.Restore());
    EXPECT_EQ(config.GetPositions().size(), 1u);
}

// What operators look settings up in.
TEST_F(ConfigFile, ReferenceShowsEverySetting) {
    write("no XML, so the defaults are written in its place");
    CConfiguration config = load();
    config.SetPasswordEncoding(cordelapi::core::CXMLPasswordCoder::NONE);
    ASSERT_TRUE(config.Store());
    std::string expected = text();
    // Takes out what differs from run to run or would swell the reference: the attributes of the
    // root, the temporary home folder and the content of definition. The dot does not match a line
    // break in these expressions, so a definition is replaced only where it stands on one line.
    // The first pair names its type in full because the type of the whole list is taken from it.
    for (const auto& [own, common] :
         {std::pair<std::string, const char*>("<configuration [^>]*>", "<configuration>"),
          {m_home.string(), "@HOME@"},
          {"<definition>.*</definition>", "<definition/>"}})
        expected = std::regex_replace(expected, std::regex(own), common);
    expectSame(expected, "resources/all-settings.xml");
}

TEST_F(ConfigFile, MissingFileIsWrittenWithDefaults) {
    // There is no file yet, so this load also writes the one examined further down.
    CConfiguration config = load();
    EXPECT_EQ(config.GetCSPMode(), CConfiguration::VORLUND_CSP);
    EXPECT_EQ(config.GetEmailThreshold(), 3);
    EXPECT_EQ(config.GetSignatureSessionConstraint()->GetMode(), CSignatureSessionConstraint::ASK_AT_STARTUP);
    EXPECT_EQ(config.GetFilestoreProperties()->GetInputdir(), (m_home / "in").string());
    EXPECT_TRUE(config.GetFilestoreProperties()->GetDoctype("PDF"));
    EXPECT_TRUE(config.GetDefaultSignaturePosition());
    EXPECT_EQ(config.GetRemoteConnDescriptor()->GetPort(), 7890);
    EXPECT_TRUE(config.GetRemoteConnDescriptor()->IsActivated());
    ASSERT_EQ(config.GetRemoteConnDescriptor()->GetUsers().size(), 1u);
    // This account comes from the defaults, as nothing was configured. Its password is compared
    // with the file and with a second load below.
    const RemoteConnUser account = config.GetRemoteConnDescriptor()->GetUsers().front();
    EXPECT_EQ(account.getName(), "administrator");

    struct stat facts;
    ASSERT_EQ(stat(file().c_str(), &facts), 0);
    // The file holds a password, so its owner alone may read and write it.
    EXPECT_EQ(facts.st_mode & 0777, 0600u);
    EXPECT_THAT(text(), HasSubstr("passwordencoding=\"appkey\""));
    EXPECT_THAT(text(), HasSubstr("<!-- Password -->"));
    // An empty password would fail here as well, because every text contains the empty one.
    EXPECT_THAT(text(), Not(HasSubstr(account.getPassword().utf8_string())));
    // The second load has to decode the password from the file. A new one made at each load would
    // differ.
    EXPECT_EQ(load().GetRemoteConnDescriptor()->GetUsers().front().getPassword(), account.getPassword());
}

TEST_F(ConfigFile, InvalidFileIsKept) {
    // The first text is not well-formed; the second one is, but has the wrong root element. Both
    // count as invalid.
    for (const std::string broken : {"<configuration><core></configuration>", "<config/>"}) {
        // Removes the copy kept in the previous round; otherwise the second round would find two.
        std::filesystem::remove_all(file().parent_path());
        write(broken);
        CConfiguration config = load();
        EXPECT_EQ(config.GetCSPMode(), CConfiguration::VORLUND_CSP);
        // Here the defaults differ from those for a missing file: the remote connection stays off
        // and no administrator account is made.
        EXPECT_FALSE(config.GetRemoteConnDescriptor()->IsActivated());
        EXPECT_TRUE(config.GetRemoteConnDescriptor()->GetUsers().empty());
        ASSERT_EQ(invalidFiles().size(), 1u);
        // The old content must be kept byte for byte, so that an operator can mend it, while the
        // configuration file itself now holds defaults.
        EXPECT_EQ(contents(invalidFiles().front()), broken);
        EXPECT_THAT(text(), HasSubstr("<cspmode>VORLUND_CSP</cspmode>"));
    }
}

TEST_F(ConfigFile, WhatCannotBeReadIsNotReplaced) {
    // A folder in place of the file makes reading fail for any user, even for root, whom file
    // permissions would not stop. The load then works with defaults in memory and has to leave the
    // disk alone.
    std::filesystem::create_directories(file());
    EXPECT_EQ(load().GetCSPMode(), CConfiguration::VORLUND_CSP);
    EXPECT_TRUE(std::filesystem::is_directory(file()));
    EXPECT_TRUE(invalidFiles().empty());
}

TEST_F(ConfigFile, PasswordsAreReadByTheirOwnEncodingAndWrittenByThatOfTheFile) {
    // The type at the first password overrides the "none" of the file, so c2VjcmV0 is decoded from
    // BASE64 to "secret". The second one has no type and is taken as it stands.
    write(
        R"(<configuration passwordencoding="none"><pkcs12settings><password type="BASE64">c2VjcmV0</password>
             </pkcs12settings><quillmarkpro><queuedatabase><password>plain</password></queuedatabase>
             </quillmarkpro></configuration>)");
    CConfiguration config = load();
    EXPECT_EQ(config.GetPKCS12ModuleDescriptor()->GetPassword(), "secret");
    EXPECT_EQ(config.GetQMProDescriptor()->GetPassword(), "plain");
    ASSERT_TRUE(config.Store());
    // On writing, the encoding of the file applies to all passwords, so the BASE64 one is now
    // plain text without a type.
    EXPECT_THAT(text(), HasSubstr("<password>secret</password>"));

    config.SetPasswordEncoding(2);
    const wxString password = wxString::FromUTF8("Pässwörd €");
    config.GetPKCS12ModuleDescriptor()->SetPassword(password);
    ASSERT_TRUE(config.Store());
    // The other password was not set again and still has to be encoded anew. The check covers the
    // entire file, so the word must not occur in a setting or an XML comment either.
    EXPECT_THAT(text(), Not(HasSubstr("plain")));
    EXPECT_EQ(load().GetPKCS12ModuleDescriptor()->GetPassword(), password);

    // Blanks may be a password and are kept, while a file name of nothing but white space counts
    // as empty.
    const CConfiguration blanks =
        load("<pkcs12settings>\n<password>  </password>\n<filename>\n</filename></pkcs12settings>");
    EXPECT_EQ(blanks.GetPKCS12ModuleDescriptor()->GetPassword(), "  ");
    EXPECT_EQ(blanks.GetPKCS12ModuleDescriptor()->GetFilename(), "");

    // White space around a CDATA section is layout and dropped, even for the password. Inside the
    // section it belongs to the value, so one blank in front and two behind remain.
    const CConfiguration data = load(
        "<pkcs12settings><password>\n  <![CDATA[ <&  ]]>\n</password>\n<filename>\n\t<![CDATA[key.p12]]>\n"
        "</filename></pkcs12settings>");
    EXPECT_EQ(data.GetPKCS12ModuleDescriptor()->GetPassword(), " <&  ");
    EXPECT_EQ(data.GetPKCS12ModuleDescriptor()->GetFilename(), "key.p12");
}

TEST_F(ConfigFile, ReadsEditedFilesGenerously) {
    // The value is a plain function pointer. The lambdas below capture nothing and so convert to
    // it, which also settles the type behind their auto parameter.
    struct Case {
        const char* sections;
        int (*value)(CConfiguration&);
        int expected;
    };
    // Each entry holds sections, a way to get one value and the number expected. Numbers do not
    // all follow one rule: a limit of " 12 min" gives 12, but a port of "7x8" gives 0, and an
    // empty remoteconnector gives port 7880, not the 7890 of a missing file. A priority of 75
    // comes back as 60 and a batch size of -1 as 500. Of the three accounts two remain; of the
    // three PIN entries one does, as the repeated card and the empty PIN drop out.
    const Case cases[] = {
        // unknown words and odd numbers
        {"<core><cspmode>certstore</cspmode></core>", [](auto& c) { return c.GetCSPMode(); }, 1},
        {"<CORE><CspMode>windows_certstore</CspMode></CORE>", [](auto& c) { return c.GetCSPMode(); }, 0},
        {"<core><digestalgo>SHA256</digestalgo></core>", [](auto& c) { return c.GetDigestAlgo(); },
         CConfiguration::SHA256},
        {"<core><digestalgo/></core>", [](auto& c) { return c.GetDigestAlgo(); }, CConfiguration::SHA256},
        {"<core><signature><pdfsignature><signaturefield><anchor/></signaturefield></pdfsignature></"
         "signature>"
         "</core>",
         [](auto& c) { return c.GetPositions().front().getAnchor(); }, CSignaturePosition::ABS_TOP_RIGHT},
        {"<core><session><constraint><mode>TIMESPAN</mode><limit> 12 "
         "min</limit></constraint></session></core>",
         [](auto& c) { return c.GetSignatureSessionConstraint()->GetLimit(); }, 12},
        {"<filestoreengine><priority>75</priority></filestoreengine>",
         [](auto& c) { return c.GetFilestoreProperties()->GetPriority(); }, 60},
        {"<filestoreengine><batchsize>-1</batchsize></filestoreengine>",
         [](auto& c) { return c.GetFilestoreProperties()->GetBatchsize(); }, 500},
        {"<filestoreengine><metafiles><format>1</format></metafiles></filestoreengine>",
         [](auto& c) { return c.GetFilestoreProperties()->GetMetaFileFormat(); }, CFilestoreProperties::XML},
        // settings beside the container where we write them
        {"<core><logging><operationmode>KODAK</operationmode></logging></core>",
         [](auto& c) { return c.GetOperationMode(); }, CConfiguration::KODAK},
        {"<filestoreengine><review><priority>7</priority></review></filestoreengine>",
         [](auto& c) { return c.GetFilestoreProperties()->GetPriority(); }, 7},
        {"<core><signature><remotesignature><port>99</port></remotesignature></signature></core>",
         [](auto& c) { return c.GetRemoteSignDescriptor()->GetPort(); }, 99},
        // but not in another one
        {"<core><signature><pdfsignature/><mapping><lockaftersigning>true</lockaftersigning></mapping>"
         "</signature></core>",
         [](auto& c) { return int(c.GetPDFSignatureAttributes()->IsLockAfterSign()); }, 0},
        {"<core><logging><logger/><threshold><email>ALL</email></threshold></logging></core>",
         [](auto& c) { return c.GetEmailThreshold(); }, 3},
        // a section that is present is replaced as a whole, the last one counts
        {"<kofax><behaviour><backupdoc>false</backupdoc></behaviour></kofax><kofax/>",
         [](auto& c) { return int(c.GetKofaxEngineDescriptor()->IsBackupEnabled()); }, 1},
        {"<core><remoteconnector/></core>", [](auto& c) { return c.GetRemoteConnDescriptor()->GetPort(); },
         7880},
        {"<core><remoteconnector><port>7x8</port></remoteconnector></core>",
         [](auto& c) { return c.GetRemoteConnDescriptor()->GetPort(); }, 0},
        // duplicates
        {"<core><remoteconnector><user-account><name>Admin</name><password>x</password></user-account>"
         "<user-account><name>admin</name><password>X</password></user-account>"
         "<user-account><name>admin</name><password>y</password></user-account></remoteconnector></core>",
         [](auto& c) { return int(c.GetRemoteConnDescriptor()->GetUsers().size()); }, 2},
        {"<smartcardsupport><pacepincache>"
         "<pacepincacheitem><cardserialnum>1</cardserialnum><pacepin>12</pacepin></pacepincacheitem>"
         "<pacepincacheitem><cardserialnum>1</cardserialnum><pacepin>34</pacepin></pacepincacheitem>"
         "<pacepincacheitem><cardserialnum>2</cardserialnum><pacepin/></pacepincacheitem>"
         "</pacepincache></smartcardsupport>",
         [](auto& c) { return int(c.GetCSPModuleDescriptor()->GetPacePINCache()->getItemList().size()); }, 1},
    };
    for (const Case& one : cases) {
        // Not const, since the functions take a plain reference. Each round overwrites the file of
        // the one before.
        CConfiguration config = load(one.sections);
        // The sections are printed on failure because the line number is the same for all cases,
        // and the remaining ones still run.
        EXPECT_EQ(one.value(config), one.expected) << one.sections;
    }
}

TEST_F(ConfigFile, MailSenderFallsBackToReplyAddress) {
    CConfiguration config = load(
        "<core><logging><emailsettings><replyto>r@x.de</replyto><user>u</user><passwd>p</passwd>"
        "</emailsettings></logging></core>");
    // No sender is given, so the reply address stands in for it.
    EXPECT_EQ(config.GetEmailAccount()->GetSenderMail(), "r@x.de");
    // No setting switches this on; it follows from user and password both being there.
    EXPECT_TRUE(config.GetEmailAccount()->IsAuthentication());
}

TEST_F(ConfigFile, LoggerHasTheKeysOfItsType) {
    CConfiguration config =
        load("<core><logging><logger><type>database</type><dsn>events</dsn></logger></logging></core>");
    ASSERT_TRUE(config.Store());
    EXPECT_THAT(text(), HasSubstr("<dsn>events</dsn>"));
    // A database logger must not carry along keys that belong to other kinds of logger.
    EXPECT_THAT(text(), Not(HasSubstr("<withoutts>")));
    EXPECT_EQ(load().GetLogDSN()->GetDSN(), "events");
}

TEST_F(ConfigFile, FirstPositionIsTheDefaultWhenNoneIsMarked) {
    const std::string two = "<signaturefield/><signaturefield/>";
    CConfiguration config =
        load("<core><signature><pdfsignature>" + two + "</pdfsignature></signature></core>");
    // Compares addresses, since two empty fields have equal content and only the address tells
    // which one was returned.
    EXPECT_EQ(config.GetDefaultSignaturePosition(), &config.GetPositions().front());
    // The mark takes effect at once, without storing or loading. It also shows that the default is
    // looked up at each call and not remembered.
    config.GetPositions().back().setDefault(true);
    EXPECT_EQ(config.GetDefaultSignaturePosition(), &config.GetPositions().back());
}

TEST_F(ConfigFile, DeliveredFilestoreConfigurationSignsUnattended) {
    // Works on a copy in the home folder, so a load that writes cannot touch the delivered file.
    write(contents("resources/filestore.xml"));
    CConfiguration config = load();
    EXPECT_EQ(config.GetOperationMode(), CConfiguration::FILESTORE);
    EXPECT_EQ(config.GetCSPMode(), CConfiguration::WINDOWS_CERTSTORE);
    EXPECT_EQ(config.GetDigestAlgo(), CConfiguration::SHA256);
    EXPECT_TRUE(config.IsAutostart());
    EXPECT_EQ(config.GetAutostartCertificateSearchStrategy(), CConfiguration::VALID_FIRST_CERT);
    EXPECT_EQ(config.GetSignatureMode()->GetPDFMode(), CSignatureModeDescriptor::PDF_SIG);
    EXPECT_TRUE(config.GetSignatureMode()->IsCheckSignature());
    EXPECT_TRUE(config.GetFilestoreProperties()->IsRecursiveSearch());
    // Loading leaves the placeholder as it is; it is not replaced by the home folder here.
    EXPECT_EQ(config.GetFilestoreProperties()->GetOutputdir(), "@HOME@/out");
}
