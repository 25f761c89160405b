/*
 * Makes PDF signatures in separate calls, with the signature value or the time stamp coming from
 * outside, and then tries the tools that add fields, attachments and whole documents. The calls of
 * one signing depend on each other: what the first returns (an offset, a digest) must reach the
 * later ones unchanged, along with the same input. Refused calls come before the successful one on
 * the same files, so they also show that a refusal spoils nothing. Programs such as pdftotext and
 * pdfdetach read the results.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <fstream>

#include "api/cordelapi.h"
#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"

// Signing in steps, and what is done to documents beside signing.

namespace {

using lab::get;

std::string file(const std::string& name) {
    return get().file(name).string();
}

// Eight characters of the header are exchanged for eight others, so nothing behind them moves and
// offsets in the file stay right.
std::string document(const std::string& name = "steps.pdf") {
    // A portfolio takes no cover above this version.
    const std::string page = lab::onePagePdf("An invoice").replace(0, 8, "%PDF-1.4");
    lab::writeFile(file(name), platform::bytesOf(page));
    return file(name);
}

std::string told(const std::vector<std::string>& command) {
    return lab::run(command).text;
}

// Fixed, because the date is part of what is signed: the calls that hash, sign and merge must be
// given the same one.
const char* date = "D:20240115120000+01'00'";

}

TEST(PdfSteps, SignatureIsMadeElsewhere) {
    const auto input = document(), output = file("remote.pdf");
    const auto prepare = [&](const std::string& path, const std::string& text, uint32_t& offset) {
        return SignPDFDocument_FernSig_Step1(input.c_str(), path.c_str(), 0, 1, 100, 100, 200, 50, lab::rsa,
                                             0, text.c_str(), text.c_str(), nullptr, nullptr, nullptr, 5000,
                                             &offset, nullptr, 0, 0, 0, nullptr, 0, false, nullptr);
    };
    // A value that no refused call may change; it is still 7 after both of them.
    uint32_t offset = 7;
    EXPECT_EQ(prepare(output, std::string(1024, 'a'), offset), -1052);
    // The directory doesn't exist, so the output can't be written.
    EXPECT_EQ(prepare(file("none/remote.pdf"), "", offset), -1023);
    EXPECT_EQ(offset, 7u);
    ASSERT_EQ(prepare(output, "Approved", offset), 0);

    const auto cms = get().file("remote.der");
    // The whole output of the first step is signed as it stands. It therefore holds exactly the
    // octets that the signature covers, and the second step puts the value in at offset. -binary
    // keeps openssl from converting line ends.
    ASSERT_EQ(lab::run({"openssl", "cms", "-sign", "-binary", "-cades", "-md", "sha256", "-outform", "DER",
                        "-signer", file("rsa.pem"), "-inkey", file("rsa.key"), "-in", output, "-out", cms})
                  .code,
              0);
    const auto value = lab::readFile(cms);
    const auto length = static_cast<uint32_t>(value.size());
    const auto before = lab::readFile(output);
    // Room one byte short, an empty value, an offset far behind the end, a missing file, and a
    // message cut off after four bytes. Afterwards the document must be the same byte for byte,
    // since the good call goes on with it.
    EXPECT_EQ(SignPDFDocument_FernSig_Step2(output.c_str(), offset, length - 1, length, value.data()), -1023);
    EXPECT_EQ(SignPDFDocument_FernSig_Step2(output.c_str(), offset, 5000, 0, value.data()), -1023);
    EXPECT_EQ(SignPDFDocument_FernSig_Step2(output.c_str(), 1u << 30, 5000, length, value.data()), -1023);
    EXPECT_EQ(SignPDFDocument_FernSig_Step2(file("none").c_str(), 0, 5000, length, value.data()), -1012);
    EXPECT_EQ(SignPDFDocument_FernSig_Step2(output.c_str(), offset, 5000, 4, value.data()), -1035);
    EXPECT_EQ(lab::readFile(output), before);
    ASSERT_EQ(SignPDFDocument_FernSig_Step2(output.c_str(), offset, 5000, length, value.data()), 0);
    EXPECT_TRUE(lab::pdfSignaturesValid(output));
    EXPECT_TRUE(lab::pdfSound(output));
}

TEST(PdfSteps, TimestampIsFetchedByTheCaller) {
    const auto input = document(), output = file("merged.pdf");
    constexpr uint32_t room = 30'000;
    std::vector<unsigned char> signature(room), token(room), digest(cordelapi_room::digest);
    ASSERT_EQ(GetNewPDFHashValue(input.c_str(), "", "", "A", date, 1, digest.data(), room), 0);
    EXPECT_EQ(GetNewPDFHashValue(input.c_str(), "", "", "A", date, 99, digest.data(), room), -1008);
    // Kept apart because the next function gets the same buffer, and what it leaves there is what
    // the time stamp is fetched for.
    const auto signedDigest = digest;

    EXPECT_EQ(GetPDFSignature(input.c_str(), 99, "", "", "A", date, signature.data(), room, digest.data(), 1),
              -29);
    ASSERT_EQ(
        GetPDFSignature(input.c_str(), lab::rsa, "", "", "A", date, signature.data(), room, digest.data(), 1),
        0);
    // The signature covers what the first function hashed.
    EXPECT_NE(
        std::search(signature.begin(), signature.end(), signedDigest.begin(), signedDigest.begin() + 32),
        signature.end());
    // On entry the room in the buffer, afterwards the size of the token.
    uint32_t tokenLength = room;
    ASSERT_EQ(
        GetTimestampRFC3161FromHash(digest.data(), 32, get().tsaUrl().c_str(), 1, token.data(), &tokenLength),
        0);
    // Merging builds the document anew from these arguments, so a reason other than the one signed
    // no longer fits the signature.
    EXPECT_EQ(MergeTimestamp(input.c_str(), output.c_str(), lab::rsa, "Other", "", "A", date,
                             signature.data(), room, token.data(), static_cast<int>(tokenLength)),
              -94);
    // Neither a token for something else nor any other octets.
    std::vector<unsigned char> foreign(room);
    // This token is genuine but stamps four zero bytes. The loop tries it whole, then just its
    // first four octets.
    uint32_t foreignLength = room;
    ASSERT_EQ(GetTimestampRFC3161(foreign.data(), 4, get().tsaUrl().c_str(), 1, foreign.data(),
                                  &foreignLength, nullptr, nullptr),
              0);
    for (const uint32_t length : {foreignLength, 4u})
        EXPECT_EQ(MergeTimestamp(input.c_str(), output.c_str(), lab::rsa, "", "", "A", date, signature.data(),
                                 room, foreign.data(), static_cast<int>(length)),
                  -94);
    ASSERT_EQ(MergeTimestamp(input.c_str(), output.c_str(), lab::rsa, "", "", "A", date, signature.data(),
                             room, token.data(), static_cast<int>(tokenLength)),
              0);
    EXPECT_TRUE(lab::pdfSignaturesValid(output));
    EXPECT_TRUE(lab::isPdfTimestamped(output));
}

TEST(PdfTools, ChangeTheDocumentItself) {
    const auto pdf = document("tools.pdf");
    // Zeroed, because copy writes no terminator: the zeros behind the 4 and 5 characters end the
    // strings.
    WideFormfieldInfo wide{};
    std::u16string(u"Fach").copy(wide.name, 4);
    std::u16string(u"Gr\u00FC\u00DFe").copy(wide.value, 5);
    wide.position = 1;
    wide.width = 100;
    wide.height = 20;
    ASSERT_EQ(AddFormFieldsA(pdf.c_str(), &wide, 1, 0, 0, 0, 0, 0), 0);
    EXPECT_NE(told({"pdftotext", pdf, "-"}).find("Gr\u00FC\u00DFe"), std::string::npos);

    // The temporary stream is closed at the end of the statement, so the text is on disk before
    // the next call reads it.
    std::ofstream(file("note.txt")) << "Note";
    ASSERT_EQ(AttachFileToPDF(pdf.c_str(), file("note.txt").c_str(), 0), 0);
    EXPECT_NE(told({"pdfdetach", "-list", pdf}).find("note.txt"), std::string::npos);
    EXPECT_TRUE(lab::pdfSound(pdf));

    SigPosStruct hits[2];
    // On entry the number of hits wanted, afterwards the number found. The letter occurs twice in
    // \"An invoice\", yet one hit is to come back.
    int count = 1;
    ASSERT_EQ(SearchSigPos_PDFDocument(pdf.c_str(), &count, hits, "n"), 0);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(hits[0].y, 700);

    EXPECT_EQ(AddFormFields(nullptr, nullptr, 0, 0, 0, 0, 0, 0), -1008);
    EXPECT_EQ(AddFormFields(pdf.c_str(), nullptr, 1, 0, 0, 0, 0, 0), -1008);
    EXPECT_EQ(PdfTest(), 0);
}

TEST(PdfTools, MakeNewDocuments) {
    const auto pdf = document("one.pdf"), output = file("made.pdf");
    // Makes the collection and tells whether its bytes name \"Datei 0\" under /D, the entry for
    // the document that a portfolio opens first. That holds without a cover and not with one, even
    // if coverActive is false.
    const auto collection = [&](const char* cover, const char* signature, bool coverActive) {
        EXPECT_EQ(CreatePdfCollection(output.c_str(), cover, pdf.c_str(), signature, nullptr, nullptr,
                                      nullptr, nullptr, 0, coverActive),
                  0);
        const auto bytes = lab::readFile(output);
        const std::string text(bytes.begin(), bytes.end());
        return text.find("/D (Datei 0)") != text.npos;
    };
    EXPECT_TRUE(collection(nullptr, nullptr, false));
    // Has to be asked before the next collection, which goes to the same output.
    EXPECT_NE(told({"pdfdetach", "-list", output}).find("1 embedded files"), std::string::npos);
    EXPECT_FALSE(collection(pdf.c_str(), nullptr, true));
    EXPECT_FALSE(collection(pdf.c_str(), file("rsa.pem").c_str(), false));
    // The file is attached under its own name, though a PEM certificate is no signature.
    EXPECT_NE(told({"pdfdetach", "-list", output}).find("rsa.pem"), std::string::npos);

    std::ofstream(file("note.txt")) << "Note";
    ASSERT_EQ(Image2Pdf(file("note.txt").c_str(), output.c_str()), 0);
    EXPECT_NE(told({"pdftotext", output, "-"}).find("Note"), std::string::npos);
}
