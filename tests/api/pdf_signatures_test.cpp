/*
 * Signs a page with the library itself and reads the result back: field values, the signed bytes,
 * the CMS message and certificate data. signedBy makes the document, while read and certField
 * handle the lengths that go in and out, so that the tests can compare the answers with what
 * openssl says about the same octets. Time stamp files, unreadable files, dates, the security
 * store and inflating are tried on their own.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "api/cordelapi.h"
#include "der/TokHelp.h"
#include "pdf/Flate.h"
#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"

namespace {

using lab::get;

// A page that `signer` signed with a time stamp.
std::string signedBy(int signer) {
    const std::string page = get().file("inspect.pdf"), output = get().file("inspected.pdf");
    lab::writeFile(page, platform::bytesOf(lab::onePagePdf("Hello")));
    // EXPECT, because ASSERT can't be used in a function that returns a value; the path is
    // returned even when signing failed.
    EXPECT_EQ(SignPDFDocument2008(page.c_str(), output.c_str(), signer, "Approved", "K\xF6ln", nullptr,
                                  nullptr, nullptr, 1, nullptr, 0, nullptr, nullptr, 0, 0),
              0);
    return output;
}

// A function that is asked for the length first.
platform::Bytes read(decltype(GetSignatureBlob)* function, const std::string& path) {
    // With a null buffer the function writes the size it needs, and the second call fills exactly
    // that many bytes. One byte less must give a negative result.
    uint64_t length = 0;
    EXPECT_EQ(function(path.c_str(), 0, nullptr, &length), 0);
    platform::Bytes bytes(length);
    EXPECT_EQ(function(path.c_str(), 0, bytes.data(), &length), 0);
    length = bytes.size() - 1;
    EXPECT_LT(function(path.c_str(), 0, bytes.data(), &length), 0) << "not enough room";
    return bytes;
}

std::string certField(const std::string& path, int index, const char* field) {
    char text[cordelapi_room::certificateField] = "";
    // A length of 0 isn't taken as no room here, unlike in GetSignatureField. The length that
    // comes back leaves out the terminating zero.
    int length = 0;
    EXPECT_EQ(GetSignatureCertField(path.c_str(), index, field, text, &length), 0);
    EXPECT_EQ(static_cast<size_t>(length), std::strlen(text));
    return text;
}

TEST(PdfSignatureInspection, SaysWhatWasSignedByWhom) {
    const std::string path = signedBy(lab::rsa);
    EXPECT_EQ(GetNumSignature(path.c_str()), 1);
    EXPECT_EQ(Is_PDFVerifiable(path.c_str()), 0);

    int length = 0;
    ASSERT_EQ(GetSignatureField(path.c_str(), 0, "LOCATION", nullptr, &length), 0);
    // Four characters of one byte each in Latin-1 and the terminating zero: 4 + 1 = 5. The next
    // call passes this length back as the room in text.
    EXPECT_EQ(length, 5);
    char text[5];
    ASSERT_EQ(GetSignatureField(path.c_str(), 0, "LOCATION", text, &length), 0);
    EXPECT_STREQ(text, "K\xF6ln");
    length = 0;
    EXPECT_EQ(GetSignatureField(path.c_str(), 0, "LOCATION", text, &length), -1008);
    // Field names are case-sensitive. An unknown one is no error, but length stays as it was,
    // which -7 makes visible.
    length = -7;
    EXPECT_EQ(GetSignatureField(path.c_str(), 0, "location", nullptr, &length), 0);
    EXPECT_EQ(length, -7);

    const auto content = read(GetSignatureBlob, path), message = read(GetSignaturePKCS7, path);
    const std::string data = get().file("inspected.data"), cms = get().file("inspected.cms");
    lab::writeFile(data, content);
    lab::writeFile(cms, message);
    EXPECT_TRUE(lab::cmsVerifies(cms, data));

    const auto digest = lab::run({"openssl", "dgst", "-sha256", "-r", data}).text.substr(0, 64);
    // Index 0 is the first signature of a PDF; -1 stands for a file that is itself a CMS message.
    // Both must tell the same.
    for (const auto& [file, index] : {std::pair(path, 0), std::pair(cms, -1)}) {
        EXPECT_EQ(certField(file, index, "hashvalue"), digest);
        EXPECT_EQ(certField(file, index, "HASHALGO"), "2.16.840.1.101.3.4.2.1");
        EXPECT_EQ(certField(file, index, "DISPLAYNAME"), "Test Signer RSA");
        EXPECT_EQ(IsQualified(file.c_str(), index), 0);
        char issuer[cordelapi_room::certificateField] = "";
        EXPECT_EQ(GetSignatureCertChainField(file.c_str(), index, "DISPLAYNAME", issuer, &length, 0), 0);
        EXPECT_STREQ(issuer, "Test Ca");
        // With the same last argument 0, this variant answers for the signer and the one above for
        // the issuer.
        EXPECT_EQ(GetSignatureCertChainFieldA(file.c_str(), index, "DISPLAYNAME", issuer, &length, 0), 0);
        EXPECT_STREQ(issuer, "Test Signer RSA");
        EXPECT_EQ(GetSignatureCertChainSize(file.c_str(), index), 2);
    }
}

TEST(PdfSignatureInspection, ReadsTimeStampResponses) {
    const std::string query = get().file("query.tsq"), response = get().file("response.tsr");
    const std::string token = get().file("response.token");
    // No data is needed, just a digest of the right size: 64 hexadecimal digits are 32 bytes.
    // -cert asks for the authority's certificate in the token, from which the name is read.
    lab::run({"openssl", "ts", "-query", "-digest", std::string(64, 'a'), "-sha256", "-cert", "-out", query});
    lab::run({"openssl", "ts", "-reply", "-config", get().file("openssl.cnf"), "-section", "tsa",
              "-queryfile", query, "-out", response});
    lab::run({"openssl", "ts", "-reply", "-in", response, "-token_out", "-out", token});
    for (const auto& file : {response, token}) {
        char text[cordelapi_room::certificateField] = "";
        int length = 0;
        EXPECT_EQ(GetTsrCertField(file.c_str(), -1, "DISPLAYNAME", text, &length), 0);
        EXPECT_STREQ(text, "Test Tsa");
    }
    EXPECT_EQ(GetTsrCertField(get().file("rsa.pem").c_str(), -1, "USER", nullptr, nullptr), -120);
}

TEST(PdfSignatureInspection, ReportsFilesItCannotRead) {
    EXPECT_EQ(Is_PDFVerifiable(nullptr), 1);
    EXPECT_EQ(IsQualified("none", -2), -1012);
    EXPECT_EQ(GetSignatureCertField("none", -1, "USER", nullptr, nullptr), -1012);
    EXPECT_LT(GetSignatureCertField("none", 0, "USER", nullptr, nullptr), 0);
    EXPECT_LT(GetNumSignature("none"), 0);
}

TEST(PdfSignatureInspection, ReadsDates) {
    timeb time{};
    EXPECT_EQ(convertPDFTime("D:20260115120000+01'00'", &time), 0);
    // 12:00 at one hour east of UTC is 11:00 UTC. timeb counts its zone in minutes west, hence
    // -60.
    EXPECT_EQ(time.time, 1768474800);
    EXPECT_EQ(time.timezone, -60);
    EXPECT_EQ(time.dstflag, 0);
}

TEST(PdfTools, SecurityStoreKeepsTheSignatureValid) {
    const std::string path = signedBy(lab::p256);
    pdf_dss_struct entry;
    entry.certificate = base64_encode(get().der("ca"));
    // Refused without harm to the file, which the next call reads and writes in place.
    EXPECT_EQ(PDFAppendDSS(path.c_str(), path.c_str(), nullptr, 1, true), -1402);
    ASSERT_EQ(PDFAppendDSS(path.c_str(), path.c_str(), &entry, 1, true), 0);
    EXPECT_TRUE(lab::pdfSignaturesValid(path));
    EXPECT_TRUE(lab::pdfSound(path));
}

TEST(PdfTools, InflatesWhatFits) {
    const std::string packed = flate::encode("abcabcabc");
    const auto* data = reinterpret_cast<const unsigned char*>(packed.data());
    unsigned char output[9];
    // Nine bytes fit exactly; with room for eight the length must come back as 0. The larger room
    // comes first, so the comparison after the loop finds the text of that round.
    for (const auto& [room, expected] : {std::pair(9u, 9u), std::pair(8u, 0u)}) {
        uint32_t length = room;
        M_Deflate(data, static_cast<uint32_t>(packed.size()), output, &length);
        EXPECT_EQ(length, expected);
    }
    EXPECT_EQ(std::memcmp(output, "abcabcabc", 9), 0);
}

}
