/*
 * Converts pictures and texts to PDF and looks at the results through other programs: pdftoppm for
 * colours, pdftotext for text, pdfimages for the pictures inside. The Converter fixture gives each
 * test its own folder and the usual path from content to a checked PDF. Most TIFF inputs are made
 * with libtiff by addTags() and addPage(), some then altered byte by byte to get files the library
 * wouldn't write. The expected sizes rest on 300 dots per inch, so 300 pixels are 72 points.
 */
#include <gtest/gtest.h>
#include <tiffio.h>

#include <algorithm>
#include <ctime>

#include "pdf/PdfConverter.h"
#include "platform/Http.h"
#include "tests/lab/Lab.h"
#include "tests/pdf/Pictures.h"
#include "tests/pdf/Samples.h"

namespace {
using samples::Drawing, samples::near;

class Converter : public testing::Test {
protected:
    // Writes the content under a name whose ending matters to the converter, and returns the path
    // of the PDF. That path is the same for each call, so a result has to be examined before the
    // next conversion replaces it.
    std::string convert(const std::string& name, std::string_view content) {
        const std::string pdf = folder.file("out.pdf");
        EXPECT_EQ(convert_image_to_pdf(folder.write(name, content), pdf), 0);
        EXPECT_TRUE(lab::pdfSound(pdf));
        return pdf;
    }
    // The text of each page, as another program reads it.
    std::vector<std::string> pages(const std::string& pdf) {
        std::istringstream text(lab::run({"pdftotext", "-layout", pdf, "-"}).text);
        std::vector<std::string> result;
        // pdftotext ends each page with a form feed. Splitting there gives one entry a page, an
        // empty one for a page without text, and none after the last form feed.
        for (std::string page; std::getline(text, page, '\f');) result.push_back(page);
        return result;
    }

    samples::Folder folder;
};

std::string lines(int count, const std::string& line = "line\n") {
    std::string text;
    while (count-- > 0) text += line;
    return text;
}

// The defaults give an RGB page of 72 by 48 points in a single strip. A tile other than 0 is the
// side of square tiles, which replace the strip.
struct TiffPage {
    int width = 300, height = 200, samples = 3, bits = 8;
    int orientation = ORIENTATION_TOPLEFT, compression = COMPRESSION_NONE;
    uint16_t last = EXTRASAMPLE_UNASSALPHA;  // of 2 or 4 samples
    int tile = 0, order = FILLORDER_MSB2LSB;
};

void addTags(TIFF* file, const TiffPage& page) {
    const std::pair<uint32_t, int> tags[] = {
        {TIFFTAG_IMAGEWIDTH, page.width},
        {TIFFTAG_IMAGELENGTH, page.height},
        {page.tile ? TIFFTAG_TILEWIDTH : TIFFTAG_ROWSPERSTRIP, page.tile ? page.tile : page.height},
        {TIFFTAG_SAMPLESPERPIXEL, page.samples},
        {TIFFTAG_BITSPERSAMPLE, page.bits},
        {TIFFTAG_ORIENTATION, page.orientation},
        {TIFFTAG_COMPRESSION, page.compression},
        {TIFFTAG_PHOTOMETRIC, page.samples < 3 ? PHOTOMETRIC_MINISBLACK : PHOTOMETRIC_RGB},
        {TIFFTAG_FILLORDER, page.order},
        {TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG},
    };
    for (const auto& [tag, value] : tags) TIFFSetField(file, tag, value);
    if (page.tile) TIFFSetField(file, TIFFTAG_TILELENGTH, page.tile);
    // An even number of samples means one more than grey or RGB needs. The tag says what that last
    // one is; libtiff takes a count and a pointer to 16-bit values for it.
    if (page.samples % 2 == 0) TIFFSetField(file, TIFFTAG_EXTRASAMPLES, 1, &page.last);
}

// sample(x, y, number) is 0 to 255.
template <class Sample>
void addPage(TIFF* file, const TiffPage& page, Sample sample) {
    addTags(file, page);
    const int width = page.tile ? page.tile : page.width, height = page.tile ? page.tile : page.height;
    // The division must leave no rest, so pages of one bit need a width that is a multiple of 8:
    // 304 pixels give 38 bytes.
    const size_t rowSize = width * page.samples * page.bits / 8;
    for (int top = 0, number = 0; top < page.height; top += height) {
        // Tiles are numbered from left to right and then downwards, the order in which libtiff
        // counts them. Without tiles the loops run once, with the whole page as strip 0.
        for (int left = 0; left < page.width; left += width, ++number) {
            // Tiles at the edge are written whole even where they reach beyond the page: with a
            // side of 208 and a width of 300, the second covers x from 208 to 415. So sample() may
            // be asked about points outside the page.
            std::vector<uint8_t> rows(rowSize * height);
            for (int y = 0; y < height; ++y) {
                uint8_t* const row = &rows[rowSize * y];
                for (int i = 0; i < width * page.samples; ++i) {
                    const int value = sample(left + i / page.samples, top + y, i % page.samples);
                    // With one bit the top bit of the value is placed from the left, so 128 and
                    // more set it. With 8 bits the index is i. With 16 bits it is 2 * i + 1, the
                    // high byte on a little-endian machine, and the low byte stays 0.
                    page.bits == 1 ? row[i / 8] |= (value >> 7) << (7 - i % 8)
                                   : row[(i + 1) * page.bits / 8 - 1] = value;
                }
            }
            page.tile ? TIFFWriteEncodedTile(file, number, rows.data(), rows.size())
                      : TIFFWriteEncodedStrip(file, number, rows.data(), rows.size());
        }
    }
    // Ends the page. The next one starts without tags, so each page needs its own call of
    // addTags().
    TIFFWriteDirectory(file);
}

// Pages with the upper half in a colour and the lower half white.
std::string makeTiff(const std::string& path, const std::vector<std::array<uint8_t, 3>>& pages) {
    TIFF* file = TIFFOpen(path.c_str(), "w");
    for (const auto& colour : pages) {
        // The page has 200 rows, so the border is at 24 points.
        addPage(file, {}, [&](int, int y, int sample) { return y < 100 ? colour[sample] : 255; });
    }
    TIFFClose(file);
    return samples::read(path);
}
}

