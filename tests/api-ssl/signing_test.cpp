/*
 * Opens signing sessions on PKCS#12 files and signs letters, PDF documents, data and digests with
 * keys of several kinds, with and without a time stamp server. The openssl command and the lab's
 * helpers judge the results, so the library isn't checked against itself. A signature needs a
 * certificate and an open session for the same key. The time stamp server and the proxy are
 * settings of the library that outlast a call, so the tests reset them when they are done.
 */
#include <gtest/gtest.h>

#include <memory>

#include "api-ssl/cordelapissl.h"
#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"

// Documents signed with keys from PKCS#12 files.

namespace {

using lab::get;
using lab::Lab;
using Certificate = std::unique_ptr<void, decltype(&FreeCertX509)>;
using Session = std::unique_ptr<unsigned long, decltype(&CloseSignSessionSSL)>;

// Gives an owner that closes the session at the end of its scope. When opening fails the handle is
// null, the owner is empty and nothing is closed.
Session open(const std::string& path, const char* password = Lab::pkcs12Password, int* error = nullptr) {
    return {OpenSignSessionWithPINSSL(-1, -1, "", path.c_str(), password, nullptr, nullptr, 1, error),
            CloseSignSessionSSL};
}

// `name` also serves as the test's suffix and as the name of the certificate file. `newKey` and
// `more` go to the lab when it makes the PKCS#12 file.
struct Key {
    std::string name;
    std::vector<std::string> newKey = {}, more = {};
    std::vector<std::string> verification = {};  // options for openssl pkeyutl
};
// The first file is encrypted with the old 40-bit RC2 scheme, so reading such files is covered
// too. For "pss" openssl has to be told the padding and a salt as long as the digest.
const Key keys[] = {
    {"rsa", {}, {"-legacy", "-keypbe", "PBE-SHA1-RC2-40", "-certpbe", "PBE-SHA1-RC2-40", "-macalg", "sha1"}},
    {"pss",
     {"rsa-pss", "-pkeyopt", "rsa_keygen_bits:2048"},
     {},
     {"-pkeyopt", "rsa_padding_mode:pss", "-pkeyopt", "rsa_pss_saltlen:digest"}},
    {"p256"},
    {"p384"},
    {"p521"},
    {"brainpool", {"ec", "-pkeyopt", "ec_paramgen_curve:brainpoolP256r1"}},
};

class KeyFiles : public testing::TestWithParam<Key> {
protected:
    std::string file(const std::string& name) { return get().file(name).string(); }

