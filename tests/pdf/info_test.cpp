/*
 * Reads signatures and their entries out of PDF files by path and index, through CPdfInfo and
 * CPdfDoc. One file is signed by pdfsig, so that reader and writer don't share their mistakes; the
 * others are written by hand or have no signature. value() is the short way to one entry and fails
 * the test if the call doesn't return 0. What is read from one path must follow the file when it
 * is rewritten.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "pdf/PdfDoc.h"
#include "pdf/PdfInfo.h"
#include "platform/Bytes.h"
#include "tests/lab/Lab.h"
#include "tests/pdf/Samples.h"

namespace {
std::string value(const std::string& path, int index, CPdf::SignatureField field) {
    // Starts with a text of its own, so that a call that succeeds without setting it doesn't pass
    // for an empty entry.
    std::string text = "old";
    EXPECT_EQ(CPdfInfo::GetSignatureField(path, index, field, text), 0);
    return text;
}
}

TEST(PdfInfo, ReadsSignaturesOfAnotherProgram) {
    const samples::Folder folder;
    const std::string file = folder.file("signed.pdf");
    samples::signWithPdfsig(folder.write("in.pdf", samples::onePage()), file);
    EXPECT_EQ(CPdfInfo::CheckEncryption(file), 0);
    EXPECT_EQ(CPdfInfo::GetNumSignature(file), 1);
    EXPECT_EQ(value(file, 0, CPdf::REASON), "Freigabe (Teil 1)");
    EXPECT_EQ(value(file, 0, CPdf::SUBFILTER), "/adbe.pkcs7.detached");
    // An index behind the last signature gives success and an empty text here, while
    // GetSignatureBlob below returns -1 for it.
    EXPECT_EQ(value(file, 1, CPdf::REASON), "");

    std::string signedBytes, cms;
    ASSERT_EQ(CPdfDoc::GetSignatureBlob(file, 0, signedBytes), 0);
    ASSERT_EQ(CPdfDoc::GetSignPKCS7(file, 0, cms), 0);
    // Blob and signature are fetched separately, so this shows that the octets returned are just
    // the ones that were signed.
    EXPECT_TRUE(lab::cmsVerifies(folder.write("cms", cms), folder.write("content", signedBytes)));
    EXPECT_EQ(CPdfDoc::GetSignatureBlob(file, 1, signedBytes), -1);
    // A detached PKCS#7 signature keeps its certificates inside, so the PKCS#1 calls find none.
    EXPECT_EQ(CPdfDoc::GetSignPKCS1(file, 0, cms), -117);
    EXPECT_EQ(CPdfDoc::GetSignPKCS1CertNum(file, 0), 0);
}

TEST(PdfInfo, NoticesThatAFileChangedWithinASecond) {
    const samples::Folder folder;
    // The reasons "one" and "two" are equally long, which keeps the file's size. \111 is the octal
    // spelling of I, and /Cert has two certificates, one as a hex string and one as a literal
    // string.
    const auto write = [&](const std::string& reason) {
        return folder.write("a.pdf",
                            samples::pdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>",
                                          "<</Subtype/Widget/FT/Sig/V 4 0 R>>",
                                          "<</Type/Sig/Reason(" + reason + ")/Name(Max \\(\\111T\\))" +
                                              "/Cert[<3000> (0\\001)]>>"}));
    };
    const std::string file = write("one");
    const auto time = std::filesystem::last_write_time(file);
    EXPECT_EQ(value(file, 0, CPdf::REASON), "one");
    EXPECT_EQ(value(file, 0, CPdf::NAME), "Max (IT)");
    EXPECT_EQ(value(file, 0, CPdf::CERT), "3000");
    EXPECT_EQ(CPdfDoc::GetSignPKCS1CertNum(file, 0), 2);

    // Neither its size nor its date tells.
    write("two");
    // Sets the date back to that of the first version, so only the content is left to show the
    // change.
    std::filesystem::last_write_time(file, time);
    EXPECT_EQ(value(file, 0, CPdf::REASON), "two");
    CPdfInfo::clearSigFieldList();
}

TEST(PdfInfo, ReportsFilesWithoutSignatures) {
    const samples::Folder folder;
    const std::string plain = folder.write("plain.pdf", samples::onePage());
    std::string bytes;
    EXPECT_EQ(CPdfInfo::GetNumSignature(plain), 0);
    EXPECT_EQ(CPdfDoc::GetSignatureBlob(plain, 0, bytes), -113);
    EXPECT_EQ(CPdfDoc::GetSignPKCS7(plain, 0, bytes), -113);
    EXPECT_EQ(CPdfDoc::GetSignPKCS1Cert(plain, 0, 0, bytes), -113);
    // Bad arguments have a code of their own, apart from -113 for a file without signatures and
    // -1001 for one that is missing.
    EXPECT_EQ(CPdfDoc::GetSignPKCS1Cert("", -1, 0, bytes), -1008);
    EXPECT_EQ(CPdfInfo::GetNumSignature(folder.file("none.pdf")), -1001);

    const std::string encrypted = folder.file("encrypted.pdf");
    lab::run({"qpdf", "--encrypt", "a", "b", "256", "--", plain, encrypted});
    EXPECT_EQ(CPdfInfo::CheckEncryption(encrypted), -1021);
}
