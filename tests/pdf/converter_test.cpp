#include <gtest/gtest.h>
#include <tiffio.h>

#include <algorithm>

#include "pdf/PdfConverter.h"
#include "tests/lab/Lab.h"
#include "tests/pdf/Pictures.h"
#include "tests/pdf/Samples.h"

namespace {
using samples::Drawing, samples::near;

class Converter : public testing::Test {
protected:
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

// Pages of 300 by 200 pixels, the upper half in a colour and the lower half white.
std::string makeTiff(const std::string& path, const std::vector<std::array<uint8_t, 3>>& pages) {
    TIFF* file = TIFFOpen(path.c_str(), "w");
    for (const auto& colour : pages) {
        TIFFSetField(file, TIFFTAG_IMAGEWIDTH, 300);
        TIFFSetField(file, TIFFTAG_IMAGELENGTH, 200);
        TIFFSetField(file, TIFFTAG_SAMPLESPERPIXEL, 3);
        TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 8);
        TIFFSetField(file, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB);
        TIFFSetField(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
        for (uint32_t y = 0; y < 200; ++y) {
            std::vector<uint8_t> row(900, 255);
            for (size_t i = 0; y < 100 && i < row.size(); ++i) row[i] = colour[i % 3];
            TIFFWriteScanline(file, row.data(), y);
        }
        TIFFWriteDirectory(file);
    }
    TIFFClose(file);
    return samples::read(path);
}
}

TEST_F(Converter, Jpeg) {
    const std::string rgb = samples::jpeg({200, 30, 60});
    const std::string pdf = convert("PHOTO.JPG", rgb);
    EXPECT_NE(samples::read(pdf).find(rgb), std::string::npos);
    EXPECT_NE(samples::read(pdf).find("/MediaBox [0 0 3.84 3.84]"), std::string::npos);
    EXPECT_TRUE(near(Drawing(pdf).at(1, 1), {200, 30, 60}));
    EXPECT_TRUE(near(Drawing(convert("grey.jpeg", samples::jpeg({90}))).at(1, 1), {90, 90, 90}));
    // Yellow
    EXPECT_TRUE(
        near(Drawing(convert("cmyk.jpg", samples::jpeg({255, 255, 0, 255}))).at(1, 1), {255, 242, 0}));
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
    EXPECT_EQ(std::ranges::count(images, '\n'), 5) << images;
    // A document that lacks its end must not look like a whole one.
    const std::string cut = folder.write("cut.tif", file.substr(0, file.size() / 2));
    EXPECT_EQ(convert_image_to_pdf(cut, folder.file("cut.pdf")), -601);
    EXPECT_FALSE(std::filesystem::exists(folder.file("cut.pdf")));
}

TEST_F(Converter, TextKeepsItsCharacters) {
    const std::string text =
        "C:\\new\\(a)b)\\\n  B\xC3\xBC"
        "cher f\xC3\xBCr 5 \xE2\x82\xAC\n";
    EXPECT_EQ(pages(convert("utf8.txt", text)), std::vector{text});
    EXPECT_EQ(pages(convert("dos.txt",
                            "\x9A"
                            "bergr\x94\xE1"
                            "e\r\n"))[0],
              "\xC3\x9C"
              "bergr\xC3\xB6\xC3\x9F"
              "e\n");
}

TEST_F(Converter, TextIsBrokenIntoLinesAndPages) {
    const std::string digits = lines(20, "0123456789");
    EXPECT_EQ(pages(convert("long.txt", digits))[0],
              digits.substr(0, 80) + "\n" + digits.substr(0, 80) + "\n" + digits.substr(0, 40) + "\n");
    EXPECT_EQ(pages(convert("words.txt", lines(10, "ninechars ")))[0],
              lines(7, "ninechars ") + "ninechars\nninechars ninechars\n");
    EXPECT_EQ(pages(convert("width.txt", digits.substr(0, 80) + "\nnext"))[0],
              digits.substr(0, 80) + "\nnext\n");

    const auto count = [&](const std::string& text) {
        std::vector<long> result;
        for (const auto& page : pages(convert("pages.txt", text)))
            result.push_back(std::ranges::count(page, '\n'));
        return result;
    };
    EXPECT_EQ(count(lines(54)), (std::vector<long>{54}));
    EXPECT_EQ(count(lines(55)), (std::vector<long>{55, 0}));
    EXPECT_EQ(count(lines(54) + digits), (std::vector<long>{57, 0}));
    EXPECT_EQ(count(lines(54) + lines(4, digits)), (std::vector<long>{62, 2}));
}

TEST_F(Converter, RefusalsLeaveNoOutput) {
    const std::string out = folder.file("out.pdf");
    EXPECT_EQ(convert_image_to_pdf(folder.file("none.txt"), out), 1);
    for (const std::string name : {"letter", "letter.doc", "no-frame.jpg"}) {
        EXPECT_EQ(convert_image_to_pdf(folder.write(name, "\xFF\xD8\xFF\xD9"), out), 3) << name;
    }
    EXPECT_EQ(convert_image_to_pdf(folder.write("none.tiff", "II"), out), -601);
    EXPECT_FALSE(std::filesystem::exists(out));
    EXPECT_EQ(convert_image_to_pdf(folder.write("a.txt", "a"), folder.file("none/out.pdf")), 2);
}
