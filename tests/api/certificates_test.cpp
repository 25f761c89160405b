/*
 * Calls the flat certificate and message functions with certificates from the lab and compares the
 * answers with known values or with each other. Certificates are handed over as raw bytes with a
 * length, or as an index into the store. Messages are made during the test, one by signing a file
 * and one by encrypting for a recipient, and then taken apart again. Results come back in the
 * caller's buffers, so most tests prepare the room first and use a length only after its call has
 * succeeded.
 */
#include <gtest/gtest.h>

#include "api/cordelapi.h"
#include "tests/lab/Lab.h"

namespace {

class Certificates : public testing::Test {
protected:
    // Called only for its effect, before each test, as OfTheStore asks the interface for its count
    // before it touches the lab itself.
    void SetUp() override { lab::get(); }
};

TEST_F(Certificates, OfTheStore) {
    ASSERT_EQ(GetNumCert(), 7);
    const auto der = lab::get().der("rsa");
    // Has to stop the test on a difference, because the comparison below reads der.size() bytes
    // from a bare pointer.
    ASSERT_EQ(GetCertRawLength(lab::rsa), std::ssize(der));
    EXPECT_TRUE(std::equal(der.begin(), der.end(), GetCertRaw(lab::rsa)));
    EXPECT_EQ(GetCertRaw(7), nullptr);

    char text[cordelapi_room::certificateField] = "untouched";
    // The 5 doesn't limit the output: the display name below is written in full and sets it to 15,
    // the terminating zero not counted.
    int length = 5;
    // An unknown field name counts as success and leaves the text alone, whereas an index behind
    // the last certificate gives -1. Field names match in any case.
    EXPECT_EQ(GetCertField(lab::rsa, "nonsense", text, &length), 0);
    EXPECT_STREQ(text, "untouched");
    EXPECT_EQ(GetCertField(lab::rsa, "displayName", text, &length), 0);
    EXPECT_STREQ(text, "Test Signer RSA");
    EXPECT_EQ(length, 15);
    EXPECT_EQ(GetCertField(lab::rsa, "SERIALNUMBER", text, &length), 0);
    EXPECT_STREQ(text, CERT_getSerialNum(der.data(), static_cast<uint32_t>(der.size())));
    EXPECT_EQ(GetCertField(7, "DISPLAYNAME", text, &length), -1);
    EXPECT_EQ(GetCertKeyUsage(lab::rsa), 0xE0);
}

TEST_F(Certificates, ChainUpToTheRoot) {
    const auto signer = lab::get().der("rsa"), root = lab::get().der("root");
    std::vector<unsigned char> buffer(cordelapi_room::certificate);
    unsigned char* issuer = buffer.data();
    uint32_t length = 0;
    ASSERT_EQ(CERT_getNextChainCert(signer.data(), static_cast<uint32_t>(signer.size()), &issuer, &length),
              0);
    EXPECT_EQ(CERT_checkCertSignature(signer.data(), static_cast<uint32_t>(signer.size()), issuer, length),
              0);
    EXPECT_NE(CERT_getNextChainCert(root.data(), static_cast<uint32_t>(root.size()), &issuer, &length), 0);
}

// Callers make strings of what they get.
TEST_F(Certificates, TextsAreNeverMissing) {
    const auto root = lab::get().der("root");
    const auto length = static_cast<uint32_t>(root.size());
    std::map<std::string, std::string> extensions;
    // Runs one index too far on purpose. The last round stores an empty value under an empty name,
    // which at("") below relies on, since at() throws for a missing key.
    for (int i = 0; i <= CERT_getExtensionNum(root.data(), length); ++i)
        extensions[CERT_getExtensionOID(root.data(), length, i)] =
            CERT_getExtensionValue(root.data(), length, i);
    EXPECT_EQ(extensions.at("2.5.29.19"), "") << "constraints have no wording";
    EXPECT_EQ(extensions.at(""), "") << "behind the last one";
    EXPECT_STREQ(CERT_getSubject(nullptr, 0), "");
    EXPECT_STREQ(CERT_getFingerprint(root.data(), length, 7), "");
    EXPECT_STREQ(CERT_A_getSubject(nullptr, 0), "");
}

// The signer's entry leads to the certificate that is in the message.
TEST_F(Certificates, OfAMessage) {
    const auto input = lab::get().file("letter.txt"), output = lab::get().file("letter.p7m");
    lab::writeFile(input, platform::Bytes{'t', 'e', 'x', 't'});
    ASSERT_EQ(SignDocumentEnveloped2008(input.c_str(), output.c_str(), lab::p256, nullptr, 1, nullptr, 0), 0);
    const auto message = lab::readFile(output);
    const auto size = static_cast<uint32_t>(message.size());
    std::vector<unsigned char> certificate(size), entry(size);
    unsigned char* item = certificate.data();
    uint32_t length = 0, entryLength = 0;
    ASSERT_EQ(PKCS7_GetCertNum(message.data(), size), 1);
    ASSERT_EQ(PKCS7_GetCert(message.data(), size, 0, &item, &length), 0);
    // Moves on to the second buffer so that the certificate stays intact for the comparison of
    // serial number and issuer.
    item = entry.data();
    ASSERT_EQ(PKCS7_GetSignerCertNum(message.data(), size), 1);
    ASSERT_EQ(PKCS7_GetSignerCert(message.data(), size, 0, &item, &entryLength), 0);
    EXPECT_STREQ(CERT_S_getSerial(entry.data(), entryLength), CERT_getSerialNum(certificate.data(), length));
    EXPECT_STREQ(CERT_S_getIssuerName(entry.data(), entryLength), CERT_getIssuer(certificate.data(), length));
    EXPECT_EQ(PKCS7_GetCert(message.data(), size, 1, &item, &length), -1);

    unsigned char data[4];
    // Without a buffer the call only reports the length, which must be 4 before anything is
    // written to the four bytes of data.
    ASSERT_EQ(PKCS7_GetData(message.data(), size, nullptr, &length), 0);
    ASSERT_EQ(length, 4u);
    ASSERT_EQ(PKCS7_GetData(message.data(), size, data, &length), 0);
    EXPECT_EQ(std::string(data, data + 4), "text");

    EXPECT_STREQ(PKCS7_GetHashAlgo(message.data(), size, 0, &length), "2.16.840.1.101.3.4.2.1");
    EXPECT_NEAR(static_cast<double>(PKCS7_GetSigningTime(message.data(), size)), time(nullptr), 60);
    EXPECT_EQ(PKCS7_Verify(message.data(), size), 0);
    EXPECT_FALSE(PKCS7_IsTimestamp(message.data(), size));
    // The four bytes are the plain text and no message, so there is no version to report.
    EXPECT_EQ(PKCS7_GetVersion(data, 4), 0xFFFFFFFF);
}

TEST_F(Certificates, MessagesForRecipients) {
    auto recipient = lab::get().der("rsa");
    const unsigned char secret[] = "secret";
    // The encrypting call isn't told how large the room is, as length is 0 on entry, so the caller
    // has to reckon it beforehand.
    std::vector<unsigned char> message(recipient.size() + sizeof secret + cordelapi_room::encryptionOverhead);
    uint32_t length = 0, dataLength = 0;
    ASSERT_EQ(CertStore_EncryptMsg(recipient.data(), static_cast<uint32_t>(recipient.size()), secret,
                                   sizeof secret, message.data(), &length),
              0);
    EXPECT_EQ(PKCS7_GetCipherCertNum(message.data(), length), 1);
    std::vector<unsigned char> data(length);
    ASSERT_EQ(CertStore_DecryptMsg(message.data(), length, data.data(), &dataLength), 0);
    // The 7 bytes include the terminating zero, without which the text comparison below would read
    // on.
    ASSERT_EQ(dataLength, sizeof secret);
    EXPECT_STREQ(reinterpret_cast<char*>(data.data()), "secret");
    EXPECT_EQ(CertStore_EncryptMsg(nullptr, 0, secret, 6, message.data(), &length), -200);
    EXPECT_EQ(CertStore_EncryptMsg(recipient.data(), 10, secret, 6, nullptr, &length), -202);
}

}
