/*
 * Signs small pages with a visible signature and checks the result in pixels, in extracted text
 * and in computed rectangles. The PdfAppearance fixture holds one signature description, which a
 * test alters before signedPage() writes a page, signs it, saves it and draws it. The later tests
 * need no document: they call the layout helpers and the JPEG header scanner directly with tables
 * of expected numbers.
 */
#include <FreeImage.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "der/TokHelp.h"
#include "pdf/Concat.h"
#include "pdf/PdfHelper.h"
#include "pdf/PdfSign.h"
#include "pdf/Picture.h"
#include "tests/lab/Lab.h"
#include "tests/pdf/Pictures.h"
#include "tests/pdf/Samples.h"

// Visible signatures, looked at in the pictures that another program draws of them.

namespace {
using samples::Colour, samples::Drawing, samples::jpeg, samples::near;
// The fill of colouredPage() in bytes: 0.9 * 255 is about 230 and 0.5 * 255 about 128. Finding
// this colour means that nothing was drawn there.
constexpr Colour paper{230, 230, 128};

// A page of 400 by 500 points with a coloured ground.
std::string colouredPage(int rotation) {
    const std::string fill = "0.9 0.9 0.5 rg 0 0 400 500 re f";
    return samples::pdf(
        {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
         concat("<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 500]/Contents 4 0 R/Rotate ", rotation, ">>"),
         concat("<</Length ", fill.size(), ">>\nstream\n", fill, "\nendstream")});
}

// 100 by 40 pixels: red and green above, blue and nothing below.
void writeTransparentPng(const std::string& path) {
    FIBITMAP* image = FreeImage_Allocate(100, 40, 32);
    for (unsigned y = 0; y < 40; ++y) {
        for (unsigned x = 0; x < 100; ++x) {
            // On little-endian machines RGBQUAD lists blue, green, red and then alpha, so {0, 0,
            // 255, 255} is an opaque red.
            RGBQUAD red{0, 0, 255, 255}, green{0, 255, 0, 255}, blue{255, 0, 0, 255}, none{0, 0, 0, 0};
            // FreeImage counts rows from the bottom, so y >= 20 is the upper half of the picture.
            FreeImage_SetPixelColor(image, x, y, y >= 20 ? x < 50 ? &red : &green : x < 50 ? &blue : &none);
        }
    }
    FreeImage_Save(FIF_PNG, image, path.c_str());
    FreeImage_Unload(image);
}

class PdfAppearance : public testing::Test {
protected:
    PdfAppearance() {
        // The field covers x from 50 to 250 and y from 100 to 180, counted from the lower left
        // corner of the page as it is seen. The points that the tests probe depend on these
        // numbers.
        signature.positionCode = 1;
        signature.x = 50;
        signature.y = 100;
        signature.width = 200;
        signature.height = 80;
        signature.date = "D:20260115120000+01'00'";
        signature.reservedSize = 10;
    }
    // Signs with the current state of the signature member, so a test sets its options first. Both
    // files are overwritten by each call, and in.pdf stays in the folder afterwards. The value
    // saved is ten zero bytes, as many as reservedSize holds; the drawing needs no real signature.
    Drawing signedPage(int rotation = 0) {
        CPdfSign signer;
        const std::string out = folder.file("out.pdf");
        EXPECT_EQ(signer.SignPDFFile(folder.write("in.pdf", colouredPage(rotation)), signature), 0);
        EXPECT_EQ(signer.SaveSignature(out, std::vector<uint8_t>(10)), 0);
        EXPECT_TRUE(lab::pdfSound(out));
        return Drawing(out);
    }

    samples::Folder folder;
    CPdfSignature signature;
};

FormfieldInfo_tag line(const char* text) {
    // The braces clear the whole structure, so fields that a test doesn't set are zero. The text
    // has to fit into value, because strcpy doesn't check its length.
    FormfieldInfo_tag line{};
    std::strcpy(line.value, text);
    line.width = 190;
    line.height = 20;
    line.fontSize = 12;
    return line;
}
}

