/*
 * Loads certificates from a key folder and from a signed message, and reads their fields by name
 * and by index. A second test takes messages apart with CCms and checks how it reports input that
 * holds no message.
 */
#include <filesystem>

#include "crypto-ssl/CertHandlerSSL.h"
#include "crypto-ssl/CmsSSL.h"
#include "crypto/PKCS7.h"
#include "der/TokHelp.h"
#include "tests/crypto/OpensslSigner.h"

using namespace CordelCryptoSSL;
using platform::Bytes;

TEST(Records, OfAKeyFolderAndOfAMessage) {
    const auto folder = lab::get().file("keys");
    std::filesystem::create_directory(folder);
    // The entry is looked up as "card1", the file name without ".cert.pem".
    std::filesystem::copy_file(lab::get().file("p256.pem"), folder / "card1.cert.pem");
    auto entry = CCertHandler::GetEntrySSL(folder, "card1");
    ASSERT_TRUE(entry);
    EXPECT_TRUE(std::ranges::equal(entry->GetX509Cert(), lab::get().der("p256")));
    // The name comes in Latin-1, where \xFC is one character. The literal is split because the
    // letters "fe" after it would otherwise be read as more hexadecimal digits.
    EXPECT_EQ(entry->GetSubject(),
              "C=DE, O=Test Lab, CN=Test Pr\xFC"
              "ferin P-256");
    EXPECT_EQ(entry->GetSignatureAlg(), "ecdsa-with-SHA256");
    EXPECT_TRUE(entry->GetNotAfter().ends_with("sec"));
    EXPECT_EQ(entry->GetCertFieldSSL("ISSUER"), "C=DE, O=Test Lab, CN=Test Ca");
    // Field names are case-sensitive here, so the lower-case one yields nothing.
    EXPECT_FALSE(entry->GetCertFieldSSL("issuer"));

    EXPECT_EQ(CCertInfo::GetFieldName(0), "Subject");
    EXPECT_EQ(entry->GetNumberOfDetails(0), 7);
    EXPECT_EQ(entry->GetDetails(0, 3), "O=Test Lab");
    EXPECT_EQ(entry->GetDetails(10, 0), "2");
    EXPECT_EQ(entry->GetDetails(11, 0), "");
    entry->SetCertID("45");
    EXPECT_EQ(entry->GetCertFieldSSL("CERTID"), "45");

    EXPECT_FALSE(CCertHandler::GetEntrySSL(folder, "card2"));
    // A failed load also drops the certificate held before, so the entry doesn't keep an outdated
    // one.
    EXPECT_EQ(entry->SetX509Cert(text("none")), CCertInfo::noCertificate);
    EXPECT_TRUE(entry->GetX509Cert().empty());

    const auto signer = CCertHandler::GetCertFromPKCS7(sign("rsa"));
    ASSERT_TRUE(signer);
    EXPECT_TRUE(std::ranges::equal(signer->GetX509Cert(), lab::get().der("rsa")));
}

TEST(Records, OfMessages) {
    const CCms message(sign("rsa", {"-nodetach"}));
    EXPECT_EQ(message.getError(), 0);
    ASSERT_TRUE(message.getDataContent());
    EXPECT_EQ(message.getDataContent()->getPbCmsData(), CTokHelp::hexToBin("06092A864886F70D010702"));
    Bytes data;
    EXPECT_EQ(CCms::GetData(message.getPbCms(), data), 0);
    EXPECT_EQ(data, text("some text"));
    // A detached message has no data to give.
    EXPECT_EQ(CCms::GetData(sign("rsa"), data), -1);
    for (const Bytes& none : {Bytes(), text("none")}) {
        EXPECT_EQ(CCms(none).getError(), CCms::noContentType);
        EXPECT_FALSE(CCms(none).getDataContent());
    }
}
