#include <gtest/gtest.h>

#include <fstream>

#include "pdf/Pdf.h"
#include "pdf/PdfSign.h"
#include "tests/lab/Lab.h"
#include "tests/pdf/Samples.h"

namespace {
CPdfSignature invisible() {
    CPdfSignature signature;
    signature.reason = "Freigabe (Teil 1)";
    signature.location = "Köln\\Süd";
    signature.signerName = "Test Prüferin";
    signature.date = "D:20260115120000+01'00'";
    signature.reservedSize = 4000;
    return signature;
}

// Reserves, lets openssl sign the prepared bytes, and saves.
int sign(const std::string& in, const std::string& out, const CPdfSignature& signature = invisible()) {
    CPdfSign signer;
    if (const int error = signer.SignPDFFile(in, signature)) return error;
    const std::string tbs = out + ".tbs";
    const std::string cms = out + ".cms";
    std::ofstream(tbs, std::ios::binary) << signer.GetPreparedBytes();
    const auto made = lab::run({"openssl", "cms", "-sign", "-binary", "-cades", "-in", tbs, "-outform", "DER",
                                "-signer", lab::get().file("rsa.pem"), "-inkey", lab::get().file("rsa.key"),
                                "-certfile", lab::get().file("ca.pem"), "-out", cms});
    EXPECT_EQ(made.code, 0) << made.text;
    return signer.SaveSignature(out, lab::readFile(cms));
}

// How many signatures fit the file's bytes. Certificates are not judged.
int validSignatures(const std::string& path) {
    const std::string text = lab::run({"pdfsig", "-nocert", path}).text;
    int count = 0;
    for (size_t pos = 0; (pos = text.find("Signature is Valid.", pos)) != text.npos; ++pos) ++count;
    return count;
}

class PdfSigning : public testing::Test {
protected:
    samples::Folder folder;
};

TEST_F(PdfSigning, EveryKindOfFile) {
    const std::string plain = folder.write("plain.pdf", samples::onePage());
    for (const auto& option : {"--object-streams=generate", "--linearize", "--object-streams=preserve"}) {
        const std::string in = folder.file("in.pdf");
        const std::string out = folder.file("out.pdf");
        ASSERT_EQ(lab::run({"qpdf", option, plain, in}).code, 0);
        ASSERT_EQ(sign(in, out), 0) << option;
        EXPECT_TRUE(lab::pdfSound(out)) << option;
        EXPECT_TRUE(lab::pdfSignaturesValid(out)) << option;
        EXPECT_TRUE(samples::read(out).starts_with(samples::read(in)));
        const std::string again = folder.file("again.pdf");
        ASSERT_EQ(sign(out, again), 0) << option;
        EXPECT_TRUE(lab::pdfSound(again)) << option;
        EXPECT_EQ(validSignatures(again), 2) << option;
    }
}
}
