/*
 * Checks the files that describe how a signature looks, where it goes on a page, and where a
 * prepared PDF takes its signature. Each test writes files into a folder of its own, loads them
 * into the configuration classes and compares the values, or saves and compares the text octet by
 * octet. What is loaded from a position file is also carried over into the settings of a
 * signature. Damaged, foreign and missing files have their cases too, because a failed load must
 * not leave data behind that a later call would use or write.
 */
#include <gtest/gtest.h>

#include "apiext/src/SignatureDescriptor.h"
#include "apiext/src/Text.h"
#include "core/src/appearance/FileSignPositionConfig.h"
#include "core/src/remotesign/SignParams.h"
#include "tests/lab/Lab.h"

using cordelapi::core::CSignatureDescriptor;
using cordelapi::text::fromUtf8;
using Quillmark::Configuration::CFileSignPositionConfig;

namespace {

// Each test object has its own folder, so files left by one test can't change another.
class Appearance : public testing::Test {
protected:
    Appearance() {
        // An array and not a pointer to a literal, because mkdtemp writes the final name over the
        // X's.
        char folder[] = "/tmp/appearance.XXXXXX";
        m_home = mkdtemp(folder);
    }
    ~Appearance() override { std::filesystem::remove_all(m_home); }

    wxString Path(const std::string& name) const { return fromUtf8((m_home / name).native()); }
    wxString Write(const std::string& name, std::string_view content) const {
        EXPECT_TRUE(platform::writeFile(m_home / name, platform::bytesOf(content)));
        return Path(name);
    }
    // A missing file gives "-", which keeps it apart from an empty one.
    std::string Read(const std::string& name) const {
        const auto data = platform::readFile(m_home / name);
        return data ? std::string(platform::textOf(*data)) : "-";
    }

    platform::Path m_home;
};

}

TEST_F(Appearance, SavedFilesLoadAgain) {
    CLogoConfiguration saved;
    ASSERT_TRUE(saved.saveConfig(Path("new/folder/look.xml")));
    // Kept to be compared with the backup after the second save. The folders above the file did
    // not exist before the first.
    const std::string empty = Read("new/folder/look.xml");

    // One field has the basic values only and the other has the optional ones, to show that
    // attributes nobody set are left out of the file.
    CLogoField plain, styled;
    plain.setFieldId("plain");
    plain.setContent(fromUtf8("Müller & Söhne < \"GmbH\" 'Łódź'"));
    plain.setWidth(100);
    styled.setTextPos(2);
    styled.setFontStyle(3);
    styled.setFontName(1);
    styled.setTextSize(12);
    styled.setFormatStr("%d.%m.%Y");
    styled.setTimeOffset(-1.5);
    saved.setWidth(200);
    saved.setHeight(60);
    saved.setImage("a&b.png");
    saved.addField(plain);
    saved.addField(styled);
    // Without a path it goes to the file of the last save, whose old content moves to
    // look.xml_bak.
    ASSERT_TRUE(saved.saveConfig());

    // xmllint prints nothing when the file is well formed.
    EXPECT_EQ(lab::run({"xmllint", "--noout", m_home / "new/folder/look.xml"}).text, "");
    EXPECT_EQ(Read("new/folder/look.xml_bak"), empty);
    // The file is ISO-8859-1, so ü is the single octet FC, while Ł and ź are not in that set and
    // become &#321; and &#378;. The literal is split behind \xF3 because the d that follows would
    // be read as another hex digit. The numbers 2, 3 and 1 set above appear as center, bolditalic
    // and times-roman.
    EXPECT_EQ(Read("new/folder/look.xml"),
              "<?xml version=\"1.0\" encoding=\"ISO-8859-1\" standalone=\"yes\"?>\n"
              "<signatureappearance width=\"200\" height=\"60\">\n"
              "    <background>a&amp;b.png</background>\n"
              "    <field id=\"plain\" content=\"M\xFCller &amp; S\xF6hne &lt; &quot;GmbH&quot; '&#321;\xF3"
              "d&#378;'\" width=\"100\" height=\"0\" x=\"0\" y=\"0\"/>\n"
              "    <field id=\"\" content=\"\" width=\"0\" height=\"0\" x=\"0\" y=\"0\" aligment=\"center\" "
              "fontstyle=\"bolditalic\" fonttype=\"times-roman\" fontsize=\"12\" format=\"%d.%m.%Y\" "
              "offset=\"-1.5\"/>\n"
              "</signatureappearance>\n");

    CLogoConfiguration loaded;
    ASSERT_TRUE(loaded.loadConfig(Path("new/folder/look.xml")));
    EXPECT_EQ(loaded.getWidth(), 200);
    EXPECT_EQ(loaded.getImage(), "a&b.png");
    ASSERT_EQ(loaded.getFieldList().size(), 2u);
    EXPECT_EQ(loaded.getFieldList()[0].getContent(), plain.getContent());
    EXPECT_EQ(loaded.getFieldList()[1].getTimeOffset(), -1.5);
    // The backup is the file as it was loaded. If both are equal, nothing was lost or changed on
    // the way through the object.
    ASSERT_TRUE(loaded.saveConfig());
    EXPECT_EQ(Read("new/folder/look.xml"), Read("new/folder/look.xml_bak"));

    // Well formed, but with another root element. The failed load also takes away the path that
    // saveConfig() would write to.
    EXPECT_FALSE(loaded.loadConfig(Write("other.xml", "<signatureposition/>")));
    EXPECT_FALSE(loaded.saveConfig());  // never over somebody else's file
    EXPECT_EQ(Read("other.xml"), "<signatureposition/>");
    EXPECT_FALSE(loaded.loadConfig(Path("missing.xml")));
    // A failed load leaves no fields of the file before.
    EXPECT_TRUE(loaded.getFieldList().empty());
}

