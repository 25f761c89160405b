// What the library offers to other programs beside signing and checking documents.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "apiext/src/Pkcs7Data.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "apiext/src/TimestampService.h"
#include "pdf/SigPos.h"
#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"

using namespace cordelapi;
using namespace cordelapi::core;
using Provider = CSignatureProvider;

namespace {

std::string file(const std::string& name) {
    return lab::get().file(name).string();
}

// Returns the path in the form the library takes, so that a call can stand directly as an
// argument.
wxString write(const std::string& name, platform::ByteView content) {
    lab::writeFile(file(name), content);
    return text::fromUtf8(file(name));
}

wxString write(const std::string& name, const std::string& content) {
    return write(name, platform::bytesOf(content));
}

// Signs "some text" with the rsa key. Without further options openssl leaves the content out of
// the signature; -nodetach puts it in. -binary keeps openssl from changing line ends, so the
// content can be compared octet by octet later. A failing ASSERT leaves only this function, and
// the calling test goes on.
void sign(const std::string& name, const std::vector<std::string>& more = {}) {
    write("content", "some text");
    std::vector<std::string> command = {
        "openssl",       "cms", "-sign",         "-binary",  "-signer", file("rsa.pem"), "-inkey",
        file("rsa.key"), "-in", file("content"), "-outform", "DER",     "-out",          file(name)};
    command.insert(command.end(), more.begin(), more.end());
    ASSERT_EQ(lab::run(command).code, 0);
}

}

TEST(Services, TimeStampsOfADigest) {
    // The port is filled in from the scheme, 443 for https, while path and query stay as they are.
    const timestamp::entities::URL url("https://tsa.example.org/a/b?c=d");
    EXPECT_EQ(url.getText(), "https://tsa.example.org:443/a/b?c=d");

    const std::string text = "some text";
    const wxString document = write("stamped", text);
    const timestamp::entities::URL server(text::fromUtf8(lab::get().tsaUrl()));
    // The service receives the digest and not the document. Whether both belong together is tested
    // afterwards, when the token is verified against the stamped file.
    const platform::Bytes sha1 = platform::digest(platform::HashAlg::sha1, platform::bytesOf(text));
    const timestamp::CTimestampService stamp(server, sha1);
    ASSERT_EQ(stamp.getError(), 0);
    const wxString token = write("stamp", stamp.getTimeStamp());
    EXPECT_TRUE(lab::tokenVerifies(file("stamp"), file("stamped")));
    EXPECT_TRUE(Provider::isTimestampFile(token));

    // The same class reads the whole response of the server from memory and the bare token from a
    // file.
    EXPECT_EQ(CTsrInfo(stamp.getResponse()).getError(), 0);
    EXPECT_EQ(CTsrInfo(token).getError(), 0);
    // Finds where the digest lies within the response, so that exactly one bit of it can be
    // changed. The last octet belongs to the signature. Either change must be noticed, each in a
    // fresh copy of the good response.
    const auto at = std::ranges::search(stamp.getResponse(), sha1).begin() - stamp.getResponse().begin();
    for (const auto place : {at, std::ssize(stamp.getResponse()) - 1}) {  // the digest, the signature
        platform::Bytes broken = stamp.getResponse();
        broken[size_t(place)] ^= 1;
        EXPECT_NE(CTsrInfo(broken).getError(), 0);
    }
    EXPECT_EQ(CTsrInfo(text::fromUtf8(file("missing"))).getError(), CTsrInfo::UNREADABLE_FILE);

    // The switch belongs to the lab and not to this test, so it has to be set back. The check
    // between is an EXPECT, which does not leave the test before that happens.
    lab::get().tsaWorks = false;
    EXPECT_NE(timestamp::CTimestampService(server, sha1).getError(), 0);
    lab::get().tsaWorks = true;
}

TEST(Services, DocumentsInsideTheirSignatures) {
    // One signature contains its document and the other does not; the rest of the test compares
    // what can be had from each.
    sign("report.pdf.p7m", {"-nodetach"});
    sign("report.p7s");
    const wxString whole = text::fromUtf8(file("report.pdf.p7m")),
                   detached = text::fromUtf8(file("report.p7s"));
    const CPkcs7data data(whole);
    EXPECT_TRUE(data.isEnveloped());
    // The name comes from that of the signature without its last ending: report.pdf.p7m becomes
    // report.pdf.
    EXPECT_EQ(data.getOriginalFilename(), "report.pdf");
    EXPECT_TRUE(data.writeData(text::fromUtf8(file("report.pdf"))));
    EXPECT_EQ(lab::readFile(file("report.pdf")), lab::readFile(file("content")));
    // A folder that does not exist is reported by the return value and not created.
    EXPECT_FALSE(data.writeData(text::fromUtf8(file("missing/report.pdf"))));
    EXPECT_FALSE(CPkcs7data(detached).isEnveloped());
    EXPECT_FALSE(CPkcs7data(detached).writeData(text::fromUtf8(file("nothing"))));
    EXPECT_TRUE(Provider::isPkcs7mFile(whole));
    EXPECT_FALSE(Provider::isPkcs7mFile(detached));
    // Only the signature is passed, so 0 says nothing about the document that it was made for.
    EXPECT_EQ(Provider::VerifyPKCS7(lab::readFile(file("report.p7s"))), 0);

    const CPkcs7info message(lab::readFile(file("report.p7s")), false, "");
    // There is one signer, so index 0 is the only one that works. A target that cannot be written,
    // an index past the end and an attribute certificate that the message lacks all give -1.
    EXPECT_EQ(message.WriteSignerCert(0, text::fromUtf8(file("signer.der"))), 0);
    EXPECT_EQ(lab::readFile(file("signer.der")), lab::get().der("rsa"));
    EXPECT_EQ(message.WriteSignerCert(0, text::fromUtf8(file("missing/signer.der"))), -1);
    EXPECT_EQ(message.WriteSignerCert(1, text::fromUtf8(file("signer.der"))), -1);
    EXPECT_EQ(message.WriteAttrCert(0, text::fromUtf8(file("signer.der"))), -1);
}

