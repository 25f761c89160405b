/*
 * Covers the text helpers for numbers, trimming and tokens, and the lookup of an external review
 * program. The lookup reads a settings file that takes the place of the machine's registry hive,
 * so the test controls what is registered.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "core/src/engines/capturexml/ReviewProgram.h"
#include "core/src/vocabulary/Texts.h"
#include "platform/Settings.h"
#include "tests/lab/Lab.h"

TEST(Texts, Numbers) {
    // Empty text passes both checks, so a caller that needs a digit has to test for it separately.
    // One dot makes a number numeric but not natural; a second dot, a sign or a blank fails both.
    const struct {
        const char* text;
        bool natural, numeric;
    } cases[] = {{"", true, true},        {"0815", true, true}, {"1.5", false, true},
                 {"1.5.2", false, false}, {"-1", false, false}, {"1 ", false, false}};
    for (const auto& [text, natural, numeric] : cases) {
        EXPECT_EQ(IsNatural(text), natural) << text;
        EXPECT_EQ(IsNumeric(text), numeric) << text;
    }
}

TEST(Texts, TrimAndTokens) {
    wxString text = "xxxA  ";
    TrimLeft(text, "x");
    TrimRight(text, " ");
    EXPECT_EQ(text, "A");
    TrimLeft(text, "A");
    EXPECT_EQ(text, "");

    wxString joined;
    // Neighbouring separators enclose an empty token, hence the two commas in a row in the result.
    for (CToken token("pdf|tif||x", "|"); token.MoreTokens();) joined += token.GetNextToken() + ",";
    EXPECT_EQ(joined, "pdf,tif,,x,");
    EXPECT_FALSE(CToken("one").MoreTokens());
}

TEST(ReviewProgram, IsFoundByItsRegistration) {
    const std::string folder = lab::get().file("review");
    std::filesystem::create_directories(folder);
    const platform::Path settings = folder + "/settings";
    platform::setHiveFile(platform::Hive::machine, settings);
    const auto registerAs = [&](const std::string& entry) {
        return platform::writeFile(
            settings, platform::bytesOf("[SOFTWARE\\Vorlund\\Quillmark PDF Betrachter]\n" + entry + "\n"));
    };
    ASSERT_TRUE(registerAs("Path = \"" + folder + "\""));
    // A Path entry names the folder and the program's file name is appended. Nothing lies there
    // yet, so the program counts as not installed.
    EXPECT_EQ(ReviewProgramPath(), folder + "/QuillmarkPDFBetrachter.exe");
    EXPECT_FALSE(IsReviewProgramInstalled());
    // An Exe entry names the program file itself. The settings file serves because it is sure to
    // exist.
    ASSERT_TRUE(registerAs("Exe = \"" + settings.string() + "\""));
    EXPECT_TRUE(IsReviewProgramInstalled());
    std::filesystem::remove_all(folder);
    // The registration went with the folder, so the lookup must read it afresh and not remember
    // the last answer.
    EXPECT_EQ(ReviewProgramPath(), "");
}