TEST_F(PdfAppearance, PictureStandsUprightOnTurnedPages) {
    writeTransparentPng(folder.file("picture"));
    signature.background = true;
    signature.backgroundPath = folder.file("picture");
    for (const int rotation : {0, 90, 180, 270}) {
        SCOPED_TRACE(rotation);
        const Drawing page = signedPage(rotation);
        // A quarter turn swaps the sides of the 400 by 500 page.
        EXPECT_EQ(page.width(), rotation % 180 == 0 ? 400 : 500);
        // The picture of 100 by 40 fills the field of 200 by 80 at twice its size, so its quarters
        // meet at x = 150, y = 140. Each of the four points lies 10 away from two edges of the
        // field, well within its quarter.
        EXPECT_TRUE(near(page.at(60, 170), {255, 0, 0}));
        EXPECT_TRUE(near(page.at(240, 170), {0, 255, 0}));
        EXPECT_TRUE(near(page.at(60, 110), {0, 0, 255}));
        EXPECT_TRUE(near(page.at(240, 110), paper)) << "transparent";
        // One point 5 units beyond each edge: left of 50, right of 250, below 100 and above 180.
        for (const auto& [x, y] : {std::pair(45, 170), {255, 170}, {60, 95}, {60, 185}}) {
            EXPECT_TRUE(near(page.at(x, y), paper)) << "outside at " << x << " " << y;
        }
    }
    signature.ignoreTransparency = true;
    // Without transparency the empty quarter hides the paper and is expected to be white, although
    // its pixels were stored as black with an alpha of zero.
    EXPECT_TRUE(near(signedPage().at(240, 110), {255, 255, 255}));
}

TEST_F(PdfAppearance, PicturesOfEveryColourSpace) {
    signature.background = true;
    // The number of bytes selects the colour space in jpeg(): one is grey, three are RGB and four
    // are CMYK. The four are inverted, so {0, 255, 255, 255} is full cyan with no other ink, drawn
    // as about {0, 174, 239}.
    const std::pair<std::vector<uint8_t>, Colour> cases[] = {
        {{100}, {100, 100, 100}}, {{200, 30, 90}, {200, 30, 90}}, {{0, 255, 255, 255}, {0, 174, 239}}};
    for (const auto& [colour, expected] : cases) {
        signature.backgroundPath = folder.write("picture.png.jpg", jpeg(colour));
        EXPECT_TRUE(near(signedPage().at(100, 150), expected));
    }

    FIBITMAP* palette = FreeImage_Allocate(8, 8, 8);
    // Palette entries are blue, green, red too, so this one is {220, 120, 20} as a Colour. The
    // pixels of a new bitmap are zero and therefore all use entry 0.
    FreeImage_GetPalette(palette)[0] = {20, 120, 220, 0};
    FreeImage_Save(FIF_PNG, palette, folder.file("palette").c_str());
    FreeImage_Unload(palette);
    signature.backgroundPath = folder.file("palette");
    EXPECT_TRUE(near(signedPage().at(100, 150), {220, 120, 20}));

    // The samples are 100 * 257 = 25700, which is 0x6464. Both bytes are 100, so the reduction to
    // 8 bits has to give 100.
    FIBITMAP* deepGrey = FreeImage_AllocateT(FIT_UINT16, 8, 8);
    for (unsigned y = 0; y < 8; ++y)
        std::fill_n(reinterpret_cast<WORD*>(FreeImage_GetScanLine(deepGrey, y)), 8, 100 * 257);
    FreeImage_Save(FIF_PNG, deepGrey, folder.file("grey").c_str());
    FreeImage_Unload(deepGrey);
    signature.backgroundPath = folder.file("grey");
    EXPECT_TRUE(near(signedPage().at(100, 150), {100, 100, 100}));

    // A grey of 2 bits that is transparent
    signature.backgroundPath = folder.write(
        "nothing",
        base64_decode("iVBORw0KGgoAAAANSUhEUgAAAAEAAAABAgAAAABwzoP0AAAAAnRSTlMAAQGU/a4AAAAKSURBVHic"
                      "Y3AAAABCAEEpN/TvAAAAAElFTkSuQmCC"));
    EXPECT_TRUE(near(signedPage().at(100, 150), paper));

    std::string deep = jpeg({100});
    // The frame marker has two bytes and the segment length two more, so the bits per sample are
    // at offset 4.
    deep[deep.find("\xFF\xC0") + 4] = 12;  // bits, which PDF doesn't have
    for (const std::string& file : {std::string("no picture"), deep}) {
        signature.backgroundPath = folder.write("none", file);
        // Relies on in.pdf, which the signedPage() calls above left in the folder.
        EXPECT_EQ(CPdfSign().SignPDFFile(folder.file("in.pdf"), signature), -1083);
    }
}