TEST(Services, KindsOfFiles) {
    // Both the ending and the first characters count, and neither depends on capitals. A file
    // named "pdf" is refused in spite of its proper header, because it has no ending.
    EXPECT_TRUE(Provider::isPDFDocument(write("a.Pdf", "%pdf-1.4")));
    EXPECT_FALSE(Provider::isPDFDocument(write("b.pdf", "%PS")));
    EXPECT_FALSE(Provider::isPDFDocument(write("pdf", "%PDF-1.4")));
    EXPECT_FALSE(Provider::isPDFDocument(text::fromUtf8(file("missing.pdf"))));
    EXPECT_TRUE(Provider::isDeMailFile(text::fromUtf8(lab::get().deMail("signed.eml").string())));
    EXPECT_FALSE(Provider::isDeMailFile(write("text", "no message")));
    EXPECT_FALSE(Provider::isTimestampFile(write("text", "no stamp")));
    EXPECT_FALSE(Provider::isPkcs7mFile(text::fromUtf8(file("missing"))));
}

TEST(Services, SignaturesWithoutSettings) {
    const Provider provider;
    const auto signers = provider.GetCertificates(false);
    // The reference points into the list of signers, which therefore has to stay alive until the
    // last signature is made.
    const CCertRaw& signer = *signers.at(lab::rsa);
    const wxString input = write("page.pdf", lab::onePagePdf("page"));
    // No target is given: the signature is written beside the document, with .p7s added to the
    // whole name.
    EXPECT_TRUE(provider.CreateDetachedSignature(input, signer).wasSuccesful());
    EXPECT_TRUE(lab::cmsVerifies(file("page.pdf.p7s"), file("page.pdf")));
    // Both kinds go to the same target, so the second must replace the first. The signature and
    // the structure of the PDF are tested separately, since a file can pass one and fail the
    // other.
    for (const bool visible : {false, true}) {
        const wxString output = text::fromUtf8(file("signed.pdf"));
        const auto status =
            visible ? provider.CreateEmbeddedVisSignature(input, output, "why", "where", 0, 50, 50, signer)
                    : provider.CreateEmbeddedSignature(input, output, "why", "where", signer);
        EXPECT_EQ(status.getErrorCode(), 0);
        EXPECT_TRUE(lab::pdfSignaturesValid(file("signed.pdf")));
        EXPECT_TRUE(lab::pdfSound(file("signed.pdf")));
    }
}

TEST(Services, PdfTools) {
    const wxString pdf = write("page.pdf", lab::onePagePdf("Sign here"));
    // The file is changed in place, as the listing of page.pdf shows below. The note written here
    // is needed again for the collection at the end.
    EXPECT_TRUE(Provider::AttachFile(pdf, write("note.txt", "a note")));
    EXPECT_THAT(lab::run({"qpdf", "--list-attachments", file("page.pdf")}).text,
                testing::HasSubstr("note.txt"));
    EXPECT_FALSE(Provider::AttachFile(text::fromUtf8(file("missing.pdf")), pdf));

    SigPosStruct hits[2];
    // Goes in as the room in the array and comes back as the number of hits: 2 before the call, 1
    // after it. Pages are counted from 1.
    int count = 2;
    EXPECT_EQ(Provider::SearchSigPosInPDF(pdf, &count, hits, "here"), 0);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(hits[0].page, 1);

    std::string cover = lab::onePagePdf("Cover");
    // The first eight characters are the whole version mark of the header, so the text keeps its
    // length and the offsets in the file stay right.
    write("cover.pdf", cover.replace(0, 8, "%PDF-1.4"));  // a collection takes no newer ones
    const std::string output = file("all.pdf"), document = file("cover.pdf"), xml = file("note.txt");
    // The note serves as the XML file although it holds none, so the content is not checked here.
    // In the collection it is not listed under its own name, but the listing has an entry with
    // "Datei 1".
    EXPECT_EQ(Provider::CreatePdfCollection(output.c_str(), nullptr, document.c_str(), nullptr, xml.c_str(),
                                            nullptr, nullptr, nullptr, 0, false),
              0);
    EXPECT_THAT(lab::run({"qpdf", "--list-attachments", output}).text, testing::HasSubstr("Datei 1"));
}
