/*
 * Checks the parts of the configuration one by one, mostly as plain objects without a file. The
 * descriptors are filled through their setters and asked again, with a focus on what happens for
 * duplicates, empty values and differences in case. Only the settings for signing files are read
 * from disk, where values from the file are laid over those already set. That last test also feeds
 * in extreme XML to show that reading neither crashes nor takes too long.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "core/src/config/Configuration.h"
#include "core/src/config/FileSignSettings.h"
#include "core/src/config/XpathDescriptor.h"
#include "tests/lab/Lab.h"

using namespace Quillmark::Configuration;

TEST(EmailAccount, LogsInExactlyWithUserAndPassword) {
    CEmailAccountDescriptor account;
    account.SetUser("u");
    EXPECT_FALSE(account.IsAuthentication());
    account.SetPasswd("p");
    EXPECT_TRUE(account.IsAuthentication());
    // Emptying the password switches the login off again, so the state follows the current values.
    account.SetPasswd("");
    EXPECT_FALSE(account.IsAuthentication());
}

TEST(DocTypes, LastMatchWinsInAnyCase) {
    CKodakEngineDescriptor engine;
    EXPECT_FALSE(engine.GetDoctype("pdf"));
    for (const char* name : {"one", "two"}) {
        // Both types claim the same extension, so only the name tells which of them was found.
        CDocTypeDscr type;
        type.SetName(name);
        type.SetExtension("pdf");
        engine.AddDoctype(type);
    }
    ASSERT_TRUE(engine.GetDoctype("PDF"));
    EXPECT_EQ(engine.GetDoctype("PDF")->GetName(), "two");
}

TEST(TaskQueueEngine, TextsMayNameEnvironmentVariables) {
    CSOAPSelfCreateEngineSettings settings;
    EXPECT_EQ(settings.getEngineId(), -1);
    EXPECT_EQ(settings.getEngineIdEncoded(), "-1");

    // The variable may be set where the tests are started, so it is removed first.
    unsetenv("QM_TEST");
    settings.setSpoolFolder("%QM_TEST%");
    settings.setEngineIdEncoded("%QM_TEST%");
    settings.setStorageTypeEncoded("%QM_TEST%");
    EXPECT_EQ(settings.getSpoolFolderEnv(), "");
    // An unset variable becomes an empty text, and that gives 0 and not the -1 of an engine
    // without any id.
    EXPECT_EQ(settings.getEngineIdEnv(), 0);

    // Set after the setters have run: the Env getters must look the variable up at each call. With
    // the value 1 the spool folder is "1", the engine id 1 and the storage type S3.
    setenv("QM_TEST", "1", 1);
    EXPECT_EQ(settings.getSpoolFolder(), "%QM_TEST%");
    EXPECT_EQ(settings.getSpoolFolderEnv(), "1");
    EXPECT_EQ(settings.getEngineIdEnv(), 1);
    EXPECT_EQ(settings.getStorageTypeEnv(), CSOAPSelfCreateEngineSettings::S3);
    EXPECT_EQ(settings.getStorageTypeEncoded(), "%QM_TEST%");  // the file keeps the variable
    unsetenv("QM_TEST");

    // A literal word is brought to its usual spelling, unlike a variable, which is kept as
    // written.
    settings.setStorageTypeEncoded("s3");
    EXPECT_EQ(settings.getStorageTypeEncoded(), "S3");
}

TEST(PacePINCache, KeepsOnePINForEachCard) {
    CPacePINCache cache;
    // An empty PIN is accepted without error but not stored, so the next append for A1 is still
    // the first one.
    EXPECT_TRUE(cache.appendPacePIN("A1", ""));
    EXPECT_TRUE(cache.getItemList().empty());
    EXPECT_TRUE(cache.appendPacePIN("A1", "1234"));
    // Appending never replaces a PIN; that takes an update. An update through updateItem in turn
    // refuses an unknown card.
    EXPECT_FALSE(cache.appendPacePIN("A1", "9999"));
    EXPECT_EQ(cache.findPacePIN("A1"), "1234");
    EXPECT_EQ(cache.findPacePIN("a1"), "");
    cache.updatePacePIN("A1", "5678");
    EXPECT_EQ(cache.findPacePIN("A1"), "5678");
    EXPECT_TRUE(cache.updateItem({"A1", "4321"}));
    EXPECT_FALSE(cache.updateItem({"B2", "4321"}));
    // The index is found with an empty PIN, so only the card number is compared.
    EXPECT_EQ(cache.getItem(cache.getItemIndex({"A1", ""}))->getPacePIN(), "4321");
    EXPECT_FALSE(cache.removeItem({"B2", "4321"}));
    EXPECT_TRUE(cache.removePacePIN("A1"));
    EXPECT_FALSE(cache.findItem("A1"));
}

TEST(Xpath, SplitsAtSlashes) {
    // The empty pieces from the leading and the double slash do not count. That leaves three parts
    // at 0 to 2, and index 3 gives an empty text.
    const CXpathDescriptor path("/kfx:XMLRELEASE//kfx:BATCHCLASS/@ID");
    EXPECT_EQ(path.getDepth(), 3);
    EXPECT_TRUE(path.isLastOption());
    EXPECT_EQ(path.getPathpartAt(1), "kfx:BATCHCLASS");
    EXPECT_EQ(path.getPathpartAt(3), "");
    EXPECT_EQ(CXpathDescriptor().getDepth(), 0);
}

TEST(FileSignSettings, FileOverridesWhatItNames) {
    const std::string file = lab::get().file("signaturesettings.xml");
    auto read = [&](const std::string& xml, CFileSignSettings& settings) {
        // The stream is a temporary that closes at the end of this statement, so the text is on
        // disk before it is read.
        std::ofstream(file) << xml;
        return ReadFileSignSettings(file, settings);
    };
    CFileSignSettings settings;
    settings.setLocation("Kiel");
    // A key counts only in its own section, so the reason directly under the root is ignored. The
    // second swisscomsettings replaces the first as a whole, which empties the country, and its
    // inner phone is used, not the one outside.
    ASSERT_TRUE(read(R"(<?xml version="1.0" encoding="UTF-8"?><signaturesettings>
        <reason>outside</reason>
        <coresettings><signhashalgo>SHA-512</signhashalgo></coresettings>
        <DOCUMENTSETTINGS><REASON>Prüfung</REASON><lockaftersigning>lock</lockaftersigning>
            <ignorepngtransparency>perhaps</ignorepngtransparency></DOCUMENTSETTINGS>
        <swisscomsettings><country>CH</country></swisscomsettings>
        <swisscomsettings><givenname>Ada</givenname>
            <phone><msisdn>+41</msisdn><surename>L</surename></phone></swisscomsettings>
        <phone><msisdn>0</msisdn></phone></signaturesettings>)",
                     settings));
    EXPECT_EQ(settings.getReason(), wxString::FromUTF8("Prüfung"));
    // The file names no location, so the value set before stays.
    EXPECT_EQ(settings.getLocation(), "Kiel");
    EXPECT_EQ(settings.getSignHashAlgo(), "SHA-512");
    EXPECT_EQ(settings.getLockAfterSign(), CFileSignSettings::LOCK_YES);
    EXPECT_EQ(settings.getIgnorePNGTransparency(), CFileSignSettings::PNG_DEFAULT);
    ASSERT_TRUE(settings.getSwisscomSettings());
    EXPECT_EQ(settings.getSwisscomSettings()->getCountry(), "");
    EXPECT_EQ(settings.getSwisscomSettings()->getSurename(), "L");
    EXPECT_EQ(settings.getSwisscomSettings()->getPhoneMsisdn(), "+41");

    for (const char* broken :
         {"<other><coresettings><signhashalgo>SHA-1</signhashalgo></coresettings></other>",
          "<signaturesettings><coresettings>", ""})
        EXPECT_FALSE(read(broken, settings)) << broken;
    // Neither a wrong root nor broken or empty text may change what was read earlier.
    EXPECT_EQ(settings.getSignHashAlgo(), "SHA-512");
    EXPECT_FALSE(ReadFileSignSettings("/nowhere/settings.xml", settings));

    for (const int depth : {500, 1'000'000}) {  // read or refused, but survived
        std::string nested = "<signaturesettings>";
        for (int i = 0; i < depth; ++i) nested += "<a>";
        for (int i = 0; i < depth; ++i) nested += "</a>";
        // At 500 levels the file has to be read, at a million refused. Recursion without a limit
        // would run out of stack and end the whole test program.
        EXPECT_EQ(read(nested + "</signaturesettings>", settings), depth < 1000) << depth;
    }
    // Many small pieces of text make joining them show: if each one copied all the text before it,
    // the time would grow with the square of their number. std::clock counts processor time, so
    // other load on the machine hardly matters.
    std::string sections = "<signaturesettings>";
    for (int i = 0; i < 200'000; ++i) sections += "<![CDATA[ ]]>";
    const std::clock_t begin = std::clock();
    EXPECT_TRUE(read(sections + "</signaturesettings>", settings));
    EXPECT_LT(std::clock() - begin, lab::second);
}
