/*
 * Reads, verifies and decrypts PKCS #7 messages, and looks up certificates by store and position.
 * Most messages are made by openssl with the keys of the lab. Tests then flip a byte, rebuild the
 * message from its parts, or put a chosen block where the signature value was, and expect either
 * the right value or a refusal. Counts and positions of certificates depend on what lies in the
 * lab's store.
 */
#include <gtest/gtest.h>

#include "crypto/CertInfo.h"
#include "crypto/CertStore.h"
#include "crypto/Hash.h"
#include "crypto/PKCS7.h"
#include "tests/crypto/Elements.h"
#include "tests/crypto/OpensslSigner.h"

#include <algorithm>
#include <ctime>

using namespace CordelCrypto;

namespace {

TEST(Pkcs7Signatures, OfAllKindsVerify) {
    const std::vector<std::string> pss = {"-keyopt", "rsa_padding_mode:pss", "-keyopt",
                                          "rsa_pss_saltlen:digest"};
    // PSS with SHA-256 for the content but SHA-1 for the mask. The parameters name the two digests
    // separately, so a verifier that used one for both would refuse this message.
    auto otherMask = pss;
    otherMask.insert(otherMask.end(), {"-keyopt", "rsa_mgf1_md:sha1"});
    const std::pair<std::string, std::vector<std::string>> kinds[] = {
        {"rsa", {}},  {"rsa", pss}, {"rsa", otherMask}, {"rsa", {"-nodetach"}},
        {"p256", {}}, {"p384", {}}, {"p521", {}}};
    const auto digest = CHash::calculateHashBin(text("some text"), HashNumber::sha256);
    for (const auto& [signer, more] : kinds) {
        auto message = sign(signer, more);
        EXPECT_EQ(CPKCS7::Verify(message), 0) << signer;
        EXPECT_EQ(CPKCS7::isRSASSA_PSS_Signature(message), more == pss || more == otherMask);
        EXPECT_EQ(CPKCS7::GetHash(message), digest);

        // Without unsigned attributes a message ends with the signature value, so this byte lies
        // inside it. The structure stays intact, and only the check of the signature can notice
        // the change.
        message[message.size() - 5] ^= 1;
        EXPECT_EQ(CPKCS7::Verify(message), CPKCS7::notVerified) << signer;
    }
    // The signer's certificate isn't in the message, so its key is missing for the check.
    EXPECT_EQ(CPKCS7::Verify(sign("rsa", {"-nocerts"})), CPKCS7::notVerified);
    EXPECT_EQ(CPKCS7::Verify(text("no message")), CPKCS7::notVerified);
}

TEST(Pkcs7Signatures, AttributesOfIndefiniteLength) {
    const auto message = sign("p256", {});
    // Writes an element anew with indefinite length: the same tag, 0x80 for the length, the
    // content, then two zero bytes as end mark. For example 31 03 with three bytes becomes 31 80,
    // the three bytes, 00 00.
    const auto open = [](platform::ByteView element) {
        const uint8_t begin[] = {element[0], 0x80}, end[] = {0, 0};
        return joined({begin, CASN1::Cursor(element).content(), end});
    };
    // Exchanges the signed attributes of the first signer, the fourth part after version,
    // identifier and digest algorithm, and builds the message again. The signature covers their
    // DER form, so another encoding of the same attributes must still verify.
    const auto verify = [&](const std::function<platform::Bytes(platform::ByteView)>& store) {
        SignedData changed(message);
        auto signer = inside(changed.signers[0]);
        // The parts in signer are views, so the new attributes need a variable that lives until
        // joined() has copied them.
        const auto attributes = store(signer[3]);
        signer[3] = attributes;
        const auto element = CASN1::encodeElement(CASN1::Sequence, {joined(signer)});
        changed.signers = {element};
        return CPKCS7::Verify(changed.message());
    };
    // Opens the single attributes but leaves a definite length on the list around them. Together
    // with open() this covers the outer layer, the inner one and both.
    const auto openEach = [&](platform::ByteView attributes) {
        platform::Bytes all;
        for (const auto attribute : inside(attributes)) all = joined({all, open(attribute)});
        return CASN1::encodeElement(0xA0, {all});
    };
    EXPECT_EQ(verify(open), 0);
    EXPECT_EQ(verify(openEach), 0);
    EXPECT_EQ(verify([&](auto attributes) { return open(openEach(attributes)); }), 0);
    // Readers stop at the end mark, and would miss what follows it.
    const auto hide = [](platform::ByteView attributes) {
        auto parts = inside(attributes);
        constexpr uint8_t end[] = {0, 0};
        // The mark goes behind the second attribute, inside a list of definite length that goes on
        // after it.
        parts.insert(parts.begin() + 2, end);
        return CASN1::encodeElement(0xA0, {joined(parts)});
    };
    EXPECT_EQ(verify(hide), CPKCS7::notVerified);
}

// Without signed attributes the digest is in the signature alone.
TEST(Pkcs7Signatures, DigestFromTheBareSignature) {
    EXPECT_EQ(CPKCS7::GetHash(sign("rsa", {"-noattr"})),
              CHash::calculateHashBin(text("some text"), HashNumber::sha256));

    auto& lab = lab::get();
    auto value = lab.file("value.sig"), content = lab.file("content.txt");
    const std::pair<const char*, int> digests[] = {{"-sha1", 1},   {"-ripemd160", 2}, {"-md5", 3},
                                                   {"-sha256", 4}, {"-sha384", 5},    {"-sha512", 6}};
    for (auto [option, number] : digests) {
        ASSERT_EQ(
            lab::run({"openssl", "dgst", option, "-sign", lab.file("rsa.key"), "-out", value, content}).code,
            0);
        // The block of a PKCS #1 v1.5 signature names the algorithm beside the digest, so the
        // public key is enough to recover both.
        auto recovered = CPKCS7::GetHashFromPKCS1Signature(lab::readFile(value), lab.der("rsa"));
        ASSERT_TRUE(recovered) << option;
        EXPECT_EQ(recovered->algorithm, number);
        EXPECT_EQ(recovered->hash, CHash::calculateHashBin(text("some text"), number));
    }
    // value still holds the last signature of the loop, and a key on a curve can't open it. The
    // 256 bytes of 7 have the right length for the RSA key, so there the content of the block is
    // what fails.
    EXPECT_FALSE(CPKCS7::GetHashFromPKCS1Signature(lab::readFile(value), lab.der("p256")));
    EXPECT_FALSE(CPKCS7::GetHashFromPKCS1Signature(platform::Bytes(256, 7), lab.der("rsa")));
}

// An RSA signature over this block, in a message without signed attributes.
// (Decrypting is the same operation, and openssl takes any block for it.)
platform::Bytes withBlock(const std::string& signer, const platform::Bytes& block) {
    auto& lab = lab::get();
    auto message = sign(signer, {"-noattr"});
    const auto in = lab.file("block"), out = lab.file("block.sig");
    lab::writeFile(in, block);
    // Without padding, openssl wants a block as long as the modulus, 256 bytes, and smaller in
    // value. A first byte of 0 or 0x6A ensures the latter, since the modulus has its top bit set.
    const auto made = lab::run({"openssl", "pkeyutl", "-decrypt", "-inkey", lab.file(signer + ".key"), "-in",
                                in, "-out", out, "-pkeyopt", "rsa_padding_mode:none"});
    EXPECT_EQ(made.code, 0) << made.text;
    const auto value = lab::readFile(out);
    // The new value is as long as the old one, so it can be written over the end of the message
    // without touching any length.
    std::copy(value.begin(), value.end(), message.end() - std::ssize(value));
    return message;
}

// Blocks that show nothing but the digest could be forged for keys with a small exponent.
TEST(Pkcs7Signatures, DigestFromOtherBlocks) {
    auto& lab = lab::get();
    // With exponent 3 a signature is opened by cubing it. Whoever may choose most of the block can
    // look for a number whose cube fits, without having the private key.
    lab::run({"openssl", "req", "-config", "/dev/null", "-x509", "-nodes", "-subj", "/CN=small", "-newkey",
              "rsa:2048", "-pkeyopt", "rsa_keygen_pubexp:3", "-keyout", lab.file("small.key"), "-out",
              lab.file("small.pem")});
    const auto digest = CHash::calculateHashBin(text("some text"), HashNumber::sha256);
    // Neither block names the algorithm. The first starts with 00 02 and has the digest in its
    // last 32 bytes. The second has the frame of ISO 9796-2, 6A to BC, with the digest in bytes
    // 223 to 254.
    platform::Bytes type2(256, 0x55), iso(256, 0x55);
    type2[0] = 0, type2[1] = 2;
    std::copy(digest.begin(), digest.end(), type2.end() - 32);
    iso[0] = 0x6A, iso[255] = 0xBC;
    std::copy(digest.begin(), digest.end(), iso.end() - 33);
    for (const auto& block : {type2, iso}) {
        EXPECT_EQ(CPKCS7::GetHashFromSignature(withBlock("rsa", block), 0), digest);
        EXPECT_TRUE(CPKCS7::GetHashFromSignature(withBlock("small", block), 0).empty());
    }
    // The small exponent alone is no reason to refuse: with a complete PKCS #1 block the same key
    // gives the digest.
    EXPECT_EQ(CPKCS7::GetHashFromSignature(sign("small", {"-noattr"}), 0), digest);

    // The parameters of the algorithm could hold whatever makes the block a cube.
    auto block =
        text(std::string("\0\1\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\0", 11) +
             "\x30\x81\xF2\x30\x81\xCD\x06\x09\x60\x86\x48\x01\x65\x03\x04\x02" + "\x01\x04\x81\xBF");
    // The lengths fit exactly: 31 bytes so far and 0xBF = 191 bytes of parameters make 222 = 256 -
    // 34, and the digest with its two bytes of header fills the rest. So it's the parameters that
    // must cause the refusal.
    block.resize(256 - 34, 0x55);
    block.insert(block.end(), {0x04, 0x20});
    block.insert(block.end(), digest.begin(), digest.end());
    EXPECT_TRUE(CPKCS7::GetHashFromSignature(withBlock("small", block), 0).empty());
}

TEST(Pkcs7Readers, PartsOfAMessage) {
    auto& lab = lab::get();
    // Two sign, and the authority's certificate is merely added, which makes two signers but three
    // certificates, at positions 0 to 2.
    const auto two = sign("rsa", {"-nodetach", "-certfile", lab.file("ca.pem"), "-signer",
                                  lab.file("p256.pem"), "-inkey", lab.file("p256.key")});
    EXPECT_TRUE(CPKCS7::CheckStruct(two));
    EXPECT_EQ(CPKCS7::Verify(two), 0);
    EXPECT_EQ(CPKCS7::GetNum(two, CPKCS7::Signer), 2);
    EXPECT_EQ(CPKCS7::GetNum(two, CPKCS7::Certificate), 3);
    EXPECT_EQ(CPKCS7::GetNum(two, CPKCS7::Crl), 0);
    EXPECT_EQ(CPKCS7::GetCert(two, CPKCS7::Certificate, 3), std::nullopt);
    EXPECT_EQ(CPKCS7::GetData(two), text("some text"));
    EXPECT_TRUE(CPKCS7::isEnveloped(two));
    EXPECT_EQ(CPKCS7::GetHashAlgo(two, 1), "2.16.840.1.101.3.4.2.1");
    EXPECT_NEAR(static_cast<double>(CPKCS7::GetSigningTime(two)), static_cast<double>(time(nullptr)), 60);

    // Serial number and issuer tie each signer to its certificate. The order of the two isn't
    // assumed, so the expected sizes depend on which certificate came back.
    for (int i = 0; i < 2; ++i) {
        const auto certificate = CPKCS7::GetSignerCertEx(two, i);
        const auto entry = CPKCS7::GetCert(two, CPKCS7::Signer, i);
        ASSERT_TRUE(entry);
        EXPECT_EQ(CCertInfo::S_getSerial(*entry), CCertInfo::getSerialNum(certificate));
        EXPECT_EQ(CCertInfo::S_getIssuerName(*entry), CCertInfo::getIssuer(certificate));
        const auto size = static_cast<size_t>(CPKCS7::GetSignerRSAKeySize(two, i));
        EXPECT_EQ(CPKCS7::GetSignatureBlob(two, i, false)->size(), size);
        // The size is that of the signature: 256 bytes for RSA with 2048 bits, and for P-256 two
        // numbers of 32 bytes each.
        EXPECT_EQ(size, certificate == lab.der("rsa") ? 256u : 64u);
        const auto key = CPKCS7::GetSignerRSAKey(two, i);
        EXPECT_EQ(key.at(0), certificate == lab.der("rsa") ? 0x30 : 0x03);
        EXPECT_EQ(std::ssize(key), CCertInfo::getPublicKeySize(certificate));
    }
    EXPECT_EQ(CPKCS7::GetSignatureBlob(two, 2, true), std::nullopt);
    EXPECT_EQ(CPKCS7::GetCertChainSize(two), 2);
    EXPECT_FALSE(CPKCS7::FindQualifiedSC(two));

    const auto detached = sign("rsa", {"-nocerts", "-noattr"});
    EXPECT_FALSE(CPKCS7::isEnveloped(detached));
    // An empty value has to be there: std::nullopt would not be equal to it.
    EXPECT_EQ(CPKCS7::GetData(detached), platform::Bytes());
    EXPECT_EQ(CPKCS7::GetSigningTime(detached), 0);
    EXPECT_TRUE(CPKCS7::GetSignerCertEx(detached, 0).empty());
    EXPECT_EQ(CPKCS7::GetSignerRSAKeySize(detached, 0), -1);
    // The same as above, though this message has no certificates, so the number can't come from
    // counting those inside.
    EXPECT_EQ(CPKCS7::GetCertChainSize(detached), 2);

    EXPECT_EQ(CPKCS7::GetNum(text("no message"), CPKCS7::Signer), -1);
    EXPECT_EQ(CPKCS7::GetVersion(text("no message")), -1);
    EXPECT_FALSE(CPKCS7::CheckStruct({}));
}

TEST(CertStoreMessages, OpensslIsUnderstoodBothWays) {
    auto& lab = lab::get();
    const auto secret = text("for your eyes only");
    platform::Bytes message, opened;
    // An RSA key and one on a curve need different kinds of recipient entry, key transport and key
    // agreement, so one message covers both.
    ASSERT_EQ(CCertStore::EncryptMsgMulti({lab.der("rsa"), lab.der("p256")}, secret, message), 0);
    EXPECT_EQ(CCertStore::GetCipherCert(message), 2);
    EXPECT_EQ(CCertStore::DecryptMsg(message, opened), 0);
    EXPECT_EQ(opened, secret);

    lab::writeFile(lab.file("sealed.p7m"), message);
    auto read =
        lab::run({"openssl", "cms", "-decrypt", "-binary", "-inform", "DER", "-in", lab.file("sealed.p7m"),
                  "-recip", lab.file("rsa.pem"), "-inkey", lab.file("rsa.key")});
    EXPECT_EQ(read.text, "for your eyes only");

    EXPECT_EQ(CCertStore::EncryptMsgMulti({}, secret, message), CCertStore::noRecipient);
    // "x" is no certificate, but the missing data is reported, so it's checked first. With data
    // the same recipient gives badCertificate.
    EXPECT_EQ(CCertStore::EncryptMsgMulti({text("x")}, {}, message), CCertStore::noData);
    EXPECT_EQ(CCertStore::EncryptMsgMulti({text("x")}, secret, message), CCertStore::badCertificate);
    EXPECT_EQ(CCertStore::DecryptMsg(secret, opened), CCertStore::notDone);
}

TEST(CertStore, ByName) {
    auto& lab = lab::get();
    platform::Bytes certificate;
    // The case of a store's name doesn't matter. With seven certificates the last position is 6,
    // and one left behind by another test would break this count.
    EXPECT_EQ(CCertStore::GetCertNum("my"), 7);
    EXPECT_EQ(CCertStore::GetCertNum("Root"), 0);
    EXPECT_EQ(CCertStore::GetCert("My", lab::p256, certificate), 0);
    EXPECT_EQ(certificate, lab.der("p256"));
    EXPECT_EQ(CCertStore::GetCert("MY", 7, certificate), CCertStore::noCertificate);
    EXPECT_EQ(CCertStore::GetCert("MY", -1, certificate), CCertStore::noCertificate);
    // The two errors differ: AddressBook can be opened but has nothing at 0, while CA is no store
    // for GetCert, although the lab keeps a directory of that name.
    EXPECT_EQ(CCertStore::GetCert("AddressBook", 0, certificate), CCertStore::noCertificate);
    EXPECT_EQ(CCertStore::GetCert("CA", 0, certificate), CCertStore::noStore);
}

}
