/*
 * Makes CMS messages with the openssl helper and passes them to the library's functions for
 * verifying signatures, reading signing times, extracting data and certificates, and checking a
 * De-Mail. Forged variants are cut from intact messages with the views that platform::readCms
 * returns, which point into the message that was read. Trusted authorities sit in a store that
 * outlasts a single call, so the test of signing times fills and empties it in a fixed order.
 */
#include <gtest/gtest.h>

#include "api-ssl/cordelapissl.h"
#include "crypto-ssl/PKCS7SSL.h"
#include "crypto-ssl/VerifyMsgSSL.h"
#include "crypto/TimeStamp.h"
#include "platform/Cms.h"
#include "tests/crypto/OpensslSigner.h"

using CordelCryptoSSL::CPKCS7SSL;
using CordelCryptoSSL::CVerifyMsg;
using platform::Bytes;
using platform::ByteView;

namespace {

// Both texts are nine characters long, so a check that compared nothing but lengths would accept
// the wrong one.
const Bytes content = text("some text"), otherContent = text("same text");

int cmsVerify(const Bytes& message, const Bytes& data) {
    return sslCMS_Verify(message.data(), static_cast<uint32_t>(message.size()), data.data(),
                         static_cast<uint32_t>(data.size()));
}

// Flips the lowest bit of the last byte of `part` in a copy of the message. `part` has to be a
// non-empty view into `message` itself, since its offset is the difference of the two pointers. No
// length changes, so the structure still parses and the signature check has to notice: "some text"
// becomes "some texu".
Bytes changed(const Bytes& message, ByteView part) {
    Bytes copy = message;
    copy[static_cast<size_t>(part.data() + part.size() - 1 - message.data())] ^= 1;
    return copy;
}

struct Kind {
    const char* name;
    const char* signer;
    std::vector<std::string> options;
};
class KindsOfMessages : public testing::TestWithParam<Kind> {};
INSTANTIATE_TEST_SUITE_P(, KindsOfMessages,
                         testing::Values(Kind{"Sha1", "rsa", {"-md", "sha1"}}, Kind{"Sha256", "rsa", {}},
                                         Kind{"Md5", "rsa", {"-md", "md5"}},
                                         Kind{"Pss", "rsa", {"-keyopt", "rsa_padding_mode:pss"}},
                                         Kind{"Ecdsa", "p256", {}},
                                         Kind{"EcdsaSha512", "p521", {"-md", "sha512"}}),
                         [](const auto& kind) { return kind.param.name; });

// With signed attributes the signature covers the attributes, and these hold the digest of the
// content. With -noattr it covers the content directly. Both forms take different paths to the
// same verdict, so each algorithm is tried with both.
TEST_P(KindsOfMessages, CountOnlyIntact) {
    for (const bool withAttributes : {true, false}) {
        SCOPED_TRACE(withAttributes);
        auto options = GetParam().options;
        if (!withAttributes) options.push_back("-noattr");
        const Bytes detached = sign(GetParam().signer, options);
        options.push_back("-nodetach");
        const Bytes whole = sign(GetParam().signer, options);

        EXPECT_EQ(cmsVerify(detached, content), 0);
        // The two interfaces report a bad signature differently: -22 here, and 0x80000001 from
        // CheckSignDetached, whose unsigned constant needs the cast to int for the comparison.
        EXPECT_EQ(cmsVerify(detached, otherContent), -22);
        EXPECT_EQ(CPKCS7SSL::Verify(detached), -22) << "without its content";
        EXPECT_EQ(CVerifyMsg::CheckSignDetached(detached, content, {}), 0);
        EXPECT_EQ(CVerifyMsg::CheckSignDetached(detached, otherContent, {}), int(0x80000001));

        const auto read = platform::readCms(whole);
        // One forgery alters the content and one the signature value. A third alters the signed
        // attributes, which exist only in the first round of the loop.
        std::vector<Bytes> forged = {changed(whole, *read->content),
                                     changed(whole, read->signers[0].signature)};
        if (withAttributes) forged.push_back(changed(whole, read->signers[0].signedAttributesElement));
        EXPECT_EQ(CPKCS7SSL::Verify(whole), 0);
        EXPECT_EQ(CVerifyMsg::CheckSignDetached(whole, {}, {}), 0);
        for (const Bytes& message : forged) {
            EXPECT_EQ(CPKCS7SSL::Verify(message), -22);
            // The last argument also admits signatures made over the content in spite of
            // attributes, as the next test shows. This leniency must not let a forgery pass.
            EXPECT_EQ(CPKCS7SSL::VerifyCMS(message, {}, true), -22);
            EXPECT_EQ(CVerifyMsg::CheckSignDetached(message, {}, {}), int(0x80000001));
        }
    }
}

// Puts the signature value of a message without attributes into one that has them. Both values
// come from the same 2048-bit RSA key and have the same length, so the copy overwrites exactly the
// old value and leaves the lengths around it right.
TEST(Messages, SignedWithoutTheirAttributes) {
    Bytes message = sign("rsa");
    const auto value = [](const Bytes& of) { return platform::readCms(of)->signers[0].signature; };
    const Bytes direct = sign("rsa", {"-noattr"});
    std::ranges::copy(value(direct), message.begin() + (value(message).data() - message.data()));

    EXPECT_EQ(CPKCS7SSL::VerifyCMS(message, content, false), -22);
    EXPECT_EQ(CPKCS7SSL::VerifyCMS(message, content, true), 0);
    EXPECT_EQ(CPKCS7SSL::VerifyCMS(message, otherContent, true), -22);
}

TEST(Messages, SigningTimes) {
    const auto time = [](const Bytes& message, bool& stamped) {
        return sslPKCS7_GetSigningTime(message.data(), static_cast<uint32_t>(message.size()), &stamped);
    };
    const auto now = static_cast<double>(::time(nullptr));
    // Starts as true so that the first call has to clear it.
    bool stamped = true;
    Bytes message = sign("p256", {"-noattr"});
    EXPECT_EQ(time(message, stamped), 0);
    EXPECT_FALSE(stamped);

    // Fetches a token from the lab's time stamp authority over the SHA-256 digest of the given
    // signature value.
    const auto tokenFor = [](ByteView signature) {
        CordelCrypto::CTimeStamp stamp(lab::get().tsaUrl(),
                                       platform::digest(platform::HashAlg::sha256, signature), 1);
        stamp.sendRequest();
        return stamp.getTimeStamp();
    };
    // A token belongs to one signature value. This one was made for other bytes, so it is ignored
    // and the message counts as unstamped.
    Bytes misplaced = message;
    CPKCS7SSL::AddTimeStamp(misplaced, tokenFor(text("another signature")));
    EXPECT_EQ(time(misplaced, stamped), 0);
    EXPECT_FALSE(stamped);

    CPKCS7SSL::AddTimeStamp(message, tokenFor(platform::readCms(message)->signers[0].signature));
    EXPECT_EQ(time(message, stamped), 0) << "by an authority that nobody trusts";
    // The same message gains its time once root and ca are in the store, so trust is decided when
    // the time is read and not when the token is added.
    for (const char* authority : {"root", "ca"}) {
        const Bytes der = lab::get().der(authority);
        AddCertToSSLStore(der.data(), static_cast<uint32_t>(der.size()));
    }
    EXPECT_NEAR(static_cast<double>(time(message, stamped)), now, 60);
    EXPECT_TRUE(stamped);
    // Without a token the time comes from the signer's own signed attribute. It is returned, but
    // `stamped` stays false because no authority vouches for it.
    EXPECT_NEAR(static_cast<double>(time(sign("p256"), stamped)), now, 60) << "as the signer says";
    EXPECT_FALSE(stamped);
    sslCleanUpCAStore();

    // Works on a copy of the authority's database, so the lab's own stays as it was. The sed
    // command sets the second date of revoked entries, the time of revocation, to yesterday; the
    // token made moments ago then lies after it. Option -e ends the script at the first failing
    // command, which the check of made.code relies on.
    const auto made = lab::run({"bash", "-ec", "cd " + lab::get().file("").string() + R"(
mkdir taken; cp root.pem ca.pem taken; cp -r ca.db taken.db; sed 's/ca.db/taken.db/' openssl.cnf > taken.cnf
openssl ca -config taken.cnf -name ca -revoke tsa.pem
sed -i "/^R/s/[0-9]*Z/$(date -u -d '-1 day' +%y%m%d%H%M%SZ)/2" taken.db/index.txt
openssl ca -config taken.cnf -name ca -gencrl -out taken/ca.crl)"});
    ASSERT_EQ(made.code, 0) << made.text;
    sslInitCAStore(lab::get().file("taken").c_str());
    EXPECT_EQ(time(message, stamped), 0) << "its authority has been revoked";
    sslCleanUpCAStore();
}

// Passing no buffer asks for the size. A buffer that is too small gives -1 but still stores the
// size needed: 3 goes in, 9 comes out, and the same call then succeeds with that 9.
TEST(Messages, ShowWhatTheyHold) {
    const Bytes message = sign("rsa", {"-nodetach"});
    const auto size = static_cast<uint32_t>(message.size());
    uint32_t length = 0;
    EXPECT_EQ(sslPKCS7_GetData(message.data(), size, nullptr, &length), 0);
    EXPECT_EQ(length, content.size());
    unsigned char data[16];
    length = 3;
    EXPECT_EQ(sslPKCS7_GetData(message.data(), size, data, &length), -1);
    EXPECT_EQ(length, content.size()) << "the room that it takes";
    EXPECT_EQ(sslPKCS7_GetData(message.data(), size, data, &length), 0);
    EXPECT_EQ(Bytes(data, data + length), content);

    // A certificate is part of the message, so a buffer as large as the message has room for it.
    Bytes certificate(message.size());
    unsigned char* room = certificate.data();
    EXPECT_EQ(sslPKCS7_GetCertNum(message.data(), size), 1);
    ASSERT_EQ(sslPKCS7_GetCert(message.data(), size, 0, &room, &length), 0);
    certificate.resize(length);
    EXPECT_EQ(certificate, lab::get().der("rsa"));
    // Cleared so that the next comparison can't succeed on bytes left from the call before.
    std::ranges::fill(certificate, uint8_t{});
    room = certificate.data();
    ASSERT_EQ(sslPKCS7_GetSignerCert(message.data(), size, 0, &room, &length), 0);
    EXPECT_EQ(certificate, lab::get().der("rsa"));
    // Signers are counted from 0 and the message has one, so index 1 is refused.
    EXPECT_EQ(sslPKCS7_GetSignerCert(message.data(), size, 1, &room, &length), -22);
    EXPECT_STREQ(sslCERT_S_getSerial(certificate.data(), length),
                 sslCERT_getSerialNum(certificate.data(), length));
    EXPECT_STREQ(sslCERT_S_getIssuerName(certificate.data(), length),
                 sslCERT_getIssuer(certificate.data(), length));
    EXPECT_EQ(sslCERT_getPkLen(certificate.data(), length), 2048);
    // The exponent is given in hexadecimal: 10001 is 65537.
    EXPECT_STREQ(sslCERT_getPkExp(certificate.data(), length), "10001");
    EXPECT_FALSE(sslPKCS7_IsTimestamp(message.data(), size));

    const Bytes detached = sign("rsa");
    EXPECT_EQ(sslPKCS7_GetData(detached.data(), static_cast<uint32_t>(detached.size()), nullptr, &length),
              -1);
    // `data` still begins with "some", which isn't DER. The readers answer with an empty text or 0
    // instead of failing.
    EXPECT_STREQ(sslCERT_getVersion(data, 4), "") << "no certificate";
    EXPECT_EQ(sslCERT_getNotAfter(data, 4), 0);
}

// The results start with values other than the expected ones, -1 and false, so the checks prove
// that the call wrote them. Null stands for results that aren't wanted.
TEST(Messages, DeMails) {
    char version[cordelapi_room::deMailVersion], date[cordelapi_room::deMailText],
        algorithm[cordelapi_room::deMailText];
    bool mustBeSigned = false;
    int seal = -1;
    EXPECT_EQ(checkDeMailWithInfosSSL(lab::get().deMail("signed.eml").c_str(), 0, 0, nullptr, version,
                                      &mustBeSigned, date, algorithm, nullptr, nullptr, nullptr, nullptr,
                                      nullptr, nullptr, &seal, nullptr, nullptr),
              0);
    EXPECT_EQ(seal, 0);
    EXPECT_TRUE(mustBeSigned);
    EXPECT_STREQ(algorithm, "sha256");
}

}
