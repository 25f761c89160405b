/*
 * Signs files and blobs, adds timestamps from the lab's authority, and checks the results with
 * openssl and with the readers of the library itself. Signers are picked by their position in the
 * store "MY", to which some tests add certificates of their own. Timestamps are asked for over
 * HTTP, and the lab's server also plays authorities that answer late, wrongly or with an
 * unsuitable certificate. After a refusal the tests also look at what is left: no output file, an
 * unchanged message, an empty token.
 */
#include "crypto/SignMessage.h"

#include "crypto/CertHandler.h"

#include "crypto/PKCS7.h"
#include "crypto/TimeStamp.h"
#include "crypto/VerifyMsg.h"
#include "der/TstInfo.h"
#include "platform/Certificates.h"
#include "platform/Cms.h"
#include "tests/crypto/Elements.h"
#include "tests/crypto/OpensslSigner.h"

#include <openssl/ec.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include <algorithm>
#include <fstream>

using namespace CordelCrypto;
using platform::Bytes;
using platform::ByteView;
namespace fs = std::filesystem;

namespace {

class Sign : public testing::Test {
protected:
    void SetUp() override {
        lab::writeFile(content, Bytes(100'000, 'c'));
        // Level and address are static and outlive a test. One test sets an address where no
        // authority answers, and without this the next one would fail to get its timestamps.
        CSignMessage::setCAdES_Level(2);
        CSignMessage::setTSUrl(lab.tsaUrl());
    }

    // Members are initialised in the order of their declaration, so lab has to stand before the
    // paths made from it.
    lab::Lab& lab = lab::get();
    const fs::path content = lab.file("content"), signature = lab.file("signature.p7s");
};

TEST_F(Sign, DetachedWithTimestampForEveryKey) {
    for (const int signer : {lab::rsa, lab::p256, lab::p384, lab::p521}) {
        for (const int hash : {1, 3}) {
            SCOPED_TRACE(testing::Message() << "signer " << signer << ", hash " << hash);
            ASSERT_EQ(CSignMessage::SignDetached(content.c_str(), signature.c_str(),
                                                 CCertHandler::GetSigner(signer), {.hashAlgorithm = hash}),
                      0);
            // With -cades openssl also checks the signed attribute that names the signer's
            // certificate, which a plain verification leaves out.
            EXPECT_TRUE(lab::cmsVerifies(signature, content, {"-cades"}));
            EXPECT_TRUE(lab::isTimestamped(lab::readFile(signature)));
        }
    }
}

TEST_F(Sign, EnvelopedGivesTheContentBack) {
    const Bytes ca = lab.der("ca");
    // The entry holds a pointer into ca, which therefore has to live until the signing is done.
    const _ASN1_CERT_BLOB chain[] = {{ca.data(), static_cast<int32_t>(ca.size())}};
    // The length of the content takes one byte in DER for 10, two more for 17000 and three more
    // for 100000, so the headers around it differ in size.
    for (const size_t size : {10u, 17'000u, 100'000u}) {
        SCOPED_TRACE(size);
        lab::writeFile(content, Bytes(size, 'c'));
        ASSERT_EQ(CSignMessage::SignEnveloped(content.c_str(), signature.c_str(), CCertHandler::GetSigner(0),
                                              {.chain = chain}),
                  0);
        const fs::path back = lab.file("back");
        // No content is handed over, so openssl has to take it from the message, and writes it to
        // back for the comparison.
        EXPECT_TRUE(lab::cmsVerifies(signature, {}, {"-cades", "-out", back}));
        EXPECT_EQ(lab::readFile(back), Bytes(size, 'c'));
        EXPECT_TRUE(lab::isTimestamped(lab::readFile(signature)));
    }
}

TEST_F(Sign, FileErrorsLeaveTheOutputAlone) {
    const fs::path empty = lab.file("empty"), link = lab.file("link");
    lab::writeFile(empty, {});
    // The link has another path but leads to the input, so writing to it would destroy the
    // content. Comparing the two paths as text would miss that.
    fs::create_symlink(content, link);
    // There is no such file, yet the expected result is pathTooLong and not notReadable, so the
    // length is looked at before the file.
    const std::string longPath(257, 'x');
    const Bytes before = lab::readFile(content);
    struct {
        const char *input, *output;
        int certIndex, result;
    } const rows[] = {
        {nullptr, signature.c_str(), 0, CSignMessage::badPath},
        {longPath.c_str(), signature.c_str(), 0, CSignMessage::pathTooLong},
        {content.c_str(), link.c_str(), 0, CSignMessage::samePath},
        {"/nowhere", signature.c_str(), 0, CSignMessage::notReadable},
        {empty.c_str(), signature.c_str(), 0, CSignMessage::emptyInput},
        {content.c_str(), signature.c_str(), -1, CSignMessage::notSigned},
        {content.c_str(), signature.c_str(), 1000, CSignMessage::notSigned},
        {content.c_str(), "/nowhere/signature", 0, CSignMessage::notWritten},
    };
    // An earlier test may have left a signature here, and then its absence at the end would prove
    // nothing.
    fs::remove(signature);
    for (const auto& row : rows)
        EXPECT_EQ(
            CSignMessage::SignDetached(row.input, row.output, CCertHandler::GetSigner(row.certIndex), {}),
            row.result);
    // Here key and files are fine and only the timestamp can't be had. The error of CTimeStamp is
    // passed on, and no signature without a timestamp is written.
    CSignMessage::setTSUrl("http://127.0.0.1:1/");
    EXPECT_EQ(CSignMessage::SignDetached(content.c_str(), signature.c_str(), CCertHandler::GetSigner(0), {}),
              CTimeStamp::notSent);
    EXPECT_FALSE(fs::exists(signature));
    EXPECT_EQ(lab::readFile(content), before);
}

TEST_F(Sign, LengthIsAnUpperBound) {
    const ByteView data = platform::bytesOf("data");
    for (const int signer : {lab::rsa, lab::p256, lab::p521}) {
        for (const bool enveloping : {false, true}) {
            const SignOptions options{.enveloping = enveloping};
            size_t length = 0;
            Bytes message;
            ASSERT_EQ(CSignMessage::SignBlobForLength(data, CCertHandler::GetSigner(signer), options, length),
                      0);
            ASSERT_EQ(CSignMessage::SignBlob(data, CCertHandler::GetSigner(signer), options, message), 0);
            // A buffer of the announced length has to hold the message. ECDSA values vary by a few
            // bytes, since DER drops leading zeros of both numbers, so the announced length may
            // exceed the real one, but by no more than 10.
            EXPECT_LE(message.size(), length);
            EXPECT_GE(message.size() + 10, length);
        }
    }
    size_t length = 0;
    EXPECT_EQ(CSignMessage::SignBlobForLength(data, CCertHandler::GetSigner(-1), {}, length),
              CSignMessage::noCertificate);
}

// Puts a certificate for this key into the store "MY". Gives its position.
int install(const std::string& name, EVP_PKEY* key, const std::string& issuer, int year, EVP_PKEY* issuerKey,
            bool pss) {
    X509* certificate = X509_new();
    // X.509 counts its versions from 0, so 2 means version 3.
    X509_set_version(certificate, 2);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1);
    // The year is the start of validity: 2016 gives "20160101000000Z". ChoosesThePadding relies on
    // it, as its result can depend on the year.
    ASN1_TIME_set_string(X509_getm_notBefore(certificate), (std::to_string(year) + "0101000000Z").c_str());
    ASN1_TIME_set_string(X509_getm_notAfter(certificate), "20900101000000Z");
    const auto* text = reinterpret_cast<const unsigned char*>(issuer.c_str());
    // The issuer is just an organisation's name here. No certificate of that name is needed, since
    // issuerKey signs directly.
    X509_NAME_add_entry_by_txt(X509_get_issuer_name(certificate), "O", MBSTRING_UTF8, text, -1, -1, 0);
    X509_set_pubkey(certificate, key);
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    // Belongs to the digest context and is freed with it, so it must not be freed separately.
    EVP_PKEY_CTX* options = nullptr;
    EVP_DigestSignInit(context, &options, EVP_sha256(), nullptr, issuerKey);
    // Has to happen between the initialisation and the signing. The certificate then names PSS as
    // its signature algorithm, which is how the issuer's habit can be seen.
    if (pss) EVP_PKEY_CTX_set_rsa_padding(options, RSA_PKCS1_PSS_PADDING);
    // Comes after the last change to the fields, because the signature covers them.
    X509_sign_ctx(certificate, context);
    EVP_MD_CTX_free(context);

    const fs::path path = lab::get().store() / "MY" / (name + ".pem");
    BIO* file = BIO_new_file(path.c_str(), "w");
    PEM_write_bio_X509(file, certificate);
    // The key goes into the same file as its certificate, so that the store can offer the two as a
    // pair.
    PEM_write_bio_PrivateKey(file, key, nullptr, nullptr, 0, nullptr, nullptr);
    BIO_free(file);
    X509_free(certificate);
    // Takes the new certificate for the last one of the store. If the store listed another behind
    // it, the caller would sign with the wrong key.
    return static_cast<int>(platform::CertStore::open("MY")->size()) - 1;
}

TEST_F(Sign, RefusesAKeyBesideSomebodyElsesCertificate) {
    auto signer = CCertHandler::GetSigner(lab::rsa);
    Bytes message;
    // Shows that key and options work, so the refusal below must come from the exchanged
    // certificate.
    EXPECT_EQ(CSignMessage::SignBlob(platform::bytesOf("data"), signer, {}, message), 0);
    signer.certificate = lab.der("expired");
    EXPECT_EQ(CSignMessage::SignBlob(platform::bytesOf("data"), signer, {}, message),
              CSignMessage::notSigned);
}

// As other programs export them: the pair for encryption comes first.
TEST_F(Sign, OpensTheRightKeyOfAFileWithSeveral) {
    // The file holds two pairs, the first with a certificate that allows key encipherment only.
    // Picking the first certificate, or the first key for the second certificate, would be wrong.
    const auto made = lab::run({"bash", "-ec", "cd " + lab.file("").string() + R"(
echo keyUsage=keyEncipherment > enc.ext
openssl req -config /dev/null -new -noenc -subj /CN=Encryption -newkey rsa:2048 -keyout enc.key -out enc.csr
openssl x509 -req -in enc.csr -extfile enc.ext -CA ca.pem -CAkey ca.key -out enc.pem
cat enc.pem enc.key rsa.pem rsa.key > store/MY/99-two.pem)"});
    ASSERT_EQ(made.code, 0) << made.text;
    const auto my = platform::CertStore::open("MY");
    EXPECT_EQ(my->cert(my->size() - 1), lab.der("rsa"));
    EXPECT_TRUE(my->key(my->size() - 1));
    // The store is shared and certificates are picked by position, so the extra file mustn't stay.
    std::filesystem::remove(lab.store() / "MY/99-two.pem");
}

// The padding follows the habits of the issuer, but never against the kind of the key.
TEST_F(Sign, ChoosesThePadding) {
    EVP_PKEY* const rsa = EVP_RSA_gen(2048);
    EVP_PKEY* const curve = EVP_EC_gen("P-256");
    constexpr const char *pkcs1 = "1.2.840.113549.1.1.1", *pss = "1.2.840.113549.1.1.10",
                         *ecdsa = "1.2.840.10045.4.3.2";
    // The first rows follow the padding the issuer used itself, except that a key on a curve gets
    // ECDSA even under an issuer with PSS. The last four have issuers who sign with PKCS #1 v1.5,
    // so the name and the year decide: the same name in different case gives PKCS #1 v1.5 for 2016
    // and PSS for 2017, and a shortened name has no effect.
    const struct {
        EVP_PKEY* key;
        const char* issuer;
        int year;
        EVP_PKEY* issuerKey;
        bool issuerUsesPss;
        const char* expected;
    } rows[] = {
        {rsa, "Other", 2020, rsa, false, pkcs1},        {rsa, "Other", 2020, rsa, true, pss},
        {rsa, "Other", 2020, curve, false, pkcs1},      {curve, "Other", 2020, rsa, true, ecdsa},
        {rsa, "D-Trust GmbH", 2016, rsa, false, pkcs1}, {rsa, "D-TRUST GmbH", 2017, rsa, false, pss},
        {rsa, "d-trust", 2020, rsa, false, pkcs1},      {rsa, "dgnservice", 2010, rsa, false, pss},
    };
    for (size_t i = 0; i < std::size(rows); ++i) {
        const auto& row = rows[i];
        const int position = install("padding" + std::to_string(i), row.key, row.issuer, row.year,
                                     row.issuerKey, row.issuerUsesPss);
        Bytes message;
        ASSERT_EQ(
            CSignMessage::SignBlob(platform::bytesOf("data"), CCertHandler::GetSigner(position), {}, message),
            0)
            << i;
        EXPECT_EQ(platform::readCms(message)->signers[0].signatureOid, row.expected) << i;
    }
    EVP_PKEY_free(rsa);
    EVP_PKEY_free(curve);
}

TEST_F(Sign, TimestampOnlyWithinTheRoom) {
    Bytes message;
    ASSERT_EQ(CSignMessage::SignBlob(platform::bytesOf("data"), CCertHandler::GetSigner(0), {}, message), 0);
    const Bytes bare = message;
    // The second argument limits the whole message, not the token. With 100 bytes to spare a token
    // of more than 1000 can't fit.
    EXPECT_EQ(CSignMessage::addTimestamp(message, bare.size() + 100, 1), CSignMessage::noRoom);
    // The last argument is the position of the signer, and the only one here is at 0.
    EXPECT_EQ(CSignMessage::addTimestamp(message, bare.size() + 10'000, 1, 1), CSignMessage::noSignature);
    EXPECT_EQ(message, bare);
    ASSERT_EQ(CSignMessage::addTimestamp(message, bare.size() + 10'000, 1), 0);

    // The token lies at the end, and all else stays in its place.
    const size_t growth = message.size() - bare.size();
    constexpr uint8_t type[] = {0x06, 0x0B, 0x2A, 0x86, 0x48, 0x86, 0xF7, 0x0D, 0x01, 0x09, 0x10, 0x02, 0x0E};
    // The added part starts with two headers of four bytes each, the one of the unsigned
    // attributes and the one of the attribute, so its type follows after 8 bytes.
    EXPECT_TRUE(std::equal(std::begin(type), std::end(type), message.begin() + bare.size() + 8));
    // The three elements around the signer had to grow as well. Their lengths count from behind
    // their own headers: 4 bytes for the outermost, 4 + 11 + 4 = 19 after the content type and the
    // next header, and 23 after one more.
    EXPECT_EQ(message[2] * 256 + message[3], static_cast<int>(message.size() - 4));
    EXPECT_EQ(message[17] * 256 + message[18], static_cast<int>(message.size() - 19));
    EXPECT_EQ(message[21] * 256 + message[22], static_cast<int>(message.size() - 23));
    EXPECT_GT(growth, 1000u);
}

TEST_F(Sign, TimestampsUseTheDigestOfTheSignature) {
    // On the right is the digest expected in the token. It has to follow the option used for
    // signing, so 2 gives SHA-384 in both places.
    const std::pair<int, const char*> rows[] = {{2, "2.16.840.1.101.3.4.2.2"},
                                                {4, "1.3.36.3.2.1"},    // RIPEMD-160
                                                {6, "1.3.14.3.2.26"}};  // unknown: SHA-1
    for (const auto& [hash, oid] : rows) {
        SCOPED_TRACE(hash);
        ASSERT_EQ(CSignMessage::SignDetached(content.c_str(), signature.c_str(), CCertHandler::GetSigner(0),
                                             {.hashAlgorithm = hash}),
                  0);
        const Bytes message = lab::readFile(signature);
        EXPECT_TRUE(lab::isTimestamped(message));
        // A token is itself a signed message with the TSTInfo as its content, so the ordinary
        // reader for messages gets it out.
        const auto info = CPKCS7::GetData(CPKCS7::GetEmbeddedTimestamp(message));
        EXPECT_EQ(CAsn1_TSTInfo(info.value()).getMessageImprint()->getHashAlgorithmOID(), oid);
    }
}

TEST_F(Sign, TimestampsMessagesOfOtherMakers) {
    // A timestamp covers the signature value of one signer, not the content. The number that
    // selects the hash and the one given to CTimeStamp have to agree, here both 1.
    const auto token = [&](const Bytes& message, size_t signer) {
        CTimeStamp stamp(lab.tsaUrl(),
                         CSignMessage::HashBlob(platform::readCms(message)->signers[signer].signature, 1), 1);
        stamp.sendRequest();
        EXPECT_EQ(stamp.getError(), 0);
        return stamp.getTimeStamp();
    };
    // Two signers, and lengths left indefinite by -stream and -indef, so the end marks have to be
    // dealt with when a token is added.
    Bytes message = sign("rsa", {"-nodetach", "-stream", "-indef", "-in", content, "-signer",
                                 lab.file("p256.pem"), "-inkey", lab.file("p256.key")});
    // The second signer comes first, then the first one twice, which leaves two tokens at signer 0
    // and one at signer 1. An existing token must be kept when another is added. The message is
    // read afresh each time because the previous round changed it.
    for (const int signer : {1, 0, 0}) {
        ASSERT_TRUE(CPKCS7::AddTimeStamp(message, token(message, static_cast<size_t>(signer)), signer));
        lab::writeFile(signature, message);
        EXPECT_TRUE(lab::cmsVerifies(signature));
    }
    EXPECT_TRUE(lab::isTimestamped(lab::readFile(signature)));
    const auto read = platform::readCms(message);
    EXPECT_EQ(read->signers[0].unsignedAttributes.size(), 2u);
    EXPECT_EQ(read->signers[1].unsignedAttributes.size(), 1u);

    const Bytes before = message;
    EXPECT_FALSE(CPKCS7::AddTimeStamp(message, {}, 2));
    EXPECT_FALSE(CPKCS7::AddTimeStamp(message, {}, -1));

    // Behind the signers something begins that would end outside.
    const SignedData parts(message);
    const Bytes tooLong = {0x04, 0x7F};
    const auto data = CASN1::encodeElement(CASN1::Sequence, {joined(parts.fields), tooLong});
    Bytes malformed = CASN1::encodeElement(CASN1::Sequence, {parts.type, CASN1::encodeElement(0xA0, {data})});
    // The last field announces 127 bytes and has none. The 200 bytes appended here would be enough
    // for it, so a check against the end of the buffer passes, and only one against the enclosing
    // element notices.
    malformed.resize(malformed.size() + 200);
    EXPECT_FALSE(CPKCS7::AddTimeStamp(malformed, {}));
    EXPECT_EQ(message, before);
    // Cuts the message off at each length from 0 to 199, so that headers end in the middle too.
    // Each piece has to be refused without reading beyond it.
    for (size_t length = 0; length < 200; ++length) {
        Bytes part(before.begin(), before.begin() + static_cast<ptrdiff_t>(length));
        EXPECT_FALSE(CPKCS7::AddTimeStamp(part, {}));
    }
}

TEST_F(Sign, RefusesRepliesThatAreNoTimestampOfTheHash) {
    const Bytes hash(32, 1);
    CTimeStamp good(lab.tsaUrl(), hash, 1);
    good.sendRequest();
    ASSERT_EQ(good.getError(), 0);
    const std::string reply(good.getResponse().begin(), good.getResponse().end());
    std::string withMods = reply;
    // Position 4 skips the header of the whole reply. The first integer of one byte after it is
    // the status, and its value changes from 0, granted, to 1, granted with modifications.
    withMods[withMods.find("\x02\x01", 4, 2) + 2] = 1;

    const std::pair<const char*, std::string> replies[] = {{"/replayed", reply},  // its nonce is an old one
                                                           {"/mods", withMods},
                                                           {"/page", "<html>not found</html>"},
                                                           {"/nothing", ""},
                                                           {"/torn", reply.substr(0, 500)}};
    for (const auto& [path, body] : replies) {
        lab.server.on(path, [body](const lab::Request&) { return lab::Response{body}; });
        CTimeStamp stamp(lab.server.url(path), hash, 1);
        stamp.sendRequest();
        // The replies did arrive, so the error is notUsable and not notSent. Neither token nor
        // reply may be kept, or a caller could store something that was refused.
        EXPECT_EQ(stamp.getError(), CTimeStamp::notUsable) << path;
        EXPECT_TRUE(stamp.getTimeStamp().empty() && stamp.getResponse().empty());
    }
    // It begins like a proper element, as the character 0 is the byte 0x30. But 70002 bytes are
    // more than the client takes, and that counts as notSent, before the content is judged.
    lab.server.on("/long",
                  [](const lab::Request&) { return lab::Response{"0\x82" + std::string(70'000, '0')}; });
    // Hash number 1 goes with 32 bytes in this test, so 20 don't fit and no request can be built.
    CTimeStamp tooLong(lab.server.url("/long"), hash, 1), shortHash(lab.tsaUrl(), Bytes(20), 1);
    tooLong.sendRequest();
    shortHash.sendRequest();
    EXPECT_EQ(tooLong.getError(), CTimeStamp::notSent);
    EXPECT_EQ(shortHash.getError(), CTimeStamp::notBuilt);
}

TEST_F(Sign, RefusesTimestampsThatNobodyCanCheck) {
    const fs::path query = lab.file("stamp.query"), reply = lab.file("stamp.reply"),
                   info = lab.file("stamp.info");
    // By the authority, which tells fractions of a second. Its clock may be wrong.
    std::ofstream(lab.file("precise.cnf"))
        << std::ifstream(lab.file("openssl.cnf")).rdbuf() << "clock_precision_digits = 3\n";
    // The clock is an offset for faketime, such as "-25h". The request itself is passed on, so
    // that hash and nonce of the reply are right and the time alone is off.
    const auto answer = [&](const lab::Request& request, const std::string& clock) {
        lab::writeFile(query, platform::bytesOf(request.body));
        lab::run({"faketime", "-f", clock, "openssl", "ts", "-reply", "-config", lab.file("precise.cnf"),
                  "-section", "tsa", "-queryfile", query, "-out", reply});
        return lab::readFile(reply);
    };
    // By somebody else, about the same.
    const auto signedBy = [&](const lab::Request& request, const std::string& signer) {
        // Takes the TSTInfo from a real reply and has another certificate sign it. Hash, nonce and
        // time fit the request, so the signer alone decides the result.
        lab::writeFile(info, CPKCS7::GetData(CPKCS7::FindTimestamp(answer(request, "+0"))).value());
        lab::run({"openssl", "cms", "-sign", "-binary", "-nodetach", "-cades", "-econtent_type",
                  "1.2.840.113549.1.9.16.1.4", "-outform", "DER", "-in", info, "-signer",
                  lab.file(signer + ".pem"), "-inkey", lab.file(signer + ".key"), "-out", reply});
        // A reply consists of a status and the token, and this is the status 0.
        const Bytes granted = {0x30, 0x03, 0x02, 0x01, 0x00};
        return CASN1::encodeElement(CASN1::Sequence, {granted, lab::readFile(reply)});
    };
    // National and in-house authorities don't always mark the purpose as critical, and let keys do more.
    const std::tuple<std::string, std::string, int> authorities[] = {
        {"uncritical", "keyUsage=digitalSignature\nextendedKeyUsage=timeStamping", 0},
        {"enciphers", "keyUsage=nonRepudiation,keyEncipherment\nextendedKeyUsage=critical,timeStamping", 0},
        {"terse", "extendedKeyUsage=timeStamping", 0},
        {"mails", "extendedKeyUsage=critical,timeStamping,emailProtection", CTimeStamp::notUsable},
        {"only-enciphers", "keyUsage=keyEncipherment\nextendedKeyUsage=timeStamping", CTimeStamp::notUsable}};
    using Make = std::function<Bytes(const lab::Request&)>;
    // Twelve hours off are accepted and 25 are not, in either direction, so the limit for the
    // clock lies between them.
    std::vector<std::tuple<std::string, int, Make>> replies = {
        {"/forged", CTimeStamp::notUsable,
         [&](const lab::Request& request) {
             Bytes forged = answer(request, "+0");
             // The last byte is part of the signature value, so the reply can still be read and
             // only verifying the signature shows the forgery.
             forged.back() ^= 1;
             return forged;
         }},
        {"/old", CTimeStamp::otherClock, [&](const auto& request) { return answer(request, "-25h"); }},
        {"/ahead", CTimeStamp::otherClock, [&](const auto& request) { return answer(request, "+25h"); }},
        {"/wrong-zone", 0, [&](const auto& request) { return answer(request, "-12h"); }},
        {"/signer", CTimeStamp::notUsable, [&](const auto& request) { return signedBy(request, "p256"); }},
        {"/stamper", 0, [&](const auto& request) { return signedBy(request, "tsa"); }}};
    for (const auto& [name, extensions, error] : authorities) {
        std::ofstream(lab.file(name + ".cnf")) << extensions;
        // The certificates come from the same request and so share one key. They differ in the
        // extensions, which are what this is about.
        ASSERT_EQ(lab::run({"openssl", "x509", "-req", "-in", lab.file("tsa.csr"), "-CA", lab.file("ca.pem"),
                            "-CAkey", lab.file("ca.key"), "-extfile", lab.file(name + ".cnf"), "-out",
                            lab.file(name + ".pem")})
                      .code,
                  0);
        // signedBy() makes the paths of both certificate and key from one name, so the key is
        // needed under each of them.
        fs::copy_file(lab.file("tsa.key"), lab.file(name + ".key"));
        // name refers into authorities, which outlives the server's calls in the loop below.
        replies.emplace_back("/" + name, error, [&](const auto& request) { return signedBy(request, name); });
    }
    for (const auto& [path, error, make] : replies) {
        // The handler keeps a reference into replies, so the vector must be complete before this
        // loop: growing later could move its elements.
        lab.server.on(path, [&make](const lab::Request& request) {
            const Bytes body = make(request);
            return lab::Response{{body.begin(), body.end()}};
        });
        CTimeStamp stamp(lab.server.url(path), Bytes(32, 1), 1);
        stamp.sendRequest();
        EXPECT_EQ(stamp.getError(), error) << path;
        EXPECT_EQ(stamp.getTimeStamp().empty(), error != 0) << path;
        if (error) continue;
        // What the client accepts has to pass the verifier too, including the chain of the signer.
        // The callback supplies the hash that was stamped.
        const CVerifyMsg::Options all{.checks = CVerifyMsg::integrity | CVerifyMsg::chain};
        EXPECT_EQ(CVerifyMsg::CheckTSR(
                      stamp.getTimeStamp(), [](auto) { return Bytes(32, 1); }, all),
                  0)
            << path;
    }
}

TEST_F(Sign, ReadsTimestamps) {
    // Hash number 3 goes with 64 bytes.
    const Bytes hash(64, 7);
    CTimeStamp stamp(lab.tsaUrl(), hash, 3);
    stamp.sendRequest();
    ASSERT_EQ(stamp.getError(), 0);
    Bytes info;
    ASSERT_TRUE(CPKCS7::IsTimestamp(stamp.getTimeStamp()));
    ASSERT_EQ(CPKCS7::GetTimestampBlob(stamp.getTimeStamp(), info), 1);
    EXPECT_EQ(CPKCS7::GetTimestampHash(info), hash);
    EXPECT_NEAR(static_cast<double>(CPKCS7::GetTimestampDateTime(info)), static_cast<double>(time(nullptr)),
                5);

    // A signature is no time stamp, and no TSTInfo either.
    Bytes message, nothing;
    ASSERT_EQ(CSignMessage::SignBlob(hash, CCertHandler::GetSigner(0), {}, message), 0);
    EXPECT_FALSE(CPKCS7::IsTimestamp(message));
    // GetTimestampBlob returns 1 for a plain signature as well, so its result doesn't show that
    // something is a timestamp. That takes IsTimestamp.
    EXPECT_EQ(CPKCS7::GetTimestampBlob(message, nothing), 1);
    EXPECT_EQ(CPKCS7::GetTimestampBlob({}, nothing), -1);
    EXPECT_TRUE(nothing.empty());
    EXPECT_EQ(CPKCS7::GetTimestampDateTime(message), 0);
    EXPECT_TRUE(CPKCS7::GetTimestampHash(message).empty());
}

TEST_F(Sign, BareHashes) {
    const ByteView data = platform::bytesOf("data");
    const Bytes hash = CSignMessage::HashBlob(data, 0);
    auto raw = CSignMessage::SignHashRaw(hash, CCertHandler::GetSigner(lab::rsa));
    ASSERT_TRUE(raw);
    // SignHashRaw gives the RSA value with the lowest byte first, as the Windows CryptoAPI does,
    // while verify expects the highest first.
    std::ranges::reverse(*raw);
    EXPECT_TRUE(platform::verify(lab.der("rsa"), platform::Pad::pkcs1, platform::HashAlg::sha1, hash, *raw));
    // A raw signature is given for RSA keys only. A key on a curve, a position without a signer
    // and an empty hash give no value.
    EXPECT_FALSE(CSignMessage::SignHashRaw(hash, CCertHandler::GetSigner(lab::p256)));
    EXPECT_FALSE(CSignMessage::SignHashRaw(hash, CCertHandler::GetSigner(-1)));
    EXPECT_FALSE(CSignMessage::SignHashRaw({}, CCertHandler::GetSigner(lab::rsa)));

    Bytes message;
    ASSERT_EQ(CSignMessage::SignBlob(data, CCertHandler::GetSigner(lab::p384), {.hashAlgorithm = 2}, message),
              0);
    // Comparing with hash number 2 on both sides shows that the digest comes back in the algorithm
    // the message was signed with.
    EXPECT_EQ(CSignMessage::GetHashValueFromPKCS7(message), CSignMessage::HashBlob(data, 2));
    EXPECT_FALSE(CSignMessage::GetHashValueFromPKCS7(data));
}

}  // namespace