TEST_F(Converter, Jpeg) {
    const std::string rgb = samples::jpeg({200, 30, 60});
    const std::string pdf = convert("PHOTO.JPG", rgb);
    // The JPEG has to be in the PDF byte for byte, which shows that it was not compressed a second
    // time.
    EXPECT_NE(samples::read(pdf).find(rgb), std::string::npos);
    // 16 pixels at 300 dots per inch are 16 * 72 / 300 = 3.84 points.
    EXPECT_NE(samples::read(pdf).find("/MediaBox [0 0 3.84 3.84]"), std::string::npos);
    EXPECT_TRUE(near(Drawing(pdf).at(1, 1), {200, 30, 60}));
    EXPECT_TRUE(near(Drawing(convert("grey.jpeg", samples::jpeg({90}))).at(1, 1), {90, 90, 90}));
    // Yellow
    EXPECT_TRUE(
        near(Drawing(convert("cmyk.jpg", samples::jpeg({255, 255, 0, 255}))).at(1, 1), {255, 242, 0}));
    // PDF has neither 12 bits nor pictures without loss.
    const size_t frame = rgb.find("\xFF\xC0");
    // Behind the frame marker come two bytes of length and then the bits, hence offset 4. The
    // marker's second byte names the kind of frame, and C3 is the lossless one.
    for (const auto& [at, value] : {std::pair(frame + 4, '\x0C'), {frame + 1, '\xC3'}}) {
        std::string other = rgb;
        other[at] = value;
        EXPECT_EQ(convert_image_to_pdf(folder.write("other.jpg", other), folder.file("other.pdf")), 3);
    }
}

