/*
 * Compares the texts of the message table in its two languages and checks lookups by key. The
 * language is one static value for the whole process, so a guard object switches it and puts back
 * 1, German, at the end of its scope; a test that left it changed would alter the texts of those
 * after it.
 */
#include <gtest/gtest.h>

#include <regex>

#include "core/src/vocabulary/Msg.h"

namespace {

std::vector<std::string> Placeholders(const std::string& text) {
    // Takes the shortest run from a percent sign to the first small letter: "%s of %lu" gives "%s"
    // and "%l". Order counts in the comparison, too.
    static const std::regex placeholder("%[^% ]*?[a-z]");
    return {std::sregex_token_iterator(text.begin(), text.end(), placeholder), {}};
}

struct Language {
    explicit Language(int language) { CMsg::m_iLanguage = language; }
    ~Language() { CMsg::m_iLanguage = 1; }
};

const wxString noText = "----Error in Stringtable----";

}

// A text is filled with the same arguments in both languages, and wx stops at a wrong type.
TEST(Messages, BothLanguagesTakeTheSameArguments) {
    int found = 0;
    for (unsigned key = 10000; key <= 13210; ++key) {
        const wxString german = CMsg::Text(key);
        // Ends with each pass, so the German text of the next key is read in German again.
        Language english(0);
        const wxString text = CMsg::Text(key);
        if (german == noText) continue;
        ++found;
        EXPECT_FALSE(german.empty()) << key;
        EXPECT_NE(text, noText) << key;
        EXPECT_EQ(Placeholders(german.utf8_string()), Placeholders(text.utf8_string())) << key;
    }
    // Keeps the test from passing when hardly a key is found.
    EXPECT_GT(found, 300);
}

TEST(Messages, LanguageAndUnknownKeys) {
    EXPECT_EQ(CMsg::Format(10105),
              wxString::FromUTF8("Die eingestellte Laufzeitbegrenzung der Signatursitzung wurde erreicht."));
    EXPECT_EQ(CMsg::Text(9999), noText);
    Language english(0);
    EXPECT_EQ(CMsg::Text(12803), "Swisscom Remotesignature");
    EXPECT_EQ(CMsg::GetGText(13006), "eml|demail|");
    EXPECT_EQ(CMsg::GetGText(13012), "");
    EXPECT_EQ(CMsg::GetText(13006, 1), "");
    EXPECT_EQ(CMsg::GetSvnRev(), "988");
    EXPECT_EQ(CMsg::GetSvnRev("$Revision: 12 $"), "12");
}