TEST_F(Appearance, FilesThatPeopleWroteAreReadGenerously) {
    CLogoConfiguration look;
    // Here 20px counts as 20, the root's and the fields' names may be in capitals, and a field is
    // found inside an unknown element. Names of attributes must match exactly, so Width='9' is not
    // seen.
    ASSERT_TRUE(look.loadConfig(
        Write("look.xml",
              "<SignatureAppearance width='20px'><x><FIELD Width='9' aligment='CENTTER' "
              "fontstyle='thin' fontsize='72' offset='1,5'/></x>"
              "<field fontsize='73' aligment='Right' offset='noon'/></SignatureAppearance>")));
    EXPECT_EQ(look.getWidth(), 20);
    ASSERT_EQ(look.getFieldList().size(), 2u);
    const auto facts = [&](int i) {
        const CLogoField& field = look.getFieldList()[i];
        return std::tuple(field.getWidth(), field.getTextPos(), field.getFontStyle(), field.getTextSize(),
                          field.getTimeOffset());
    };
    // CENTTER is taken as center (2), the unknown style thin as 0, and a comma is accepted in 1,5.
    // A font size of 72 is still allowed.
    EXPECT_EQ(facts(0), std::tuple(0, 2, 0, 72, 1.5));
    // A size of 73 is too large and becomes 8, and an offset that is no number becomes 0.
    EXPECT_EQ(facts(1), std::tuple(0, 1, 0, 8, 0.0));
}