TEST_F(Converter, Tiff) {
    const std::string file = makeTiff(folder.file("made"), {{200, 30, 60}, {0, 0, 255}, {0, 255, 0}});
    const std::string pdf = convert("scan.TIF", file);
    const Drawing page(pdf);
    EXPECT_EQ(page.width(), 72);
    EXPECT_EQ(page.height(), 48);
    EXPECT_TRUE(near(page.at(36, 40), {200, 30, 60}));
    EXPECT_TRUE(near(page.at(36, 8), {255, 255, 255}));
    const std::string images = lab::run({"pdfimages", "-list", pdf}).text;
    // pdfimages prints two lines of heading and one for each picture: 2 + 3 = 5.
    EXPECT_EQ(std::ranges::count(images, '\n'), 5) << images;
    // A document that lacks its end must not look like a whole one.
    const std::string cut = folder.write("cut.tif", file.substr(0, file.size() / 2));
    // Half of the file is missing, so the conversion has to fail as a whole and leave no file with
    // just the first pages.
    EXPECT_EQ(convert_image_to_pdf(cut, folder.file("cut.pdf")), -601);
    EXPECT_FALSE(std::filesystem::exists(folder.file("cut.pdf")));
}

// How scanners and fax machines lay their pages.
TEST_F(Converter, TiffOfEveryOrientation) {
    // Where the first pixel of the first row is seen, and the end of that row.
    const struct {
        // The entries follow the TIFF orientations 1 to 8. The sixth, {1, 0, 1}, says that the
        // first row starts at the upper right and runs down the right side.
        bool right, bottom, isTurned;
    } corners[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0, 0, 1}, {1, 0, 1}, {1, 1, 1}, {0, 1, 1}};
    for (int i = 0; i < 8; ++i) {
        SCOPED_TRACE(i + 1);
        TIFF* file = TIFFOpen(folder.file("turned.tif").c_str(), "w");
        // Red where the row begins, green where it ends; what is transparent lies below.
        addPage(file, {.samples = 4, .orientation = i + 1}, [](int x, int y, int sample) {
            // The row is red up to pixel 100, blue up to 200 and green from there on. Below row 50
            // all samples are 0, alpha included, so black would appear there if transparency were
            // ignored.
            const int shown = x < 100 ? 0 : x < 200 ? 2 : 1;
            return y < 50 && (sample == 3 || sample == shown) ? 255 : 0;
        });
        TIFFClose(file);
        ASSERT_EQ(convert_image_to_pdf(folder.file("turned.tif"), folder.file("out.pdf")), 0);
        const Drawing page(folder.file("out.pdf"));
        const auto [right, bottom, isTurned] = corners[i];
        const int width = isTurned ? 48 : 72, height = isTurned ? 72 : 48;
        EXPECT_EQ(std::pair(page.width(), page.height()), std::pair(width, height));
        // From the corner where the picture begins
        const auto at = [&](int x, int y) {
            // On turned pages a row of the file runs down the page, so the distance along the row
            // becomes the vertical one.
            if (isTurned) std::swap(x, y);
            // Drawing counts y from the bottom. A picture that begins there uses y as it is, the
            // others count down from the top.
            return page.at(right ? width - 1 - x : x, bottom ? y : height - 1 - y);
        };
        EXPECT_TRUE(near(at(4, 4), {255, 0, 0}));
        // 68 points along the row are about pixel 283, in the green third; 40 points across the
        // rows, as in the next check, are about row 167, in the transparent part.
        EXPECT_TRUE(near(at(68, 4), {0, 255, 0}));
        EXPECT_TRUE(near(at(4, 40), {255, 255, 255}));
    }
}

TEST_F(Converter, TiffWithAnUnnamedFourthSample) {
    TIFF* file = TIFFOpen(folder.file("scan.tif").c_str(), "w");
    // The fourth sample is 0 throughout. Taken for alpha it would make the page invisible, so the
    // red expected below shows that an unspecified sample is ignored.
    addPage(file, {.samples = 4, .last = EXTRASAMPLE_UNSPECIFIED},
            [](int, int, int sample) { return sample == 0 ? 200 : 0; });
    TIFFClose(file);
    ASSERT_EQ(convert_image_to_pdf(folder.file("scan.tif"), folder.file("out.pdf")), 0);
    EXPECT_TRUE(near(Drawing(folder.file("out.pdf")).at(36, 24), {200, 0, 0}));
}