TEST_F(PdfAppearance, TextIsReadable) {
    // The name comes once as UTF-8 and once as Latin-1, and both have to be read back as "Müller".
    // Parentheses and backslashes delimit or escape in PDF strings, so they show whether the text
    // was escaped.
    FormfieldInfo_tag lines[] = {line("DOMAIN\\user (M\xC3\xBCller)"), line("M\xFCller\\"),
                                 line("a text that is much wider than its line and therefore cut off")};
    std::strcpy(lines[0].name, "Name");
    // The lines start at 50, 30 and 10 above the bottom of the field. The second one spans y from
    // 130 to 150 on the page, which is why the box is probed at 140.
    for (int i = 0; i < 3; ++i) lines[i].y = 50 - 20 * i;
    lines[1].fontFamily = 3;
    lines[1].boxFlag = 1;
    signature.lines = lines;
    signature.adobeLayers = true;
    const Drawing page = signedPage();
    EXPECT_TRUE(near(page.at(200, 140), {255, 255, 255})) << "the second line has a box";

    // pdftotext leaves annotations out, so the layers become the page's content.
    const std::string text = lab::run({"sh", "-c",
                                       "cd " + folder.file("") +
                                           " && qpdf --flatten-annotations=all out.pdf flat.pdf"
                                           " && pdftotext -layout flat.pdf -"})
                                 .text;
    for (const std::string expected :
         {"Name: DOMAIN\\user Müller", "Müller\\\n", "a text that is much wider"}) {
        EXPECT_NE(text.find(expected), text.npos) << expected << " in " << text;
    }
    // The end of the third line is wider than its 190 units and must not be in the page's text at
    // all.
    EXPECT_EQ(text.find("cut off"), text.npos);
}

