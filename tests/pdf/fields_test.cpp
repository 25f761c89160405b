/*
 * Drives the filling of form fields in two ways: CPdfDoc::MergePKCS7PDF puts an authority and a
 * date into the fields made for them, and CPdfFieldContainer carries values out to a text file and
 * back in. document() builds the sample that the first two tests share. The first test saves the
 * merged result and reads it again with pdftotext and a second CPdf, so what counts is the written
 * file and not the state in memory.
 */
#include <gtest/gtest.h>

#include "pdf/PdfDoc.h"
#include "pdf/PdfFieldContainer.h"
#include "tests/lab/Lab.h"
#include "tests/pdf/Samples.h"

namespace {
const std::string box =
    "<</Type/XObject/Subtype/Form/BBox[0 0 200 20]/Filter/FlateDecode/Length 3>>\nstream\nabc\nendstream";

// Two text fields and a check box; `form` is the catalog's entry.
std::string document(const std::string& form) {
    const auto field = [](const std::string& name, const std::string& entries) {
        return "<</Type/Annot/Subtype/Widget/P 3 0 R/Rect[100 700 300 720]/T(" + name + ")" + entries + ">>";
    };
    // The references count this list from 1: the fields are 4 to 6, the appearance 7, the font 8
    // and the form 9. An object put in between would shift them.
    return samples::pdf({"<</Type/Catalog/Pages 2 0 R/AcroForm " + form + ">>",
                         "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Annots[4 0 R 5 0 R 6 0 R]>>",
                         field("stampDate", "/FT/Tx/V(01-01-2020)/DA(/Helv 9 Tf 0 g)/AP<</N 7 0 R>>"),
                         field("stampAuthority", "/FT /Tx"), field("agreed", "/FT/Btn"), box,
                         "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
                         "<</Fields[4 0 R 5 0 R 6 0 R]/DR<</Font<</Helv 8 0 R>>>>/DA(/Helv 0 Tf 0 g)>>"});
}
}

TEST(PdfFields, TakeNewValues) {
    const samples::Folder folder;
    // The second form stands in the catalog itself and has neither /DR nor /DA, so font and
    // default appearance can't come from it.
    for (const std::string form : {"9 0 R", "<</Fields[4 0 R 5 0 R 6 0 R]>>"}) {
        SCOPED_TRACE(form);
        const std::string old = document(form);
        CPdf pdf;
        ASSERT_EQ(pdf.Open(folder.write("in.pdf", old)), 0);
        // Brackets and a backslash have a meaning in PDF strings and must be escaped on the way.
        // The literal is split since a d behind \xBC would count as a hex digit.
        ASSERT_EQ(CPdfDoc::MergePKCS7PDF(pdf,
                                         "Beh\xC3\xB6rde (Nord\\S\xC3\xBC"
                                         "d)",
                                         "D:20190512120000"),
                  0);
        const std::string file = folder.write("out.pdf", pdf.GetByteStream());
        // The merge may only append: the old octets must remain the beginning of the new file.
        EXPECT_TRUE(samples::read(file).starts_with(old));
        EXPECT_TRUE(lab::pdfSound(file));
        EXPECT_NE(lab::run({"pdftotext", file, "-"}).text.find("12-05-2019"), std::string::npos);

        CPdf filled;
        ASSERT_EQ(filled.Open(file), 0);
        const CPdfFieldContainer fields(filled);
        ASSERT_EQ(fields.GetFields().size(), 3u);
        EXPECT_EQ(fields.GetFields()[0].value, "12-05-2019");
        // The value went in as UTF-8 and is read back with one octet a letter: C3 B6 has become
        // F6.
        EXPECT_EQ(fields.GetFields()[1].value,
                  "Beh\xF6rde (Nord\\S\xFC"
                  "d)");
    }
}

TEST(PdfFields, ValuesGoThroughAFile) {
    const samples::Folder folder;
    CPdf pdf;
    ASSERT_EQ(pdf.ParseContent(document("9 0 R")), 0);
    CPdfFieldContainer fields(pdf);
    const std::string list = folder.file("values");
    ASSERT_TRUE(fields.ExportTextFields(list));
    // The check box is left out, so two of the three fields are counted, and an empty value still
    // gets its line.
    EXPECT_EQ(samples::read(list), "FieldCount=2\r\nstampDate=01-01-2020\r\nstampAuthority=\r\n");
    ASSERT_TRUE(fields.LoadValues(list));
    EXPECT_FALSE(fields.IsChanged());
    // Only the first = divides name and value, and neither the count nor the other field has to be
    // there.
    folder.write("values", "stampAuthority=a=b");
    ASSERT_TRUE(fields.LoadValues(list));
    EXPECT_TRUE(fields.IsChanged());
    EXPECT_EQ(fields.GetFields()[1].newValue, "a=b");
    EXPECT_FALSE(fields.LoadValues(folder.file("none")));

    // A text of several lines comes back whole.
    CPdf second;
    ASSERT_EQ(second.ParseContent(samples::pdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages>>",
                                                "<</FT/Tx/T(a)/V(1\\n\\(2\\) C:\\\\new)>>"})),
              0);
    CPdfFieldContainer lines(second);
    ASSERT_TRUE(lines.ExportTextFields(list));
    ASSERT_TRUE(lines.LoadValues(list));
    // The PDF string holds an escaped line end, escaped brackets and a doubled backslash. In the
    // list, the backslash before "new" must not be mistaken for a line end.
    EXPECT_EQ(lines.GetFields()[0].newValue, "1\n(2) C:\\new");
}

TEST(PdfFields, DocumentWithoutFieldsStaysAsItIs) {
    CPdf pdf;
    const std::string file = samples::onePage();
    ASSERT_EQ(pdf.ParseContent(file), 0);
    // A year alone is refused even though there is no field to fill; a day without a time is
    // enough.
    EXPECT_EQ(CPdfDoc::MergePKCS7PDF(pdf, "a", "2019"), -1008);
    EXPECT_EQ(CPdfDoc::MergePKCS7PDF(pdf, "a", "D:20190512"), 0);
    EXPECT_EQ(pdf.GetByteStream(), file);
}
