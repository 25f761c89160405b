/*
 * Signs two-page TIFF pictures through the C functions of the API and lets outside programs judge
 * the result: tiffcmp and tiffinfo look at the pictures, a Python script and the lab's CMS check
 * look at the signatures. scan makes the input, sign writes the output, and takeApart leaves the
 * signed data and the signature of both pages beside the signed file, as .0.data, .0.p7s and so
 * on, where the tests read them. The helpers use fixed file names in the lab's folder, so a later
 * scan replaces the picture of an earlier one.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "api/cordelapi.h"
#include "tests/lab/Lab.h"

namespace {

using lab::get;

std::string file(const std::string& name) {
    return get().file(name).string();
}

// Splits at white space only, so "-c lzw" gives two arguments, and quotes in the options would not
// hold an argument together.
std::vector<std::string> words(const std::string& line) {
    std::istringstream in(line);
    return {std::istream_iterator<std::string>(in), {}};
}

// A picture with two pages, made by tiffcp with these options.
std::string scan(const std::string& options, bool colour = true) {
    const std::string picture = file(colour ? "colour.tif" : "text.tif"), raw = file("raw.pnm");
    // The source picture is made once and used again by later calls; only scan.tif is written each
    // time.
    if (!std::filesystem::exists(picture)) {
        std::ofstream out(raw, std::ios::binary);
        // Both kinds have 160 bytes in a row of samples or bits: P4 packs 1280 pixels at eight to
        // a byte, while P6 needs three such bytes for each of its 160 pixels. The loop below has
        // to write exactly that many bytes.
        out << (colour ? "P6 160 120 255\n" : "P4 1280 120\n");
        for (int i = 0; i < (colour ? 3 * 160 * 120 : 160 * 120); i++)
            out.put(static_cast<char>(i / 7 * (i % 480) / 16));
        // Closing flushes the stream; otherwise ppm2tiff could read a picture that lacks its end.
        out.close();
        EXPECT_EQ(lab::run({"ppm2tiff", raw, picture}).code, 0);
    }
    auto command = words("tiffcp " + options);
    // Naming the picture twice is what gives the result its two pages.
    command.insert(command.end(), {picture, picture, file("scan.tif")});
    EXPECT_EQ(lab::run(command).code, 0) << options;
    return file("scan.tif");
}

int sign(const std::string& input, const std::string& output, const char* date = nullptr,
         int signer = lab::rsa) {
    return SignTIFFDocument(input.c_str(), output.c_str(), signer, date, nullptr, 1, nullptr, 0);
}

// The pictures are the same, and a reader that looks at them finds nothing wrong.
void expectSamePictures(const std::string& a, const std::string& b) {
    // tiffcmp doesn't read tiles.
    for (const auto& [from, to] : {std::pair(a, file("a.tif")), std::pair(b, file("b.tif"))})
        EXPECT_EQ(lab::run({"tiffcp", "-s", "-c", "none", from, to}).code, 0);
    // tiffcmp prints this heading when it moves on to the second page. As it has to be the whole
    // output, a reported difference or a missing page fails here.
    EXPECT_EQ(lab::run({"tiffcmp", file("a.tif"), file("b.tif")}).text, "Directory 1:\n");
    const auto info = lab::run({"tiffinfo", "-D", b});
    EXPECT_EQ(info.code, 0);
    // Directories count from 0, so this one is the second page.
    EXPECT_NE(info.text.find("TIFF directory 1"), std::string::npos);
    // Leaving out the first letter finds both "Error" and "error".
    EXPECT_EQ(info.text.find("rror"), std::string::npos) << info.text;
}

void takeApart(const std::string& signedFile) {
    const auto result = lab::run({"/usr/bin/python3", "tests/tiff/page_data.py", signedFile});
    ASSERT_EQ(result.code, 0) << result.text;
}

void expectValidSignatures(const std::string& signedFile) {
    // A failed ASSERT in takeApart leaves only takeApart; the checks below still run and then miss
    // their files.
    takeApart(signedFile);
    for (const char* page : {".0", ".1"})
        EXPECT_TRUE(lab::cmsVerifies(signedFile + page + ".p7s", signedFile + page + ".data"));
    EXPECT_EQ(GetTiffSignatureCount(signedFile.c_str()), 2);
}

TEST(TiffSigning, EveryPageIsSignedAndKeepsItsPicture) {
    // Covers both byte orders, strips, tiles and several compressions. With 120 rows, "-r 8" makes
    // 15 strips and "-r 1000" a single one. G4 takes only black and white, hence the second
    // picture.
    struct {
        const char* options;
        bool colour;
    } kinds[] = {
        {"-L -c lzw -r 8", true},     {"-B -c lzw -r 8", true},           {"-B -c none -r 1000", true},
        {"-L -c jpeg:r -r 16", true}, {"-B -c zip -t -w 64 -l 64", true}, {"-L -c g4 -r 1000", false},
        {"-B -c g4 -r 10", false},
    };
    for (const auto& kind : kinds) {
        SCOPED_TRACE(kind.options);
        const auto input = scan(kind.options, kind.colour), output = file("signed.tif");
        ASSERT_EQ(sign(input, output), 0);
        expectSamePictures(input, output);
        expectValidSignatures(output);
    }
    // Again, over the file itself.
    const auto input = scan("-L -c lzw"), output = file("twice.tif");
    ASSERT_EQ(sign(input, output), 0);
    // Reads and writes the same path, with another key. expectValidSignatures still wants a count
    // of 2 afterwards, so signing again must not add to the signatures of a page.
    ASSERT_EQ(sign(output, output, "D:2020", lab::p256), 0);
    expectSamePictures(input, output);
    expectValidSignatures(output);
}

TEST(TiffSigning, TimestampsEveryPageWhenWanted) {
    const auto output = file("stamped.tif");
    setTsServerUrl(get().tsaUrl().c_str());
    ASSERT_EQ(sign(scan("-c none"), output), 0);
    // The address outlasts the call that used it, so it is taken back before other tests sign.
    setTsServerUrl(nullptr);
    expectValidSignatures(output);
    for (const char* page : {".0", ".1"})
        EXPECT_TRUE(lab::isTimestamped(lab::readFile(output + page + ".p7s")));
}

TEST(TiffSigning, Queries) {
    const auto input = scan("-c lzw"), output = file("queried.tif");
    ASSERT_EQ(sign(input, output), 0);
    EXPECT_EQ(GetTiffPageCount(input.c_str()), 2);
    EXPECT_EQ(GetTiffSignatureCount(input.c_str()), 0);

    takeApart(output);
    uint32_t length = 0;
    // Without a buffer the call only reports the length, which then sizes the buffer for the
    // second call.
    ASSERT_EQ(getTiffSignedData(output.c_str(), 1, nullptr, &length), 0);
    platform::Bytes data(length);
    ASSERT_EQ(getTiffSignedData(output.c_str(), 1, reinterpret_cast<char*>(data.data()), &length), 0);
    EXPECT_EQ(data, lab::readFile(output + ".1.data"));
    EXPECT_EQ(getTiffSignature(output.c_str(), 1, nullptr, &length), 0);
    // The buffer gets the full size, but the length passed next is one byte short, which must be
    // refused.
    platform::Bytes signature(length--);
    EXPECT_EQ(getTiffSignature(output.c_str(), 1, signature.data(), &length), -10102);
    // This restores the full size only if the refused call left the length as it was.
    length++;
    EXPECT_EQ(getTiffSignature(output.c_str(), 1, signature.data(), &length), 0);
    EXPECT_EQ(signature, lab::readFile(output + ".1.p7s"));
    // Index 2 is past the last page: the call succeeds but must not touch the length, which the
    // odd value 5 shows.
    length = 5;
    EXPECT_EQ(getTiffSignature(output.c_str(), 2, nullptr, &length), 0);
    EXPECT_EQ(length, 5u);

    char text[cordelapi_room::certificateField];
    int textLength = 0;
    const auto field = [&](const char* name) {
        EXPECT_EQ(GetTiffCertField(output.c_str(), 1, name, text, &textLength), 0);
        return std::string(text, static_cast<size_t>(textLength));
    };
    const auto digest = lab::run({"openssl", "dgst", "-sha256", "-r", output + ".1.data"}).text;
    EXPECT_EQ(field("HashValue"), digest.substr(0, 64));
    EXPECT_EQ(field("HASHALGO"), "2.16.840.1.101.3.4.2.1");
    char expected[cordelapi_room::certificateField];
    ASSERT_EQ(GetCertField(lab::rsa, "SERIALNUMBER", expected, nullptr), 0);
    EXPECT_EQ(field("SERIALNUMBER"), expected);
    EXPECT_EQ(GetTiffCertField(output.c_str(), -1, "HASHALGO", text, &textLength), -10300);
    EXPECT_EQ(GetTiffCertField(output.c_str(), 2, "HASHALGO", text, &textLength), -10301);

    // The same name, another file.
    std::filesystem::copy_file(input, output, std::filesystem::copy_options::overwrite_existing);
    // An answer remembered under the file name would still be 2 here.
    EXPECT_EQ(GetTiffSignatureCount(output.c_str()), 0);
}

TEST(TiffSigning, Checks) {
    const auto output = file("checked.tif");
    ASSERT_EQ(sign(scan("-c none"), output), 0);
    char report[cordelapi_room::report];
    const auto check = [&](int index) {
        constexpr uint32_t integrityAndChain = 5;
        return static_cast<uint32_t>(
            CheckTiffSignature(output.c_str(), index, integrityAndChain, 0, nullptr, report, 1));
    };
    EXPECT_EQ(check(1), 0u);
    EXPECT_STREQ(report, "Unterschrift ist g\xFCltig.\r\n");
    // A negative index gives the same code as one too large, whereas GetTiffCertField tells the
    // two apart.
    EXPECT_EQ(check(2), static_cast<uint32_t>(-10301));
    EXPECT_EQ(check(-1), static_cast<uint32_t>(-10301));

    // One pixel of the last page.
    auto bytes = lab::readFile(output);
    // Without compression a flipped bit changes a pixel and nothing else, so page 0 has to stay
    // valid while page 1 fails.
    bytes.back() ^= 1;
    lab::writeFile(output, bytes);
    EXPECT_EQ(check(0), 0u);
    EXPECT_EQ(check(1), 0x80000001);
    EXPECT_TRUE(std::string(report).starts_with("Unterschrift ist ung\xFCltig.\r\n   Grund :\r\n")) << report;
}

TEST(TiffSigning, Refusals) {
    const auto input = scan("-c lzw"), output = file("never.tif"), letter = file("letter.txt");
    // The temporary stream closes at the end of the statement, so the text is on disk before it is
    // read.
    std::ofstream(letter) << "Dear Sir or Madam";
    EXPECT_EQ(GetTiffPageCount(letter.c_str()), -10200);
    EXPECT_EQ(GetTiffPageCount(file("missing.tif").c_str()), -10001);
    EXPECT_FALSE(isValidTiff(letter.c_str()));
    EXPECT_TRUE(isValidTiff(input.c_str()));

    // The same year is accepted above as "D:2020"; the prefix is required.
    EXPECT_EQ(sign(input, output, "2020"), -1040);
    EXPECT_EQ(sign(letter, output), -10201);
    EXPECT_EQ(sign(input, output, nullptr, 99), -28);
    auto half = lab::readFile(input);
    half.resize(half.size() / 2);
    lab::writeFile(file("half.tif"), half);
    EXPECT_EQ(sign(file("half.tif"), output), -10001);
    // None of the refused calls may leave an output behind, not even a partial one.
    EXPECT_FALSE(std::filesystem::exists(output));
    EXPECT_EQ(sign(input, file("missing/signed.tif")), -10001);
}

}