TEST(PdfLayout, FieldsOnPages) {
    using Corner = CPdfHelper::Corner;
    const std::array a4{0, 0, 595, 842};
    struct Case {
        int rotation;
        Corner corner;
        int x, y;
        int width;
        std::optional<std::array<int, 4>> rect;
    };
    // For the field of 200 by 50, TopLeft with y = 60 starts at 842 - 60 = 782, and BottomRight
    // with x = 210 at 595 - 210 = 385. Percentages take 50 % of 595 and 842, cut to 297 and 421.
    // On a page turned by 90 the seen height runs along x, so the field begins at 595 - 20 - 50 =
    // 525. At 180 the first corner is the larger one, and 450 counts as 90.
    const Case cases[] = {
        {0, Corner::BottomLeft, 10, 20, 200, {{10, 20, 210, 70}}},
        {0, Corner::TopRight, 10, 20, 200, {}},  // would leave the page
        {0, Corner::TopLeft, 10, 60, 200, {{10, 782, 210, 832}}},
        {0, Corner::BottomRight, 210, 20, 200, {{385, 20, 585, 70}}},
        {0, Corner::Percentages, 50, 50, 200, {{297, 421, 497, 471}}},
        {90, Corner::BottomLeft, 10, 20, 200, {{525, 10, 575, 210}}},
        {450, Corner::BottomLeft, 10, 20, 200, {{525, 10, 575, 210}}},
        {180, Corner::BottomLeft, 10, 20, 200, {{585, 822, 385, 772}}},
        {270, Corner::BottomLeft, 10, 20, 200, {{20, 632, 70, 832}}},
        {0, Corner::BottomLeft, 10, 20, 600, {}},  // fits only on the turned page
        {90, Corner::BottomLeft, 10, 20, 600, {{525, 10, 575, 610}}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(CPdfHelper::GetFieldPos(c.rotation, a4, c.corner, c.x, c.y, {0, 0, c.width, 50}), c.rect);
    }
    // The field's own offset is added to the percentages: 59 + 30 = 89 and 84 + 40 = 124, then the
    // size of 100 by 20.
    EXPECT_EQ(CPdfHelper::GetFieldPos(0, a4, Corner::Percentages, 10, 10, {30, 40, 100, 20}),
              (std::array{89, 124, 189, 144}));
}

TEST(PdfLayout, FieldsThatNobodyWouldSee) {
    using Corner = CPdfHelper::Corner;
    // moved is A4 with its origin at 1000, 2000, and window is a cut-out of the page. Positions
    // count from the corner of what is shown: 10, 20 becomes 1010, 2020 in the one and 110, 220 in
    // the other.
    const std::array a4{0, 0, 595, 842}, moved{1000, 2000, 1595, 2842}, window{100, 200, 400, 600};
    const struct {
        int rotation;
        std::array<int, 4> page, shown;
        int x;
        std::optional<std::array<int, 4>> rect;
    } cases[] = {
        {0, moved, moved, 10, {{1010, 2020, 1210, 2070}}},
        {90, moved, moved, 10, {{1525, 2010, 1575, 2210}}},
        {180, moved, moved, 10, {{1585, 2822, 1385, 2772}}},
        {0, a4, window, 10, {{110, 220, 310, 270}}},
        {0, {-300, -400, 300, 400}, {-300, -400, 300, 400}, 10, {{10, 20, 210, 70}}},  // seen as it is
        {0, a4, {100, 200, 250, 600}, 10, {}},  // too wide for what is shown
    };
    for (const auto& c : cases) {
        EXPECT_EQ(CPdfHelper::GetShownFieldPos(c.rotation, c.page, c.shown, Corner::BottomLeft, c.x, 20,
                                               {0, 0, 200, 50}),
                  c.rect);
    }
}

TEST(PdfLayout, DrawingInTheMiddle) {
    const auto place = [](int width, int height, int margin) {
        const auto p = CPdfHelper::GetCenteredIconStartPos(width, height, margin);
        return std::tuple(p.scale, p.x, p.y);
    };
    // The expected scale is 100 over the longer side, and the offset half the difference of the
    // sides plus the margin: 200 by 56 with a margin of 3 gives 0.5 and (200 - 56) / 2 + 3 = 75. A
    // side of zero gives zeros.
    EXPECT_EQ(place(200, 50, 0), std::tuple(0.5, 75, 0));
    EXPECT_EQ(place(50, 200, 0), std::tuple(0.5, 0, 75));
    EXPECT_EQ(place(200, 56, 3), std::tuple(0.5, 75, 3));
    EXPECT_EQ(place(0, 10, 0), std::tuple(0.0, 0, 0));
}

TEST(PdfLayout, TextWidths) {
    // Widths are in thousandths of the font size: in Helvetica "Hallo" is 722 + 556 + 222 + 222 +
    // 556 = 2278.
    const std::tuple<const char*, const char*, int> cases[] = {
        {"Helv", "Hallo", 2278},
        {"Courier", "abc", 1800},
        {"Times", "", 0},
        {"Helv", "\xFC", 556},
        {"ArialMT", "\xFC", 750},
        {"TimesBold", "W", 1000},
        {"TimesOblique", "m", 722},
        {"TimesBoldOblique", "A\xFC", 1223},
        {"HelvBoldOblique", "i", 278},
    };
    for (const auto& [font, text, width] : cases) {
        EXPECT_EQ(CPdfHelper::StrWidthPDFFont(font, text), width) << font << " " << text;
    }
}

TEST(Jpeg, HeaderBeforeTheData) {
    const std::string file = jpeg({1, 2, 3});
    const auto header = ScanJPEGFileHead(file);
    ASSERT_TRUE(header);
    EXPECT_EQ(std::tuple(header->width, header->height, header->components), std::tuple(16, 16, 3));
    // Marker, length, bits, height, width and the number of components take 10 bytes. Any shorter
    // beginning lacks part of them and must be refused, without reading past its end.
    for (size_t length = 0; length < file.find("\xFF\xC0") + 10; ++length) {
        EXPECT_FALSE(ScanJPEGFileHead(file.substr(0, length))) << length;
    }
    // Another format, a scan without a frame before it, a segment length below the 2 bytes of the
    // length itself, and a byte that is no marker where one is due. The explicit sizes keep the
    // zero bytes in the strings.
    const std::string broken[] = {"GIF89a", "\xFF\xD8\xFF\xDA\1\1", std::string("\xFF\xD8\xFF\xE0\0\1", 6),
                                  std::string("\xFF\xD8\xFF\xE0\0\2x", 7)};
    for (const auto& text : broken) EXPECT_FALSE(ScanJPEGFileHead(text));
}
