/*
 * Signs PDFs in one call and lets other tools judge the result, with and without a time stamp,
 * then signs a signed file once more. The refusals check that bad input gets its own error code
 * and leaves no output behind. The time stamp server is a setting of the library and outlives a
 * call, so the fixture clears it after each test.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "api/cordelapi.h"
#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"

namespace {

using lab::get;

std::string file(const std::string& name) {
    return get().file(name).string();
}

std::string text(const std::string& name) {
    auto bytes = lab::readFile(get().file(name));
    return {bytes.begin(), bytes.end()};
}

void write(const std::string& name, const std::string& content) {
    std::ofstream(file(name)) << content;
}

std::string document() {
    write("page.pdf", lab::onePagePdf("An invoice"));
    return file("page.pdf");
}

class PdfSigning : public testing::Test {
protected:
    void TearDown() override { setTsServerUrl(nullptr); }
};

TEST_F(PdfSigning, SignaturesAreValid) {
    const auto input = document(), output = file("signed.pdf");
    for (bool timestamp : {false, true}) {
        setTsServerUrl(timestamp ? get().tsaUrl().c_str() : nullptr);
        for (int signer : {lab::rsa, lab::p256}) {
            // A file left over from the round before would hide a call that writes nothing.
            std::filesystem::remove(output);
            ASSERT_EQ(SignPDFDocument2008(input.c_str(), output.c_str(), signer, "Approved", "K\xF6ln",
                                          nullptr, nullptr, nullptr, 1, nullptr, 0, nullptr, nullptr, 0, 0),
                      0);
            EXPECT_TRUE(lab::pdfSignaturesValid(output));
            EXPECT_NE(lab::run({"pdfsig", "-nocert", output}).text.find("- Total document signed"),
                      std::string::npos);
            EXPECT_TRUE(lab::pdfSound(output));
        }
    }
    // signed.pdf now comes from the last round, with time stamp and P-256. The literal is split
    // because \xFCfe would be read as one escape.
    EXPECT_NE(text("signed.pdf")
                  .find("Test Pr\xFC"
                        "ferin P-256"),
              std::string::npos);
    // One day back in UTC, with Z for the zone. The same string has to turn up in the file.
    char yesterday[32];
    const time_t then = time(nullptr) - 86400;
    strftime(yesterday, sizeof yesterday, "D:%Y%m%d%H%M%SZ", gmtime(&then));
    // A second signature leaves the first one valid. (pdfsig never trusts one certificate twice in a run.)
    const auto twice = file("twice.pdf");
    ASSERT_EQ(SignPDFDocumentVisible2008(output.c_str(), twice.c_str(), 0, 0, 0, 0, 0, 0, lab::rsa, 0, "Seen",
                                         "", nullptr, yesterday, nullptr, 0, 0, nullptr, nullptr, 0, 1,
                                         nullptr, 0, nullptr, nullptr, 0, false, "office@example.org"),
              0);
    EXPECT_TRUE(lab::pdfSignaturesValid(twice, 2));
    EXPECT_NE(text("twice.pdf").find("office@example.org"), std::string::npos);
    EXPECT_NE(text("twice.pdf").find(yesterday), std::string::npos);
}

TEST_F(PdfSigning, Refusals) {
    const auto input = document(), output = file("never.pdf");
    auto sign = [&](const std::string& reason, const std::string& location, const char* date, int signer) {
        return SignPDFDocument(input.c_str(), output.c_str(), signer, reason.c_str(), location.c_str(),
                               nullptr, date, nullptr);
    };
    const std::string tooLong(1024, 'x');
    // Both texts are too long and the reason is reported first; with an empty reason the location
    // gets its own code.
    EXPECT_EQ(sign(tooLong, tooLong, nullptr, lab::rsa), -1051);
    EXPECT_EQ(sign("", tooLong, nullptr, lab::rsa), -1052);
    EXPECT_EQ(sign("", "", "2020", lab::rsa), -1040);
    EXPECT_EQ(sign("", "", nullptr, 99), -28);
    setTsServerUrl(get().server.url("/nowhere").c_str());
    // The server exists but has no time stamp to give at this path. Signing then fails instead of
    // going on without one.
    EXPECT_EQ(sign("", "", nullptr, lab::rsa), -92);
    EXPECT_FALSE(std::filesystem::exists(output));

    EXPECT_EQ(Is_PDFSignable(input.c_str()), 0);
    // Null gives a positive 1, while a file that is no PDF gives a negative code.
    EXPECT_EQ(Is_PDFSignable(nullptr), 1);
    write("letter.txt", "Dear Sir or Madam");
    EXPECT_EQ(Is_PDFSignable(file("letter.txt").c_str()), -1029);
}

}
