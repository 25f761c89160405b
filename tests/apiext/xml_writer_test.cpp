#include "apiext/src/XMLWriter.h"

#include <gtest/gtest.h>
#include <wx/file.h>
#include <wx/filename.h>
#include <wx/xml/xml.h>

#include "apiext/src/Text.h"

using cordelapi::core::CXMLWriter;

TEST(XMLWriter, WritesOneLineForEachElement) {
    CXMLWriter writer;
    writer.addOpenTag("configuration");
    writer.addCommentTag("not allowed yet");
    writer.setAllowComments(true);
    writer.addCommentTag("a -- b");
    writer.addStrTag("NAME", "x<y & 'z'");
    writer.addStrTag("EMPTY", "");
    writer.addStrProperty("of", "Zoe's");
    writer.addIntProperty("id", 3);
    writer.addBoolProperty("active", true);
    writer.addOpenTagVars("ITEM");
    writer.setIndentSize(2);
    writer.addIntTag("N", 0);
    writer.addB64Tag("B", "abc", 3);
    writer.setIndentSize(50);
    writer.addCloseTag();
    writer.addPasswdTag("P", "secret", 1, true);
    writer.addPasswdTag("P", "secret", 0, true);
    writer.addCloseTag("other");
    EXPECT_EQ(writer.getXML(), R"(<?xml version="1.0" encoding="ISO-8859-1" standalone="yes"?>
<configuration>
    <!-- a - - b -->
    <NAME>x&lt;y &amp; &apos;z&apos;</NAME>
    <EMPTY/>
    <ITEM of="Zoe's" id="3" active="true">
    <N>0</N>
    <B>YWJj</B>
    </ITEM>
    <P type="base64">c2VjcmV0</P>
    <P>secret</P>
</other>
)");
}

// Whatever an operator types must come back from the file, in elements and attributes, in both encodings.
TEST(XMLWriter, EveryTextComesBackFromTheFile) {
    const wxString texts[] = {
        wxString::FromUTF8("Grün & \"Weiß\" <b>'s</b>"),
        wxString::FromUTF8("100 € für Łódź 😀"),
        "two\r\nlines\tand a tab",
    };
    const wxString path = wxFileName::CreateTempFileName("xmlwriter");
    for (const char* encoding : {"ISO-8859-1", "utf-8"}) {
        for (const wxString& text : texts) {
            CXMLWriter writer(path);
            writer.setFileEncoding(encoding);
            writer.addStrProperty("a", text);
            writer.setStrValue(text);
            writer.addTagVars("root");
            ASSERT_TRUE(writer.writeXMLFile());
            wxXmlDocument document;
            ASSERT_TRUE(document.Load(path)) << encoding;
            EXPECT_EQ(document.GetRoot()->GetAttribute("a"), text) << encoding;
            EXPECT_EQ(document.GetRoot()->GetNodeContent(), text) << encoding;
        }
    }
    wxRemoveFile(path);
}

TEST(XMLWriter, EncodesGermanLettersByFileEncoding) {
    CXMLWriter writer;
    const wxString size = wxString::FromUTF8("Größe");
    writer.addStrTag("A", size);
    writer.setFileEncoding("utf-8");
    writer.addStrTag("A", size);
    EXPECT_TRUE(writer.getXML().EndsWith(wxString::FromUTF8("<A>Größe</A>\n<A>Gr&#246;&#223;e</A>\n")));
}

// As file systems have them that were filled from elsewhere.
TEST(XMLWriter, NamesThatAreNotUtf8KeepTheirUmlauts) {
    CXMLWriter writer;
    writer.addStrProperty("a", cordelapi::text::fromPath("M\xFCller"));
    writer.setStrValue(
        cordelapi::text::fromPath("Gr\xFC\xDF"
                                  "e \x80"));
    writer.addTagVars("A");
    EXPECT_TRUE(writer.getXML().EndsWith(wxString::FromUTF8("<A a=\"Müller\">Grüße &#8364;</A>\n")))
        << writer.getXML();
}

TEST(XMLWriter, ReportsAFileThatCannotBeWritten) {
    wxFile closed;
    EXPECT_FALSE(CXMLWriter().writeXMLFile(closed));
    EXPECT_FALSE(CXMLWriter("/nowhere/at/all.xml").writeXMLFile());
}