TEST_F(Appearance, PositionFilesMakeASignatureVisible) {
    // An empty file is enough, since only its path is looked at here.
    Write("logo.png", "");
    CFileSignPositionConfig position;
    ASSERT_TRUE(position.loadConfig(
        Write("position.xml",
              "<?xml version='1.0' encoding='UTF-8'?><signatureposition><name>Für Łódź</name>"
              "<anchor>TopLeft</anchor><adobelayer>TRUE</adobelayer><page id='number' pagenumber='3'/>"
              "<coordinates x='1' y='2' width='30' height='40'/><signatureappearance width='50' height='60'>"
              "<background>logo.png</background><field content='a'/></signatureappearance>"
              "</signatureposition>")));
    EXPECT_EQ(position.getName(), fromUtf8("Für Łódź"));
    // The two sizes must not be mixed up: 30 by 40 comes from the coordinates and is the box on
    // the page, 50 by 60 comes from the appearance inside it.
    EXPECT_EQ(std::pair(position.getWidth(), position.getHeight()), std::pair(30, 40));
    EXPECT_EQ(std::pair(position.getImageWidth(), position.getImageHeight()), std::pair(50, 60));

    CSignatureDescriptor settings;
    settings.setProperties(CSignatureDescriptor::PDF | CSignatureDescriptor::TIMESTAMPED);
    position.assignSignaturPosition(settings);
    // PDF is 1 and TIMESTAMPED is 4. Assigning the position adds 2 for a visible signature and
    // must keep the others: 1 + 2 + 4 = 7.
    EXPECT_EQ(settings.getProperties(), 7);
    EXPECT_EQ(std::pair(settings.getPageID(), settings.getPageNumber()), std::pair(2, 3));
    EXPECT_TRUE(settings.isShowAdobeLayer());
    EXPECT_EQ(std::tuple(settings.getFormfieldAnchor(), settings.getFormfieldXOrigin(),
                         settings.getFormfieldYOrigin(), settings.getFormfieldBoxWidth(),
                         settings.getFormfieldBoxHeight()),
              std::tuple(2, 1, 2, 30, 40));
    const auto* fields = settings.getFormfields();
    ASSERT_TRUE(fields && fields->getSignature() && fields->getBackground());
    EXPECT_EQ(fields->getSignature()->getWidth(), 50);
    // The bare name in the file is resolved against the folder of the position file.
    EXPECT_EQ(fields->getBackground()->getContent(), Path("logo.png"));
    // Just the one field with content counts, neither the signature nor the background.
    EXPECT_EQ(fields->getElementCount(), 1);

    // A position without an appearance is refused, and the field loaded before is gone.
    EXPECT_FALSE(position.loadConfig(
        Write("bare.xml", "<signatureposition><coordinates x='1'/></signatureposition>")));
    EXPECT_TRUE(position.getFieldList().empty());
}

TEST_F(Appearance, ParametersOfAPreparedDocument) {
    const wxString file = Path("contract.pdf.pam");
    const CSignParams params(1234, 30720);
    ASSERT_TRUE(params.saveToFile(file));
    // One number to a line, each line ended by CR and LF.
    EXPECT_EQ(Read("contract.pdf.pam"), "1234\r\n30720\r\n");
    // A file that exists is not overwritten.
    EXPECT_FALSE(params.saveToFile(file));
    CSignParams read;
    ASSERT_TRUE(read.loadFromFile(file));
    EXPECT_EQ(std::pair(read.getPdfSignPosition(), read.getPdfSignContentSize()), std::pair(1234ul, 30720ul));

    // Takes the name of the document and adds .pam itself. The second call finds nothing to
    // delete, which counts as success.
    ASSERT_TRUE(CSignParams::deleteParamFileExists(Path("contract.pdf")));
    EXPECT_TRUE(CSignParams::deleteParamFileExists(Path("contract.pdf")));
    // With true both numbers share a line, with a bar between them, and loading needs the same
    // argument.
    EXPECT_TRUE(params.saveToFile(file, true));
    EXPECT_EQ(Read("contract.pdf.pam"), "1234|30720\r\n");
    EXPECT_TRUE(read.loadFromFile(file, true));
    // Nothing is guessed from a damaged file: an empty one, a space behind a number, a third line,
    // a wrong separator and a missing number are all refused.
    for (const char* damaged :
         {"", "1234\r\n30720 \r\n", "1234\r\n30720\r\n1\r\n", "1234||30720\r\n", "1234"})
        EXPECT_FALSE(read.loadFromFile(Write("damaged", damaged))) << damaged;
    // The failed loads have left the values of the last good one.
    EXPECT_EQ(read.getPdfSignPosition(), 1234u);
}