TEST_F(Converter, TiffsOfRareKinds) {
    const std::string in = folder.file("rare.tif"), out = folder.file("out.pdf"),
                      last = folder.file("last.pdf");
    // Together these cover reversed bit order, 16 bits, tiles, grey with alpha, and JBIG. A side
    // of 208 puts the edge at pixel 250 into the second tile, so misplaced tiles would show.
    const TiffPage kinds[] = {
        {.samples = 1, .compression = COMPRESSION_LZW, .order = FILLORDER_LSB2MSB},
        {.samples = 1, .bits = 16, .tile = 208},
        {.samples = 2, .tile = 208},
        {.width = 304, .samples = 1, .bits = 1, .compression = COMPRESSION_JBIG},
    };
    for (const TiffPage& kind : kinds) {
        SCOPED_TRACE(&kind - kinds);
        TIFF* file = TIFFOpen(in.c_str(), "w");
        // A small page of another kind comes first, so nothing that was set up for it may be kept
        // for the page under test.
        addPage(file, {.width = 8, .height = 8, .samples = 1}, [](int, int, int) { return 0; });
        addPage(file, kind, [](int x, int, int sample) { return sample == 1 || x >= 250 ? 255 : 0; });
        TIFFClose(file);
        ASSERT_EQ(convert_image_to_pdf(in, out), 0);
        // Drawing shows only the first page, so qpdf takes out the last one, which it calls z.
        ASSERT_EQ(lab::run({"qpdf", out, "--pages", ".", "z", "--", last}).code, 0);
        const Drawing page(last);
        // The edge at pixel 250 is at 60 points. Probing both sides of it at many heights also
        // finds damage that affects only some rows.
        for (int y = 2; y < 48; y += 5) {
            EXPECT_TRUE(near(page.at(57, y), {0, 0, 0})) << y;
            EXPECT_TRUE(near(page.at(64, y), {255, 255, 255})) << y;
        }
    }
}

TEST_F(Converter, JbigFaxWithItsLengthAtTheEnd) {
    using namespace std::string_literals;
    const std::string in = folder.file("fax.tif"), out = folder.file("out.pdf");
    const TiffPage page{
        .width = 304, .samples = 1, .bits = 1, .compression = COMPRESSION_JBIG, .order = FILLORDER_LSB2MSB};
    TIFF* fax = TIFFOpen(in.c_str(), "w");
    addPage(fax, page, [](int x, int, int) { return x < 150 ? 0 : 255; });
    TIFFClose(fax);
    fax = TIFFOpen(in.c_str(), "r");
    std::string data(TIFFGetStrileByteCount(fax, 0), '\0');
    // Reading and writing the raw strip goes around the codec, so the compressed data can be
    // changed in between.
    TIFFReadRawStrip(fax, 0, data.data(), data.size());
    TIFFClose(fax);
    // Bytes 8 to 11 of the JBIG header hold the height; all ones stand for one not yet known. The
    // marker FF 05 at the end then gives the true height, 0xC8 = 200. The suffix s keeps the zero
    // bytes of the literal.
    data = data.replace(8, 4, "\xFF\xFF\xFF\xFF") + "\xFF\x05\0\0\0\xC8"s;
    fax = TIFFOpen(in.c_str(), "w");
    addTags(fax, page);
    TIFFWriteRawStrip(fax, 0, data.data(), data.size());
    TIFFClose(fax);
    ASSERT_EQ(convert_image_to_pdf(in, out), 0);
    EXPECT_TRUE(near(Drawing(out).at(20, 24), {0, 0, 0}));
    EXPECT_TRUE(near(Drawing(out).at(60, 24), {255, 255, 255}));
}

TEST_F(Converter, TiffWithOldStyleJpeg) {
    const std::string in = folder.file("old.tif"), out = folder.file("out.pdf");
    std::string picture = samples::jpeg({200});
    // The l asks for a little-endian file, which the byte pattern searched for below depends on.
    TIFF* made = TIFFOpen(in.c_str(), "wl");
    addTags(made, {.width = 16, .height = 16, .samples = 1});
    // The strip is a complete JPEG file, stored as it is under tags that so far say it is
    // uncompressed.
    TIFFWriteRawStrip(made, 0, picture.data(), picture.size());
    TIFFClose(made);
    // The library reads this kind only.
    std::string file = samples::read(in);
    // The directory entry of the compression: tag 0x0103, type 3 for a 16-bit number, and a count
    // of 1. The value follows directly, and its low byte is replaced.
    const std::string_view compression("\x03\x01\x03\0\x01\0\0\0", 8);
    file[file.find(compression) + compression.size()] = COMPRESSION_OJPEG;
    ASSERT_EQ(convert_image_to_pdf(folder.write("old.tif", file), out), 0);
    EXPECT_TRUE(near(Drawing(out).at(1, 1), {200, 200, 200}));
}

