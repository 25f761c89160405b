#include <gtest/gtest.h>

#include "crypto/CertStore.h"
#include "crypto/Hash.h"
#include "crypto/PKCS7.h"
#include "tests/lab/Lab.h"

using namespace CordelCrypto;

namespace {

platform::Bytes text(const std::string& s) {
    return {s.begin(), s.end()};
}

// Signed by openssl with a key of the lab.
platform::Bytes sign(const std::string& signer, const std::vector<std::string>& more = {}) {
    auto& lab = lab::get();
    auto content = lab.file("content.txt"), message = lab.file("message.p7s");
    lab::writeFile(content, text("some text"));
    std::vector<std::string> command = {"openssl",  "cms",
                                        "-sign",    "-binary",
                                        "-md",      "sha256",
                                        "-signer",  lab.file(signer + ".pem"),
                                        "-inkey",   lab.file(signer + ".key"),
                                        "-in",      content,
                                        "-outform", "DER",
                                        "-out",     message};
    command.insert(command.end(), more.begin(), more.end());
    auto made = lab::run(command);
    EXPECT_EQ(made.code, 0) << made.text;
    return lab::readFile(message);
}

TEST(Pkcs7Signatures, OfAllKindsVerify) {
    const std::vector<std::string> pss = {"-keyopt", "rsa_padding_mode:pss", "-keyopt",
                                          "rsa_pss_saltlen:digest"};
    const std::pair<std::string, std::vector<std::string>> kinds[] = {
        {"rsa", {}}, {"rsa", pss}, {"rsa", {"-nodetach"}}, {"p256", {}}, {"p384", {}}, {"p521", {}}};
    const auto digest = CHash::calculateHashBin(text("some text"), 4);
    for (const auto& [signer, more] : kinds) {
        auto message = sign(signer, more);
        EXPECT_EQ(CPKCS7::Verify(message), 0) << signer;
        EXPECT_EQ(CPKCS7::isRSASSA_PSS_Signature(message), more == pss);
        EXPECT_EQ(CPKCS7::GetHash(message), digest);

        message[message.size() - 5] ^= 1;
        EXPECT_EQ(CPKCS7::Verify(message), CPKCS7::notVerified) << signer;
    }
    EXPECT_EQ(CPKCS7::Verify(sign("rsa", {"-nocerts"})), CPKCS7::notVerified);
    EXPECT_EQ(CPKCS7::Verify(text("no message")), CPKCS7::notVerified);
}

// Without signed attributes the digest is in the signature alone.
TEST(Pkcs7Signatures, DigestFromTheBareSignature) {
    EXPECT_EQ(CPKCS7::GetHash(sign("rsa", {"-noattr"})), CHash::calculateHashBin(text("some text"), 4));

    auto& lab = lab::get();
    auto value = lab.file("value.sig"), content = lab.file("content.txt");
    const std::pair<const char*, int> digests[] = {{"-sha1", 1},   {"-ripemd160", 2}, {"-md5", 3},
                                                   {"-sha256", 4}, {"-sha384", 5},    {"-sha512", 6}};
    for (auto [option, number] : digests) {
        ASSERT_EQ(
            lab::run({"openssl", "dgst", option, "-sign", lab.file("rsa.key"), "-out", value, content}).code,
            0);
        auto recovered = CPKCS7::GetHashFromPKCS1Signature(lab::readFile(value), lab.der("rsa"));
        ASSERT_TRUE(recovered) << option;
        EXPECT_EQ(recovered->algorithm, number);
        EXPECT_EQ(recovered->hash, CHash::calculateHashBin(text("some text"), number));
    }
    EXPECT_FALSE(CPKCS7::GetHashFromPKCS1Signature(lab::readFile(value), lab.der("p256")));
    EXPECT_FALSE(CPKCS7::GetHashFromPKCS1Signature(platform::Bytes(256, 7), lab.der("rsa")));
}

TEST(CertStoreMessages, OpensslIsUnderstoodBothWays) {
    auto& lab = lab::get();
    const auto secret = text("for your eyes only");
    platform::Bytes message, opened;
    ASSERT_EQ(CCertStore::EncryptMsgMulti({lab.der("rsa"), lab.der("p256")}, secret, message), 0);
    EXPECT_EQ(CCertStore::DecryptMsg(message, opened), 0);
    EXPECT_EQ(opened, secret);

    lab::writeFile(lab.file("sealed.p7m"), message);
    auto read =
        lab::run({"openssl", "cms", "-decrypt", "-binary", "-inform", "DER", "-in", lab.file("sealed.p7m"),
                  "-recip", lab.file("rsa.pem"), "-inkey", lab.file("rsa.key")});
    EXPECT_EQ(read.text, "for your eyes only");

    EXPECT_EQ(CCertStore::EncryptMsgMulti({}, secret, message), CCertStore::noRecipient);
    EXPECT_EQ(CCertStore::EncryptMsgMulti({text("x")}, {}, message), CCertStore::noData);
    EXPECT_EQ(CCertStore::EncryptMsgMulti({text("x")}, secret, message), CCertStore::badCertificate);
    EXPECT_EQ(CCertStore::DecryptMsg(secret, opened), CCertStore::notDone);
}

TEST(CertStore, ByName) {
    auto& lab = lab::get();
    platform::Bytes certificate;
    EXPECT_EQ(CCertStore::GetCertNum("my"), 7);
    EXPECT_EQ(CCertStore::GetCertNum("Root"), 0);
    EXPECT_EQ(CCertStore::GetCert("My", lab::p256, certificate), 0);
    EXPECT_EQ(certificate, lab.der("p256"));
    EXPECT_EQ(CCertStore::GetCert("MY", 7, certificate), CCertStore::noCertificate);
    EXPECT_EQ(CCertStore::GetCert("MY", -1, certificate), CCertStore::noCertificate);
    EXPECT_EQ(CCertStore::GetCert("AddressBook", 0, certificate), CCertStore::noCertificate);
    EXPECT_EQ(CCertStore::GetCert("CA", 0, certificate), CCertStore::noStore);
}

}
