/*
 * Tests how certificates are reached by store and position, how long a PIN keeps a key unlocked,
 * and what a record tells about a certificate. The positions, such as lab::pin and lab::p256, are
 * entries of the lab's store MY. Where a value changes with each new certificate, openssl is asked
 * for it and its output is brought into the same form. The secret prompt is shared by the process,
 * so the session test sets its own and takes it out again.
 */
#include "crypto/CertHandler.h"

#include "crypto/CertInfo.h"
#include "crypto/SignMessage.h"
#include "platform/Prompt.h"
#include "tests/lab/Lab.h"

using namespace CordelCrypto;

namespace {

TEST(CertHandler, SessionsKeepTheKeyUnlocked) {
    lab::get();
    int asked = 0;
    std::string answer = "wrong";
    // The prompt refers to local variables of this test and must be removed before they go out of
    // scope.
    platform::setSecretPrompt([&](const std::string&) {
        ++asked;
        return answer;
    });
    const auto open = [](int position, bool test) {
        return CCertHandler::GetEntryPINHandle("MY", position, test, 1);
    };
    EXPECT_EQ(open(lab::pin, true), nullptr);
    answer = lab::pinText;
    // How often a wrong PIN is asked for does not matter here, so counting starts again with the
    // right one.
    asked = 0;
    unsigned long* const first = open(lab::pin, true);
    // The second session for the same key gets a handle of its own but must not ask again.
    unsigned long* const second = open(lab::pin, false);
    ASSERT_TRUE(first && second && first != second);
    platform::Bytes signature;
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(CSignMessage::SignBlob(platform::bytesOf("data"), CCertHandler::GetSigner(lab::pin), {},
                                         signature),
                  0);
    const auto file = lab::get().store() / "MY/07-pin.pem";
    // With its file moved away, the certificate can only come from the open session. The file is
    // moved back at once, since other tests share the store.
    std::filesystem::rename(file, lab::get().file("away.pem"));
    EXPECT_EQ(CCertHandler::GetSigner(lab::pin).certificate, lab::get().der("pin"));
    std::filesystem::rename(lab::get().file("away.pem"), file);

    EXPECT_TRUE(CCertHandler::ReleaseHandle(first));
    // A handle can be released just once. The key stays unlocked all the same, because the second
    // session is still open.
    EXPECT_FALSE(CCertHandler::ReleaseHandle(first));
    EXPECT_EQ(
        CSignMessage::SignBlob(platform::bytesOf("data"), CCertHandler::GetSigner(lab::pin), {}, signature),
        0);
    // One question has served two sessions and four signatures.
    EXPECT_EQ(asked, 1);

    EXPECT_TRUE(CCertHandler::ReleaseHandle(second));
    // The last session is closed, so signing needs the PIN again and fails with the wrong one.
    answer = "wrong";
    EXPECT_EQ(
        CSignMessage::SignBlob(platform::bytesOf("data"), CCertHandler::GetSigner(lab::pin), {}, signature),
        CSignMessage::notSigned);
    platform::setSecretPrompt({});

    EXPECT_EQ(open(-1, false), nullptr);
    EXPECT_EQ(open(1000, false), nullptr);
    EXPECT_EQ(CCertHandler::GetEntryPINHandle("none", 0, false, 1), nullptr);
    EXPECT_FALSE(CCertHandler::ReleaseHandle(nullptr));
}

TEST(CertHandler, RecordsShowTheFieldsOfACertificate) {
    const platform::Bytes der = lab::get().der("p256");
    const auto record = CCertHandler::GetEntry("my", lab::p256);
    ASSERT_TRUE(record);
    // Keeps what stands between the first '=' and the line end. For "a=bc" and a line end, the
    // size is 5 and '=' is at 1, so 5 - 1 - 2 = 2 characters remain: "bc".
    const auto openssl = [&](const char* option) {
        std::string text =
            lab::run({"openssl", "x509", "-noout", option, "-in", lab::get().file("p256.pem")}).text;
        return text.substr(text.find('=') + 1, text.size() - text.find('=') - 2);
    };
    // Keywords are found in upper and lower case. Names come in Latin-1, where \xFC is "ü"; the
    // literal is split behind it because the "f" that follows would be read as another hex digit.
    const std::pair<const char*, std::string> fields[] = {
        {"VERSION", "2"},
        {"serialnumber", CCertInfo::getSerialNum(der)},
        {"KEYUSAGE", "224"},
        {"USER",
         "C=DE, O=Test Lab, CN=Test Pr\xFC"
         "ferin P-256"},
        {"DISPLAYNAME",
         "Test Pr\xFC"
         "ferin P-256"},
        {"ISSUER", "C=DE, O=Test Lab, CN=Test Ca"},
        {"RESTRICTION", ""},
        {"CSP", ""},
    };
    for (const auto& [keyword, value] : fields) EXPECT_EQ(record->GetCertField(keyword), value) << keyword;
    EXPECT_FALSE(record->GetCertField("COLOUR"));
    std::string fingerprint = openssl("-fingerprint");
    std::erase(fingerprint, ':');
    EXPECT_EQ(record->GetFingerPrint(), fingerprint);
    // In the middle of a minute that openssl shows in UTC and we in local time
    EXPECT_EQ(record->GetNotBefore().substr(13), openssl("-startdate").substr(9, 6))
        << record->GetNotBefore();
    EXPECT_EQ(record->GetSubPubKeyAlg(), "ECC");

    EXPECT_EQ(record->GetDetails(0, 5),
              "CN=Test Pr\xFC"
              "ferin P-256");
    // A part that the name does not have gives a message, not an empty text.
    EXPECT_EQ(record->GetDetails(0, 2), "No locality!");
    EXPECT_EQ(record->GetDetails(1, 2), "O=Test Lab");
    // Field 1 has six details, numbered 0 to 5, so 6 is the first behind the end.
    EXPECT_EQ(record->GetDetails(1, 6), "");
    EXPECT_EQ(record->GetDetails(7, 3), fingerprint);
    EXPECT_EQ(record->GetNumberOfDetails(0), 7);
    EXPECT_EQ(record->GetNumberOfDetails(1), 6);
    EXPECT_EQ(CCertRecord::GetFieldName(10), "Version");
    EXPECT_EQ(CCertRecord::GetFieldName(11), "");

    EXPECT_EQ(CCertInfo::GetCertRaw(lab::p256), der);
    EXPECT_FALSE(CCertInfo::GetCertRaw(-1));
    // The number of certificates is itself the first position that is not valid.
    EXPECT_FALSE(CCertInfo::GetCertRaw(CCertInfo::GetNumCerts()));
    EXPECT_EQ(CCertHandler::GetIndexByFingerprint(CCertInfo::getFingerprint(der, HashNumber::sha1)),
              lab::p256);
    EXPECT_EQ(CCertHandler::GetIndexByFingerprint("00"), -1);
    EXPECT_EQ(CCertHandler::GetNumEntries("CA"), 1);
    // An unknown store gives -2, which keeps it apart from a store with no entries.
    EXPECT_EQ(CCertHandler::GetNumEntries("none"), -2);
    EXPECT_FALSE(CCertHandler::GetEntry(platform::bytesOf("no certificate")));
}

TEST(CertHandler, FindsTheCertificatesOfASigner) {
    lab::get();
    platform::Bytes message;
    ASSERT_EQ(
        CSignMessage::SignBlob(platform::bytesOf("data"), CCertHandler::GetSigner(lab::rsa), {}, message), 0);
    const auto name = [](const std::optional<CCertRecord>& record) {
        return record ? record->GetDisplayName() : "none";
    };
    EXPECT_EQ(name(CCertHandler::GetCertFromPKCS7(message)), "Test Signer RSA");
    // Counting starts at the issuer, not at the signer, and a position behind the end gives the
    // last certificate of the chain.
    EXPECT_EQ(name(CCertHandler::GetCertFromPKCS7Chain(message, 0)), "Test Ca");
    EXPECT_EQ(name(CCertHandler::GetCertFromPKCS7Chain(message, 1)), "Test Root");
    EXPECT_EQ(name(CCertHandler::GetCertFromPKCS7Chain(message, 1000)), "Test Root");
    EXPECT_EQ(name(CCertHandler::GetCertFromPKCS7(platform::bytesOf("no message"))), "none");
    EXPECT_EQ(name(CCertHandler::GetCertFromPKCS7Chain({}, 0)), "none");
}

}  // namespace
