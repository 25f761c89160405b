/*
 * Adds form fields to a finished PDF with CPdfFormField::AddFormFields and looks at the result
 * from outside: as drawn pixels, as text from pdftotext and as the form that qpdf sees. field()
 * and document() make the input, and the tests vary how the page and the catalog name their
 * annotations and fields. The second test covers the arithmetic of positions and the codes for
 * input that can't be used.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "pdf/Concat.h"
#include "pdf/PdfFormField.h"
#include "tests/lab/Lab.h"
#include "tests/pdf/Pictures.h"
#include "tests/pdf/Samples.h"

namespace {
FormfieldInfo_tag field(int kind, const std::string& name, const std::string& value, int x, int y) {
    FormfieldInfo_tag info{};
    info.kind = kind;
    std::strcpy(info.name, name.c_str());
    std::strcpy(info.value, value.c_str());
    info.page = -1;
    info.positionCode = 1;
    info.x = x;
    info.y = y;
    info.width = 200;
    info.height = 20;
    return info;
}

// Pages of 400 by 500 points.
std::string document(const std::string& pageEntries, const std::string& catalogEntries = "",
                     const std::vector<std::string>& more = {}) {
    // Catalog, page tree and page are always objects 1 to 3, so the first of `more` is object 4.
    std::vector<std::string> objects = {
        concat("<</Type/Catalog/Pages 2 0 R", catalogEntries, ">>"), "<</Type/Pages/Kids[3 0 R]/Count 1>>",
        concat("<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 500]", pageEntries, ">>")};
    objects.insert(objects.end(), more.begin(), more.end());
    return samples::pdf(objects);
}
}

TEST(PdfFormField, ShowsTextsAndPictures) {
    const samples::Folder folder;
    const std::string picture = folder.write("red.jpg", samples::jpeg({255, 0, 0}));
    // For kind 1 the value is the path of a picture, for kind 0 the text to show. The text has a
    // real backslash followed by the letters xFCd, not an octet FC, and an open end with a single
    // backslash, which would swallow the closing bracket if it weren't escaped.
    const std::vector fields = {field(1, "picture", picture, 10, 100),
                                field(0, "name (1)", "B\xC3\xBCro (S\\xFCd) \\", 10, 40)};
    const std::string widget = "<</Type/Annot/Subtype/Widget/FT/Tx/T(old)/Rect[0 0 9 9]/P 3 0 R>>";
    // The new fields must join whatever is there: no list at all, a list that names a missing
    // object, lists written in place, and lists reached through references, where 5 is the page's
    // array, 6 the form and 7 the form's array.
    const std::string documents[] = {
        document(""),
        document("/Rotate 90/Annots[99 0 R]"),
        document("/Rotate 180/Annots[4 0 R]", "/AcroForm<</Fields[4 0 R]>>", {widget}),
        document("/Rotate 270/Annots 5 0 R", "/AcroForm 6 0 R",
                 {widget, "[4 0 R]", "<</Fields 7 0 R>>", "[4 0 R]"}),
    };
    for (const auto& old : documents) {
        SCOPED_TRACE(old);
        std::string result;
        ASSERT_EQ(CPdfFormField::AddFormFields(folder.write("in.pdf", old), fields, {}, result), 0);
        EXPECT_TRUE(result.starts_with(old));
        const std::string out = folder.write("out.pdf", result);
        EXPECT_TRUE(lab::pdfSound(out));
        const samples::Drawing page(out);
        // The picture covers 10 to 210 across and 100 to 120 up. Two points lie inside and the
        // third, at 215, just right of it. They are the same for the four rotations.
        EXPECT_TRUE(samples::near(page.at(15, 110), {255, 0, 0}));
        EXPECT_TRUE(samples::near(page.at(205, 118), {255, 0, 0}));
        EXPECT_TRUE(samples::near(page.at(215, 110), {255, 255, 255}));
        EXPECT_NE(lab::run({"pdftotext", out, "-"}).text.find("B\xC3\xBCro (S\\xFCd) \\"), std::string::npos);
        const std::string json = lab::run({"qpdf", "--json", "--json-key=acroform", out}).text;
        EXPECT_NE(json.find("\"fullname\": \"name (1)\""), std::string::npos) << json;
        // The field that was there before must survive, and must not turn up in samples without
        // it.
        EXPECT_EQ(json.find("\"fullname\": \"old\"") != json.npos, old.find("(old)") != old.npos);
    }
}

TEST(PdfFormField, PositionsFollowTheOrigin) {
    const samples::Folder folder;
    const std::string in = folder.write("in.pdf", document(""));
    auto info = field(0, "a", "text", 30, 40);
    info.positionCode = 0;
    std::string result;
    // The origin is a percentage of the page, here 400 by 500: 30 + 40 = 70 and 40 + 50 = 90. With
    // ignorePercentages the position stays 30, 40.
    ASSERT_EQ(CPdfFormField::AddFormFields(in, {&info, 1}, {.x = 10, .y = 10}, result), 0);
    EXPECT_NE(result.find("/Rect [ 70 90 270 110 ]"), std::string::npos);
    ASSERT_EQ(CPdfFormField::AddFormFields(in, {&info, 1}, {.ignorePercentages = true, .x = 10}, result), 0);
    EXPECT_NE(result.find("/Rect [ 30 40 230 60 ]"), std::string::npos);

    // 300 and the width of 200 make 500, beyond the page's 400.
    info.x = 300;
    EXPECT_EQ(CPdfFormField::AddFormFields(in, {&info, 1}, {}, result), -1027);
    // The picture's path leads to a PDF.
    info = field(1, "a", in, 0, 0);
    EXPECT_EQ(CPdfFormField::AddFormFields(in, {&info, 1}, {}, result), -1028);
    // The form is named but object 9 doesn't exist. That fails even with no field to add.
    const std::string damaged = folder.write("damaged.pdf", document("", "/AcroForm 9 0 R"));
    EXPECT_EQ(CPdfFormField::AddFormFields(damaged, {}, {}, result), -1004);
}
