/*
 * Signs plain files, detached and with the content enclosed, and has openssl verify the messages.
 * Around that it tries chain certificates, sessions, the signing of a file's hash, and time stamps
 * fetched directly or through a proxy. The server address and the proxy are settings of the
 * library that last beyond a call, so they have to be taken back. Refusals are checked by their
 * exact codes, because callers tell the cases apart by them.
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

void write(const std::string& name, const std::string& content) {
    std::ofstream(file(name)) << content;
}

class Signing : public testing::Test {
protected:
    void SetUp() override {
        get();
        // Written anew before each test, so that none depends on what another left.
        write("letter.txt", "Dear Sir or Madam");
    }
    void TearDown() override { setTsServerUrl(nullptr); }
};

TEST_F(Signing, DetachedAndEnveloping) {
    const auto input = file("letter.txt"), output = file("letter.p7s");
    for (bool timestamp : {false, true}) {
        setTsServerUrl(timestamp ? get().tsaUrl().c_str() : nullptr);
        for (int signer : {lab::rsa, lab::p256, lab::p521}) {
            ASSERT_EQ(SignDocumentDetached2008(input.c_str(), output.c_str(), signer, nullptr, 1, nullptr, 0),
                      0);
            // With -cades openssl also demands the attribute that ties the signature to the
            // signer's certificate.
            EXPECT_TRUE(lab::cmsVerifies(output, input, {"-cades"}));
            uint32_t size = 0;
            EXPECT_EQ(GetPKCS7Size(signer, &size, 1), 0);
            // The size is an upper bound for the detached message, and it is compared just for
            // messages without a time stamp. This must come before the enveloping call, which
            // writes to the same output.
            EXPECT_TRUE(timestamp || std::filesystem::file_size(output) <= size);
            ASSERT_EQ(
                SignDocumentEnveloped2008(input.c_str(), output.c_str(), signer, nullptr, 3, nullptr, 0), 0);
            // No data file is given, because the content is inside.
            EXPECT_TRUE(lab::cmsVerifies(output));
            EXPECT_EQ(PKCS7_isPkcs7mFile(output.c_str()), 0);
        }
    }
    const auto missing = file("missing.txt");
    EXPECT_EQ(SignDocumentDetached(missing.c_str(), output.c_str(), lab::rsa, nullptr), -1012);
    // Input and output are the same file, which would overwrite what is being signed.
    EXPECT_EQ(SignDocumentDetached(input.c_str(), input.c_str(), lab::rsa, nullptr), -35);
    EXPECT_EQ(SignDocumentDetached(input.c_str(), output.c_str(), 99, nullptr), -24);
    uint32_t size = 5;
    // Indices start at 0, so the number of certificates is the first index without one. size must
    // keep its 5.
    EXPECT_EQ(GetPKCS7Size(GetNumCert(), &size, 1), -28);
    EXPECT_EQ(size, 5u);
}

// Not the error of a lost card, for which a server would end its session.
TEST_F(Signing, ContentLargerThanTheMemory) {
    const auto input = file("huge.bin"), output = file("huge.p7m");
    std::ofstream(input) << "x";
    // 2 to the power of 43 bytes are 8 TiB. On file systems with sparse files the added part is a
    // hole and takes hardly any space; elsewhere resize_file may throw.
    std::filesystem::resize_file(input, uint64_t{1} << 43);
    EXPECT_EQ(SignDocumentEnveloped2008(input.c_str(), output.c_str(), lab::rsa, nullptr, 1, nullptr, 0),
              -58);
    std::filesystem::remove(input);
}

TEST_F(Signing, ChainCertificatesAreEmbedded) {
    const auto ca = get().der("ca");
    // The record just points into ca, which has to live until the signing call has returned.
    const _ASN1_CERT_BLOB chain[] = {{ca.data(), static_cast<int32_t>(ca.size())}};
    const auto input = file("letter.txt"), output = file("chain.p7s");
    ASSERT_EQ(SignDocumentDetached2008(input.c_str(), output.c_str(), lab::rsa, nullptr, 1, chain, 1), 0);
    const auto message = lab::readFile(output);
    const auto length = static_cast<uint32_t>(message.size());
    // The signer's own certificate and the one from the chain.
    EXPECT_EQ(PKCS7_GetCertNum(message.data(), length), 2);

    // With a broken one nobody could read the message.
    auto longer = ca;
    longer.push_back(0);
    const auto pem = lab::readFile(get().file("ca.pem"));
    lab::writeFile(file("one.pdf"), platform::bytesOf(lab::onePagePdf("page")));
    // One byte too few, one byte too many, and PEM text where DER is expected. The views refer to
    // ca, longer and pem, so those must outlive the loop.
    for (const platform::ByteView broken :
         {platform::ByteView(ca).first(ca.size() - 1), platform::ByteView(longer), platform::ByteView(pem)}) {
        const _ASN1_CERT_BLOB link{broken.data(), static_cast<int32_t>(broken.size())};
        // The page itself is sound, so -56 can be put down to the certificate; the detached
        // signature must refuse with the same code.
        EXPECT_EQ(SignPDFDocument2008(file("one.pdf").c_str(), output.c_str(), lab::rsa, "", "", "", nullptr,
                                      nullptr, 1, &link, 1, nullptr, nullptr, 0, 0),
                  -56);
        EXPECT_EQ(SignDocumentDetached2008(input.c_str(), output.c_str(), lab::rsa, nullptr, 1, &link, 1),
                  -56);
    }
}

TEST_F(Signing, RecordsAreNeeded) {
    EXPECT_EQ(SignDocumentDetachedExp(nullptr), -1008);
    EXPECT_EQ(SignDocumentEnvelopedExp(nullptr), -1008);
    EXPECT_EQ(SignPDFDocumentExp(nullptr), -1008);
    EXPECT_EQ(SignPDFDocumentVisibleExp(nullptr), -1008);
}

TEST_F(Signing, HashOfAFile) {
    const auto input = file("letter.txt"), output = file("hash.p7s");
    // The function is given the file and hashes it itself. The result verifies like a detached
    // signature over the file.
    ASSERT_EQ(SignHash(input.c_str(), output.c_str(), lab::rsa, 1, nullptr), 0);
    EXPECT_TRUE(lab::cmsVerifies(output, input));
    // Without an output path the call still succeeds.
    EXPECT_EQ(SignHash(input.c_str(), nullptr, lab::rsa, 1, nullptr), 0);
    EXPECT_EQ(SignHash(file("missing.txt").c_str(), output.c_str(), lab::rsa, 1, nullptr), -1012);
}

TEST_F(Signing, Sessions) {
    auto session = OpenSignSession(lab::rsa);
    ASSERT_TRUE(session);
    EXPECT_EQ(CloseSignSession(session), 0);
    session = OpenSignSessionEx(lab::p256, 1, true);
    ASSERT_TRUE(session);
    // Each session is closed before the next one is opened.
    EXPECT_EQ(CloseSignSession(session), 0);
    // One past the last index, and then a negative one: both must give no session.
    EXPECT_FALSE(OpenSignSession(GetNumCert()));
    EXPECT_FALSE(OpenSignSession(-1));
}

TEST_F(Signing, TimeStamps) {
    const std::string data = "data";
    const auto* bytes = reinterpret_cast<const unsigned char*>(data.data());
    const auto url = get().tsaUrl();
    unsigned char token[cordelapi_room::timestampToken], response[cordelapi_room::timestampResponse];
    // Lengths of 0 are accepted here although they go with real buffers. The nonzero tooSmall
    // below is taken as the room.
    uint32_t tokenLength = 0, responseLength = 0;
    ASSERT_EQ(GetTimestampRFC3161(bytes, 4, url.c_str(), 1, token, &tokenLength, response, &responseLength),
              0);
    // The response wraps the token together with a status, so it has to be longer.
    EXPECT_GT(responseLength, tokenLength);
    lab::writeFile(get().file("token.tst"), {token, tokenLength});
    write("data.bin", data);
    EXPECT_TRUE(lab::tokenVerifies(get().file("token.tst"), get().file("data.bin")));
    EXPECT_TRUE(PKCS7_IsTimestamp(token, tokenLength));

    // Needs the length from the successful call above. The 100 bytes leave a margin in case the
    // next token comes out a little shorter.
    uint32_t tooSmall = tokenLength - 100;
    EXPECT_EQ(GetTimestampRFC3161(bytes, 4, url.c_str(), 1, token, &tooSmall, nullptr, nullptr), -93);
    // No data to stamp, and then an algorithm number that isn't known: both are refused with -95.
    // A server without an answer for the path gives -92.
    EXPECT_EQ(GetTimestampRFC3161(bytes, 0, url.c_str(), 1, token, &tokenLength, nullptr, nullptr), -95);
    EXPECT_EQ(GetTimestampRFC3161(bytes, 4, url.c_str(), 6, token, &tokenLength, nullptr, nullptr), -95);
    EXPECT_EQ(GetTimestampRFC3161(bytes, 4, get().server.url("/nowhere").c_str(), 1, token, &tokenLength,
                                  nullptr, nullptr),
              -92);
}

TEST_F(Signing, TimeStampsComeThroughTheProxy) {
    // The lab's server answers for itself when it is asked as a proxy.
    const unsigned char data[] = {1};
    unsigned char token[cordelapi_room::timestampToken];
    auto fetch = [&](const char* url) {
        uint32_t length = 0;
        return GetTimestampRFC3161(data, 1, url, 1, token, &length, nullptr, nullptr);
    };
    // Names under .invalid never resolve, so without a proxy the server can't be reached, which is
    // -91. With the proxy any other result will do: it shows that the request got through.
    EXPECT_EQ(fetch("http://tsa.invalid/tsa"), -91);
    ASSERT_TRUE(SetProxy(get().server.url().c_str()));
    EXPECT_NE(fetch("http://tsa.invalid/tsa"), -91);
    EXPECT_FALSE(SetProxy("socks=127.0.0.1:1"));
    // A list with one proxy for each scheme. The address is http, so the second entry must be
    // taken; nothing useful would answer at the first.
    ASSERT_TRUE(SetProxy(("https=127.0.0.1:1;http=" + get().server.url()).c_str()));
    EXPECT_NE(fetch("http://tsa.invalid/tsa"), -91);
    // The proxy would otherwise stay set for later requests. Getting -91 again shows that it is
    // gone.
    ASSERT_TRUE(ResetProxy());
    EXPECT_EQ(fetch("http://tsa.invalid/tsa"), -91);
}

}
