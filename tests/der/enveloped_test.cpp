/*
 * Reads encrypted CMS messages and checks the parts found in them: recipients, encrypted content,
 * originator and unprotected attributes. One message comes from the openssl tool, another is put
 * together by hand because it needs parts that the first one lacks. Broken input shows up in
 * getError(), which has to be asked before the parts are used.
 */
#include <gtest/gtest.h>

#include <set>

#include "der/Pkcs7.h"
#include "tests/lab/Lab.h"

using platform::Bytes;

namespace {

TEST(EnvelopedData, ReadsRecipientsOfEveryKind) {
    const auto plain = lab::get().file("plain"), message = lab::get().file("message.p7m");
    lab::writeFile(plain, platform::bytesOf("for two"));
    // Each kind of key leads to another kind of recipient: the RSA certificate to key transport,
    // the elliptic curve one to key agreement, the secret key to a key encryption key.
    const lab::Output encryption =
        lab::run({"openssl", "cms", "-encrypt", "-in", plain, "-outform", "DER", "-out", message, "-aes128",
                  "-recip", lab::get().file("rsa.pem"), "-recip", lab::get().file("p256.pem"), "-secretkey",
                  "00CF3BA3E3CC6CC2887CA4115725F521", "-secretkeyid", "01"});
    ASSERT_EQ(encryption.code, 0) << encryption.text;

    const Bytes bytes = lab::readFile(message);
    const CAsn1_Pkcs7 read(bytes);
    ASSERT_EQ(read.getError(), 0);
    const CAsn1_Pkcs7_Ed& data = *read.getEnvelopedData();
    EXPECT_EQ(data.getVersion(), 2);
    ASSERT_EQ(data.getRecipientInfos().size(), 3);
    // The recipients are a SET, so their order isn't relied on. A multiset still notices if one
    // kind turns up twice.
    std::multiset<int> kinds;
    for (const auto& recipient : data.getRecipientInfos()) kinds.insert(recipient.getKind());
    EXPECT_EQ(kinds, (std::multiset<int>{CAsn1_RecipientInfo::KeyTransport, CAsn1_RecipientInfo::KeyAgreement,
                                         CAsn1_RecipientInfo::KeyEncryptionKey}));
    EXPECT_GT(data.getEncryptedContentInfo()->getLength(), 16);
    EXPECT_EQ(data.getOriginatorInfo(), nullptr);
    EXPECT_EQ(data.getUnprotectedAttributes(), nullptr);

    // A message cut at any place must be reported as an error, from no octets at all up to all but
    // the last.
    for (size_t length = 0; length < bytes.size(); ++length)
        EXPECT_NE(CAsn1_Pkcs7(platform::ByteView(bytes).first(length)).getError(), 0);
}

TEST(EnvelopedData, ReadsTheOptionalParts) {
    const auto element = [](uint8_t tag, std::initializer_list<platform::ByteView> parts) {
        return CASN1::encodeElement(tag, parts);
    };
    const Bytes certificate = lab::get().der("rsa"), crl = lab::readFile(lab::get().file("ca.crl"));
    // The outer [0] is the originator, the inner [0] and [1] hold its certificates and revocation
    // lists. The same certificate is put in twice and must count twice.
    const Bytes originator = element(0xA0, {element(0xA0, {certificate, certificate}), element(0xA1, {crl})});
    const Bytes attribute = hexTextToOctets("30 0A 06 03 55 04 03 31 03 02 01 05");
    const Bytes version = CASN1::encodeInt(2), recipients = element(0x31, {}), content = element(0x30, {});
    // The encoding is a temporary that is gone after this statement, while the getters are called
    // later. The object must not depend on it.
    const CAsn1_Pkcs7_Ed data(
        element(0x30, {version, originator, recipients, content, element(0xA1, {attribute})}));
    ASSERT_EQ(data.getError(), 0);
    EXPECT_EQ(data.getOriginatorInfo()->getCertificates().size(), 2);
    EXPECT_EQ(data.getOriginatorInfo()->getCrls().size(), 1);
    EXPECT_EQ(data.getUnprotectedAttributes()->getAttributeCount(), 1);

    // A SEQUENCE stands where the SET of recipients belongs.
    EXPECT_EQ(CAsn1_Pkcs7_Ed(element(0x30, {version, content, content})).getError(), CAsn1Base::Broken);
    // The tag alone is that of a known kind, but a version is not enough for a recipient.
    EXPECT_EQ(CAsn1_RecipientInfo(element(0xA3, {version})).getError(), CAsn1Base::Broken);
}

}
