/*
 * Checks the text search on small PDFs put together in memory. document() lays out two pages with
 * a content stream each and one shared font, and search() parses the bytes and gives back the
 * result code with the hits. The tests compare positions with those of pdftotext, work them out
 * from font widths, load thousands of pages, and break content or font to see the error codes.
 */
#include <gtest/gtest.h>

#include "pdf/Concat.h"
#include "pdf/Pdf.h"
#include "pdf/PdfTextSearch.h"
#include "tests/lab/Lab.h"
#include "tests/pdf/Samples.h"

namespace {
std::string stream(const std::string& data) {
    return concat("<</Length ", data.size(), ">>\nstream\n", data, "\nendstream");
}

// Two pages of 600 by 800 points.
std::string document(const std::string& first, const std::string& second,
                     const std::string& font = "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>") {
    // The place in this list is the object number, from 1 for the catalog to 7 for the font, so a
    // new entry anywhere but at the end breaks the references.
    return samples::pdf({"<</Type/Catalog/Pages 2 0 R>>",
                         "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 600 800]"
                         "/Resources<</Font<</F1 7 0 R>>>>>>",
                         "<</Type/Page/Parent 2 0 R/Contents 5 0 R>>",
                         "<</Type/Page/Parent 2 0 R/Contents[6 0 R]>>", stream(first), stream(second), font});
}

struct Found {
    int result;
    std::vector<SigPosStruct> hits;
};
Found search(const std::string& file, const std::string& text) {
    CPdf pdf;
    EXPECT_EQ(pdf.ParseContent(file), 0);
    Found found{};
    found.result = SearchSigPos_PDFFile(pdf, text, 100, found.hits);
    return found;
}
}

TEST(PdfTextSearch, FindsWhatAnotherProgramFinds) {
    // The image data is a lone parenthesis, which must not open a string, and Q must take back the
    // halved scale before the text begins.
    const std::string file = document(
        "q .5 0 0 .5 50 20 cm BI /W 1 /H 1 /BPC 8 /CS /G ID ( EI Q\n"
        "BT /F1 12 Tf 2 Tc 3 Tw 100 700 Td (To: Sign1) Tj 14 TL 0 Tc 0 Tw (Sign2) ' T* [(Sig) -2500 (n3)] TJ "
        "ET\n"
        "q 2 0 0 2 30 40 cm BT /F1 10 Tf 1 0 0 1 50 60 Tm [(and) -3000 (Sign4)] TJ ET Q",
        "BT /F1 12 Tf 0 -14 TD 1 0 0 1 70 80 Tm <5369676E> Tj (5) Tj ET");
    const samples::Folder folder;
    const std::string boxes = lab::run({"pdftotext", "-bbox", folder.write("in.pdf", file), "-"}).text;
    const auto found = search(file, "Sign@");
    EXPECT_EQ(found.result, 0);
    ASSERT_EQ(found.hits.size(), 5u) << boxes;
    // The operators ' and T* go down by the 14 of TL, so 700 is followed by 686 and 672. The
    // doubled matrix gives 60 * 2 + 40 = 160, and Tm on the second page sets 80 outright.
    const int baselines[] = {700, 686, 672, 160, 80};
    for (int i = 0; i < 5; ++i) {
        const auto& hit = found.hits[i];
        EXPECT_EQ(hit.number, i);
        EXPECT_EQ(hit.page, i < 4 ? 1 : 2);
        EXPECT_EQ(hit.y, baselines[i]);
        EXPECT_STREQ(hit.label, "gef. Textfeld");
        if (i == 2) continue;  // the other program sees two words
        const size_t word = boxes.find(concat("Sign", i + 1, "</word>"));
        const size_t x = boxes.rfind("xMin=\"", word);
        ASSERT_NE(word, boxes.npos) << boxes;
        EXPECT_EQ(hit.x, std::stoi(boxes.substr(x + 6)));
    }
}

TEST(PdfTextSearch, UsesTheFontOfTheDocument) {
    const std::string font =
        "<</Type/Font/Subtype/TrueType/BaseFont/X/FirstChar 97/Widths[500 1000]/FontDescriptor<</Descent "
        "-250>>>>";
    // An a is 500 / 1000 * 12 = 6 wide and the match starts at the second one, at 106. The descent
    // lowers y by 250 / 1000 * 12 = 3 to 697.
    const auto found = search(document("BT /F1 12 Tf 100 700 Td (aaab) Tj ET", "", font), "aab");
    ASSERT_EQ(found.hits.size(), 1u);
    EXPECT_EQ(found.hits[0].x, 106);
    EXPECT_EQ(found.hits[0].y, 697);
}

TEST(PdfTextSearch, ThousandsOfPagesMayHaveManyFonts) {
    constexpr int Pages = 4'000;
    std::string kids, fonts, content = "BT 1 0 0 1 9 9 Tm ";
    for (char name = 'A'; name <= 'T'; ++name) {
        fonts += concat("/", name, " 4 0 R");
        content += concat("/", name, " 9 Tf ");
    }
    std::vector<std::string> objects{"<</Type/Catalog/Pages 2 0 R>>", "", stream(content + "(Sign) Tj ET"),
                                     "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"};
    for (int i = 0; i < Pages; ++i) {
        kids += concat(objects.size() + 1, " 0 R ");
        objects.push_back(
            concat("<</Type/Page/Parent 2 0 R/Contents 3 0 R/Resources<</Font<<", fonts, ">>>>>>"));
    }
    // The page objects start at 5 and the list of them is complete only after the loop, so object
    // 2 stays empty until here.
    objects[1] = concat("<</Type/Pages/Count ", Pages, "/Kids[", kids, "]>>");
    const auto found = search(samples::pdf(objects), "Sign");
    EXPECT_EQ(found.result, 0);
    // All 4,000 pages hold the word, but search() asks for no more than 100 hits.
    EXPECT_EQ(found.hits.size(), 100u);
}

TEST(PdfTextSearch, PagesThatCannotBeRead) {
    const std::string text = "BT /F1 12 Tf 100 700 Td (Sign) Tj ";
    auto found = search(document(text + "ET", text), "Sign");
    EXPECT_EQ(found.result, -1200);
    // The missing ET on the second page turns the result into an error, yet both hits are kept.
    EXPECT_EQ(found.hits.size(), 2u);
    EXPECT_EQ(search(document("BT (Sign", ""), "Sign").result, -1200);
    found = search(document(text + "ET", "", "<</Type/Font/Subtype/Type0>>"), "Sign");
    EXPECT_EQ(found.result, -1201);
    EXPECT_TRUE(found.hits.empty());
}