    // Members are initialised in the order of their declaration, so the path must stay in front of
    // the two that open its file.
    const std::string path = get().pkcs12(GetParam().name, GetParam().newKey, GetParam().more).string();
    const Certificate certificate{GetCertX509_P12(path.c_str(), Lab::pkcs12Password), FreeCertX509};
    const Session session = open(path);
};

INSTANTIATE_TEST_SUITE_P(, KeyFiles, testing::ValuesIn(keys),
                         [](const auto& info) { return info.param.name; });

// This certificate ties its key to SHA-256, MGF1 with SHA-256 and a salt of at least 32 bytes. A
// signature with other parameters would be turned down by openssl.
TEST(BoundKeys, SignWithTheirOwnPssParameters) {
    const std::string path = get().pkcs12(
        "bound", {"rsa-pss", "-pkeyopt", "rsa_keygen_bits:2048", "-pkeyopt", "rsa_pss_keygen_md:sha256",
                  "-pkeyopt", "rsa_pss_keygen_mgf1_md:sha256", "-pkeyopt", "rsa_pss_keygen_saltlen:32"});
    const Certificate certificate{GetCertX509_P12(path.c_str(), Lab::pkcs12Password), FreeCertX509};
    const Session session = open(path);
    const std::string input = get().file("bound.txt"), output = get().file("bound.p7s");
    lab::writeFile(input, platform::Bytes(9, 'c'));
    ASSERT_EQ(SignDocumentDetachedSSL2008(input.c_str(), output.c_str(), certificate.get(), session.get(), 1,
                                          nullptr, 0),
              0);
    EXPECT_TRUE(lab::cmsVerifies(output, input));
}

TEST_P(KeyFiles, SignEveryKindOfDocument) {
    ASSERT_TRUE(certificate && session);
    const auto input = file("letter"), output = file("letter.p7s"), pdf = file("signed.pdf");
    lab::writeFile(input, platform::Bytes(1'000'000, 'c'));
    lab::writeFile(file("one.pdf"), platform::bytesOf(lab::onePagePdf("An invoice")));
    // The first round has no server and must give no time stamp; the second uses the lab's
    // authority. Both write to the same output files, so each check has to follow its own
    // signature.
    for (const std::string& server : {std::string(), get().tsaUrl()}) {
        SCOPED_TRACE(server);
        // In the round without a server there is nothing to look for, and this counts as passed.
        const auto isTimestamped = [&] {
            return server.empty() || lab::isTimestamped(lab::readFile(output));
        };
        setTsServerUrlSSL(server.c_str());
        ASSERT_EQ(SignDocumentDetachedSSL2008(input.c_str(), output.c_str(), certificate.get(), session.get(),
                                              1, nullptr, 0),
                  0);
        // With -cades openssl also checks that the signed attributes name the signer's certificate
        // by its digest.
        EXPECT_TRUE(lab::cmsVerifies(output, input, {"-cades"}));
        EXPECT_TRUE(isTimestamped());
        ASSERT_EQ(SignDocumentEnvelopedSSL2008(input.c_str(), output.c_str(), certificate.get(),
                                               session.get(), 3, nullptr, 0),
                  0);
        // No input file is passed because this message carries its content itself.
        EXPECT_TRUE(lab::cmsVerifies(output, {}, {"-cades"}));
        EXPECT_TRUE(isTimestamped());
        platform::Bytes token(cordelapi_room::timestampToken);
        // Goes in as the room in the buffer and comes back as the size of the token, which is 0
        // when no server is set.
        auto tokenLength = static_cast<uint32_t>(token.size());
        ASSERT_EQ(SignPDFDocumentSSL2008(file("one.pdf").c_str(), pdf.c_str(), "", "", nullptr, nullptr,
                                         certificate.get(), session.get(), 1, nullptr, 0, token.data(),
                                         &tokenLength, 0, nullptr),
                  0);
        EXPECT_EQ(tokenLength > 0, !server.empty());
        EXPECT_EQ(sslPKCS7_IsTimestamp(token.data(), tokenLength), !server.empty());
        EXPECT_TRUE(lab::pdfWholeAndSigned(pdf));
        EXPECT_TRUE(server.empty() || lab::isPdfTimestamped(pdf));
    }
    // Later tests would otherwise go on asking the lab's authority.
    setTsServerUrlSSL(nullptr);
}

// Signs the digest that openssl computed, then the four bytes of the data themselves. Both
// signatures must verify against the same digest file, which shows that the second function hashes
// with SHA-256 on its own.
TEST_P(KeyFiles, SignDigests) {
    const auto data = platform::bytesOf("data");
    lab::writeFile(file("data"), data);
    ASSERT_EQ(lab::run({"openssl", "dgst", "-sha256", "-binary", "-out", file("digest"), file("data")}).code,
              0);
    const auto digest = lab::readFile(file("digest"));
    platform::Bytes value(cordelapi_room::rawSignature);
    uint32_t length = 0;
    // Reads `value` and `length` by reference, so each call checks the latest signature. It
    // returns the output of openssl, in which the word "Success" is looked for.
    const auto verifies = [&] {
        lab::writeFile(file("value"), std::span(value).first(length));
        std::vector<std::string> command{
            "openssl", "pkeyutl",      "-verify",  "-certin",     "-inkey",   file(GetParam().name + ".pem"),
            "-in",     file("digest"), "-sigfile", file("value"), "-pkeyopt", "digest:sha256"};
        command.insert(command.end(), GetParam().verification.begin(), GetParam().verification.end());
        return lab::run(command).text;
    };
    ASSERT_EQ(
        SignHashRawSSL(digest.data(), 32, value.data(), &length, certificate.get(), session.get(), 1, 1), 0);
    EXPECT_NE(verifies().find("Success"), std::string::npos) << verifies();
    ASSERT_EQ(SignDataRawSSL(data.data(), 4, value.data(), &length, certificate.get(), session.get(), 1, 0),
              0);
    EXPECT_NE(verifies().find("Success"), std::string::npos) << verifies();
    // A SHA-256 digest has 32 bytes; a length of 20 is refused before anything is signed.
    EXPECT_EQ(
        SignHashRawSSL(digest.data(), 20, value.data(), &length, certificate.get(), session.get(), 1, 1),
        -24);
    EXPECT_EQ(SignDataRawSSL(nullptr, 4, value.data(), &length, certificate.get(), session.get(), 1, 0), -24);
}

TEST(KeyFile, SignsNothingWithoutData) {
    const Session session = open(get().pkcs12("rsa"));
    platform::Bytes value(cordelapi_room::rawSignature);
    uint32_t length = 0;
    // Both functions have the same parameters, so one loop can call them through a pointer.
    for (const auto sign : {SignDataRawSSL, SignHashRawSSL})
        EXPECT_EQ(sign(nullptr, 32, value.data(), &length, nullptr, session.get(), 1, 0), -24);
}

TEST(KeyFile, IsRefusedWithItsReason) {
    const std::string path = get().pkcs12("rsa"), input = get().file("letter"),
                      output = get().file("refused.p7s");
    lab::writeFile(input, platform::bytesOf("letter"));
    // A wrong or absent password gives -1421. A file that isn't PKCS#12 and one that doesn't exist
    // both give -1420, and an empty path gives -1419.
    struct {
        std::string path;
        const char* password;
        int error;
    } const rows[] = {
        {path, "other", -1421},       {path, nullptr, -1421}, {input, "other", -1420},
        {"/nowhere", "other", -1420}, {"", "", -1419},
    };
    for (const auto& row : rows) {
        int error = 0;
        EXPECT_FALSE(open(row.path, row.password, &error));
        EXPECT_EQ(error, row.error) << row.path;
        EXPECT_FALSE(GetCertX509_P12(row.path.c_str(), row.password));
    }

    // A key for another certificate, none at all, one that was closed.
    const Certificate certificate(GetCertX509_P12(path.c_str(), Lab::pkcs12Password), FreeCertX509);
    const auto other = open(get().pkcs12("p256"));
    // The temporary owner closes the session at the end of this statement, so what remains is the
    // value of a handle that is no longer open.
    SignSessionHandle closed = open(path).get();
    for (SignSessionHandle session : {other.get(), SignSessionHandle(), closed}) {
        EXPECT_EQ(SignDocumentDetachedSSL2008(input.c_str(), output.c_str(), certificate.get(), session, 1,
                                              nullptr, 0),
                  -24);
    }
    // None of the refused attempts may leave an output file behind.
    EXPECT_FALSE(std::filesystem::exists(output));
    // Closing a handle for the second time is reported and not carried out.
    EXPECT_EQ(CloseSignSessionSSL(closed), -1);
}

TEST(KeyFile, TimestampsComeThroughTheProxy) {
    // The lab's server answers for itself when it is asked as a proxy.
    std::string headers;
    get().server.on("http://tsa.invalid/tsa", [&](const lab::Request& request) {
        headers = request.headers;
        return lab::Response{"no time stamp"};
    });
    const unsigned char data[] = {1};
    unsigned char token[cordelapi_room::timestampToken];
    // Names under .invalid never resolve, so a direct request ends with -91. Through the proxy the
    // lab answers with something that isn't a token, which gives -92. The two codes thus show
    // which way a request went.
    const auto fetch = [&] {
        uint32_t length = 0;
        return GetTimestampRFC3161SSL(data, 1, "http://tsa.invalid/tsa", 1, token, &length, nullptr, nullptr);
    };
    EXPECT_EQ(fetch(), -91);
    SetProxySSL(true, ("127.0.0.1:" + std::to_string(get().server.port())).c_str(), "user", "p@ss:word", "",
                0);
    EXPECT_EQ(fetch(), -92);
    // Basic authentication joins user and password with a colon before encoding. The password
    // contains a colon and an at sign, which must arrive unchanged.
    EXPECT_NE(headers.find("Basic dXNlcjpwQHNzOndvcmQ="), std::string::npos) << headers;
    ResetProxySSL();
    EXPECT_EQ(fetch(), -91);
}

}