// Too large to be unpacked at once, and upside down.
TEST_F(Converter, LargeTiff) {
    const std::string in = folder.file("plan.tif"), out = folder.file("out.pdf");
    constexpr int height = 14'000;
    TIFF* file = TIFFOpen(in.c_str(), "w");
    addPage(file,
            {.width = 3'200,
             .height = height,
             .samples = 1,
             .bits = 1,
             .orientation = ORIENTATION_BOTLEFT,
             .compression = COMPRESSION_CCITTFAX4},
            [](int x, int y, int) { return y < height / 4 && x < 1'600 ? 0 : 255; });
    TIFFClose(file);
    ASSERT_EQ(convert_image_to_pdf(in, out), 0);
    EXPECT_TRUE(lab::pdfSound(out));
    const Drawing page(out);
    EXPECT_EQ(std::pair(page.width(), page.height()), std::pair(768, 3'360));
    // The first 3500 rows are black on their left half. The file starts with the bottom row, so
    // they end up at the bottom, up to 3500 * 72 / 300 = 840 points, and reach to 1600 * 72 / 300
    // = 384 points on the right. The four points lie close to these borders.
    EXPECT_TRUE(near(page.at(380, 10), {0, 0, 0}));
    EXPECT_TRUE(near(page.at(380, 830), {0, 0, 0}));
    EXPECT_TRUE(near(page.at(390, 830), {255, 255, 255}));
    EXPECT_TRUE(near(page.at(380, 850), {255, 255, 255}));

    // The callback asks to stop from the start, so the conversion has to return 4 and leave no
    // partial output.
    const platform::EndRequestsWhen stopped([] { return true; });
    EXPECT_EQ(convert_image_to_pdf(in, folder.file("stopped.pdf")), 4);
    EXPECT_FALSE(std::filesystem::exists(folder.file("stopped.pdf")));
}

// 7 KB that stand for ten gigabytes of samples.
TEST_F(Converter, WhitePagesOfAnySize) {
    const std::string in = folder.file("white.tif"), out = folder.file("out.pdf");
    constexpr int side = 60'000;
    TIFF* file = TIFFOpen(in.c_str(), "w");
    addTags(file,
            {.width = side, .height = side, .samples = 1, .bits = 1, .compression = COMPRESSION_CCITTFAX4});
    // Set bits are white here, as the pages of one sample are tagged MINISBLACK. The side is a
    // multiple of 8, so a row has exactly 7500 bytes.
    std::string row(side / 8, '\xFF');
    for (int y = 0; y < side; ++y) TIFFWriteScanline(file, row.data(), y);
    TIFFClose(file);
    // std::clock counts the processor time of this process, so waiting for the disk doesn't use up
    // the ten seconds. The division drops fractions.
    const std::clock_t begin = std::clock();
    EXPECT_EQ(convert_image_to_pdf(in, out), 0);
    EXPECT_LT((std::clock() - begin) / CLOCKS_PER_SEC, 10);
    EXPECT_LT(std::filesystem::file_size(out), 20'000'000);
}

// Backs of sheets, with the dust of the scanner
TEST_F(Converter, BlankPagesOfDuplexScans) {
    const std::string in = folder.file("backs.tif"), out = folder.file("out.pdf");
    constexpr int pages = 120, width = 4'960, height = 7'016;
    TIFF* file = TIFFOpen(in.c_str(), "w");
    for (int page = 0; page < pages; ++page) {
        // TIFFWriteDirectory has ended the page before, so the tags are set anew for each one.
        addTags(file, {.width = width,
                       .height = height,
                       .samples = 1,
                       .bits = 1,
                       .compression = COMPRESSION_CCITTFAX4});
        for (int y = 0; y < height; ++y) {
            std::string row(width / 8, '\xFF');
            // 0x3F clears the two leftmost bits, which makes two black pixels in every twentieth
            // row. Their place depends on row and page: row 40 of page 3 has them in byte 283. So
            // no page is entirely white, and the pages differ.
            if (y % 20 == 0) row[(y * 7 + page) % row.size()] = '\x3F';
            TIFFWriteScanline(file, row.data(), y);
        }
        TIFFWriteDirectory(file);
    }
    TIFFClose(file);
    // Less than 1 MB stands for 120 * 4960 * 7016 / 8 bytes, about 522 MB of rows. The limit on
    // the time below is therefore about what is unpacked, not about the size of the file.
    EXPECT_LT(std::filesystem::file_size(in), 1'000'000);
    const std::clock_t begin = std::clock();
    EXPECT_EQ(convert_image_to_pdf(in, out), 0);
    EXPECT_LT((std::clock() - begin) / CLOCKS_PER_SEC, 10);
}

TEST_F(Converter, DisturbedPages) {
    const std::string in = folder.file("fax.tif"), out = folder.file("out.pdf");
    // Writes the same picture with the given compression to the path in and returns its bytes, so
    // it also replaces what was there before.
    const auto make = [&](int compression) {
        TIFF* file = TIFFOpen(in.c_str(), "w");
        // Bars that lean over
        addPage(file, {.width = 400, .height = 400, .samples = 1, .bits = 1, .compression = compression},
                [](int x, int y, int) { return (8 * x + y / 8) / 64 % 2 ? 255 : 0; });
        TIFFClose(file);
        return samples::read(in);
    };
    const std::string fax = make(COMPRESSION_CCITTFAX3);
    ASSERT_EQ(convert_image_to_pdf(in, out), 0);
    // The page is 96 points high, so y = 90 is near the top. The damage starts a third into the
    // file, and what was decoded before it must stay exactly the same, hence no near() below.
    const auto top = Drawing(out).at(10, 90);
    for (size_t at = fax.size() / 3; at < fax.size() / 2; at += 150) {
        std::string disturbed = fax;
        for (int i = 0; i < 4; ++i) disturbed[at + i] ^= 0x5A;
        folder.write("fax.tif", disturbed);
        // Four spoilt bytes in the fax data must not make the conversion fail, wherever in this
        // range they lie.
        EXPECT_EQ(convert_image_to_pdf(in, out), 0) << at;
        EXPECT_EQ(Drawing(out).at(10, 90), top);
    }

    std::string unreadable = make(COMPRESSION_LZW);
    // The first 8 bytes are the TIFF header and stay, so the file is still recognised. The spoilt
    // LZW data can't be decoded, and unlike the fax it has to be refused.
    std::fill_n(unreadable.begin() + 8, unreadable.size() / 2, '\x5A');
    folder.write("fax.tif", unreadable);
    EXPECT_EQ(convert_image_to_pdf(in, out), -601);
}

TEST_F(Converter, TextKeepsItsCharacters) {
    const std::string text =
        "C:\\new\\(a)b)\\\n  B\xC3\xBC"
        "cher f\xC3\xBCr 5 \xE2\x82\xAC\n";
    // Comparing the whole vector also checks that there is just one page. The parentheses and
    // backslashes test the escaping, the two leading spaces the layout.
    EXPECT_EQ(pages(convert("utf8.txt", text)), std::vector{text});
    // In code page 850 the bytes 9A, 94 and E1 are Ü, ö and ß. The literal is split because the b
    // and e that follow would be read as further hex digits. The line end of two characters must
    // become one.
    EXPECT_EQ(pages(convert("dos.txt",
                            "\x9A"
                            "bergr\x94\xE1"
                            "e\r\n"))[0],
              "\xC3\x9C"
              "bergr\xC3\xB6\xC3\x9F"
              "e\n");
}

TEST_F(Converter, TextsOfEveryKind) {
    // The tab fills up to column 8, which is one space after seven characters. A lone carriage
    // return ends a line, as does the pair with a line feed, and the last line needs no end of its
    // own.
    EXPECT_EQ(pages(convert("tabs.txt", "1234567\t1,50\rmac\r\n\r\nend"))[0], "1234567 1,50\nmac\n\nend\n");
    // Nothing in such a file names its encoding, and the same byte differs between them: 94 is ö
    // in code page 850, as in the test above, but a closing quotation mark in Windows-1252. The
    // cases vary the neighbours of these bytes, the one thing left to decide by.
    const std::pair<const char*, const char*> encodings[] = {
        {"\x84M\xFCller\x93 \x96 \xE1", "„Müller“ – á"},
        {"\x84Karl\x93", "„Karl“"},
        {"\x94net\x94 5 \x80", "”net” 5 €"},
        {"\x84net\x94 \x96 5", "„net” – 5"},
        {"\x84\xE0 la carte\x94", "„à la carte”"},
        // Code page 850, of which only the German letters are known
        {"M\x81ller, 20 \xF8", "Müller, 20 ø"},
    };
    for (const auto& [bytes, text] : encodings)
        EXPECT_EQ(pages(convert("dos-or-windows.txt", bytes))[0], std::string(text) + "\n");
    using namespace std::string_literals;
    // The byte order mark FF FE announces UTF-16 with the low byte first, so AC 20 is U+20AC, the
    // euro sign. FE FF in the next case reverses the pairs. The suffix s keeps the zero bytes in
    // the literal.
    EXPECT_EQ(pages(convert("little.txt", "\xFF\xFE\xFC\0 \0\xAC\x20\n\0"s))[0], "ü €\n");
    EXPECT_EQ(pages(convert("big.txt", "\xFE\xFF\0\xFC\0 \x20\xAC\0\n"s))[0], "ü €\n");
}

TEST_F(Converter, TextIsBrokenIntoLinesAndPages) {
    const std::string digits = lines(20, "0123456789");
    // A line holds 80 characters. The 200 digits have no space to break at, so they are cut into
    // 80, 80 and 40.
    EXPECT_EQ(pages(convert("long.txt", digits))[0],
              digits.substr(0, 80) + "\n" + digits.substr(0, 80) + "\n" + digits.substr(0, 40) + "\n");
    // Eight words of ten characters fill a line. The space at the break disappears, so the eighth
    // word ends the line without one and two words are left.
    EXPECT_EQ(pages(convert("words.txt", lines(10, "ninechars ")))[0],
              lines(7, "ninechars ") + "ninechars\nninechars ninechars\n");
    // A line of exactly 80 characters followed by a line end must not cause an empty line.
    EXPECT_EQ(pages(convert("width.txt", digits.substr(0, 80) + "\nnext"))[0],
              digits.substr(0, 80) + "\nnext\n");

    // Gives the number of printed lines on each page, counted by their line ends.
    const auto count = [&](const std::string& text) {
        std::vector<long> result;
        for (const auto& page : pages(convert("pages.txt", text)))
            result.push_back(std::ranges::count(page, '\n'));
        return result;
    };
    EXPECT_EQ(count(lines(54)), (std::vector<long>{54}));
    // After 55 lines of the text a new page begins, even if nothing follows, so the second one is
    // empty.
    EXPECT_EQ(count(lines(55)), (std::vector<long>{55, 0}));
    EXPECT_EQ(count(lines(54) + digits), (std::vector<long>{57, 0}));
    // The last line has 800 characters and takes ten rows. Eight of them still fit, up to 62 on
    // the page, and two go on to the next.
    EXPECT_EQ(count(lines(54) + lines(4, digits)), (std::vector<long>{62, 2}));
}

TEST_F(Converter, RefusalsLeaveNoOutput) {
    const std::string out = folder.file("out.pdf");
    EXPECT_EQ(convert_image_to_pdf(folder.file("none.txt"), out), 1);
    for (const std::string name : {"letter", "letter.doc", "no-frame.jpg"}) {
        // The bytes are just the start and end markers of a JPEG. The first two names have no
        // ending that is converted, the third has one but no frame inside; each is refused with 3.
        EXPECT_EQ(convert_image_to_pdf(folder.write(name, "\xFF\xD8\xFF\xD9"), out), 3) << name;
    }
    // Two letters of a TIFF header are treated like damaged data, with the same code as the cut
    // file above.
    EXPECT_EQ(convert_image_to_pdf(folder.write("none.tiff", "II"), out), -601);
    EXPECT_FALSE(std::filesystem::exists(out));
    // The folder "none" doesn't exist, so here it is the output that can't be written, which has a
    // code of its own.
    EXPECT_EQ(convert_image_to_pdf(folder.write("a.txt", "a"), folder.file("none/out.pdf")), 2);
}
