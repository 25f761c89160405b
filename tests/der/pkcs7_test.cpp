/*
 * Signs messages with OpenSSL keys that stand in for a card, and lets OpenSSL's CMS verifier judge
 * what CAsn1_Pkcs7 makes of them. certify() gives a self-signed certificate for a key. sign()
 * builds signed data around the content's digest, then hashes the signed attributes, has
 * signDigest() sign that hash and puts the signature in. The result is detached; withContent()
 * turns it into a message that carries the content. Both forms go to verifies(), which trusts just
 * the certificate that it is given.
 */
#include "der/Pkcs7.h"

#include <gtest/gtest.h>
#include <openssl/cms.h>
#include <openssl/ec.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>
#include <openssl/x509_vfy.h>

#include <algorithm>
#include <ctime>
#include <memory>

namespace {

using Octets = std::vector<uint8_t>;

// One deleter for the OpenSSL types used here: unique_ptr picks the overload by its pointer type.
struct Free {
    void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
    void operator()(EVP_PKEY_CTX* context) const { EVP_PKEY_CTX_free(context); }
    void operator()(X509* certificate) const { X509_free(certificate); }
    void operator()(X509_STORE* store) const { X509_STORE_free(store); }
    void operator()(CMS_ContentInfo* message) const { CMS_ContentInfo_free(message); }
    void operator()(ECDSA_SIG* value) const { ECDSA_SIG_free(value); }
    void operator()(BIO* data) const { BIO_free(data); }
};
using Key = std::unique_ptr<EVP_PKEY, Free>;

// A self-signed certificate with a name of this many octets (behind its header) and a serial of nine.
Octets certify(EVP_PKEY* key, size_t nameLength = 60) {
    const std::unique_ptr<X509, Free> certificate(X509_new());
    X509_set_version(certificate.get(), 2);
    // The content octets start with 0x00 because 0x91 has its top bit set and would otherwise make
    // the number negative in DER.
    const Octets serial{0x02, 0x09, 0x00, 0x91, 2, 3, 4, 5, 6, 7, 8};
    const uint8_t* at = serial.data();
    ASN1_INTEGER* number = d2i_ASN1_INTEGER(nullptr, &at, static_cast<long>(serial.size()));
    X509_set_serialNumber(certificate.get(), number);
    // The certificate keeps its own copy of the serial, so this one has to be freed here.
    ASN1_INTEGER_free(number);
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), -86400);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 86400);

    // An entry costs 11 octets besides its text: two each for the headers of set, sequence and
    // string, and five for the object identifier. That holds only while these lengths fit into one
    // octet, which texts of up to 80 octets ensure.
    constexpr size_t overhead = 11, longest = 80;
    X509_NAME* name = X509_get_subject_name(certificate.get());
    // Fills the name exactly. If the rest doesn't fit into one entry, enough is left over for
    // another with at least one character: 92 octets become a text of 69 (80 with its overhead)
    // and one of 1 (12). The name length has to be at least 12, as a smaller one other than 0
    // leaves no room for a text.
    for (size_t left = nameLength; left;) {
        size_t text = left - overhead;
        if (text > longest) text = std::min(longest, text - overhead - 1);
        const std::string value(text, 'x');
        X509_NAME_add_entry_by_txt(name, "description", MBSTRING_UTF8,
                                   reinterpret_cast<const unsigned char*>(value.data()),
                                   static_cast<int>(text), -1, 0);
        left -= overhead + text;
    }
    X509_set_issuer_name(certificate.get(), name);
    X509_set_pubkey(certificate.get(), key);
    X509_sign(certificate.get(), key, EVP_sha256());
    uint8_t* encoded = nullptr;
    const int length = i2d_X509(certificate.get(), &encoded);
    Octets der(encoded, encoded + length);
    OPENSSL_free(encoded);
    return der;
}

// Signs a finished digest, without hashing again. The hash still has to be named, since RSA
// signatures depend on it. RSA values come back as OpenSSL gives them, those of elliptic curves as
// plain r and s.
Octets signDigest(EVP_PKEY* key, const Octets& digest, const EVP_MD* hash, bool pss) {
    const std::unique_ptr<EVP_PKEY_CTX, Free> context(EVP_PKEY_CTX_new(key, nullptr));
    EVP_PKEY_sign_init(context.get());
    EVP_PKEY_CTX_set_signature_md(context.get(), hash);
    if (pss) {
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PSS_PADDING);
        // The salt length can be set only once the padding is PSS.
        EVP_PKEY_CTX_set_rsa_pss_saltlen(context.get(), RSA_PSS_SALTLEN_DIGEST);
    }
    Octets value(static_cast<size_t>(EVP_PKEY_get_size(key)));
    size_t length = value.size();
    EVP_PKEY_sign(context.get(), value.data(), &length, digest.data(), digest.size());
    // The size of the key is just an upper bound: the DER form of an ECDSA signature varies with
    // its two numbers.
    value.resize(length);
    if (EVP_PKEY_get_base_id(key) != EVP_PKEY_EC) return value;

    // As a card gives it: two numbers of equal length
    const uint8_t* at = value.data();
    const std::unique_ptr<ECDSA_SIG, Free> numbers(d2i_ECDSA_SIG(nullptr, &at, static_cast<long>(length)));
    // Rounded up to whole octets: P-521 gives (521 + 7) / 8 = 66, so 132 octets for both. Shorter
    // numbers get zeros in front, as the reader splits the value in the middle.
    const int half = (EVP_PKEY_get_bits(key) + 7) / 8;
    Octets plain(static_cast<size_t>(2 * half));
    BN_bn2binpad(ECDSA_SIG_get0_r(numbers.get()), plain.data(), half);
    BN_bn2binpad(ECDSA_SIG_get0_s(numbers.get()), plain.data() + half, half);
    return plain;
}

// sign() hashes these octets, withContent() encloses them and verifies() hands them over for
// detached messages, so the three have to use the same ones.
const platform::ByteView content = platform::bytesOf("What is signed here.");

// What openssl says about a message when it trusts this certificate.
bool verifies(std::span<const uint8_t> message, const Octets& certificate, bool detached) {
    const uint8_t* at = certificate.data();
    const std::unique_ptr<X509, Free> trusted(d2i_X509(nullptr, &at, static_cast<long>(certificate.size())));
    const std::unique_ptr<X509_STORE, Free> store(X509_STORE_new());
    X509_STORE_add_cert(store.get(), trusted.get());
    // The certificates from certify() have no extensions that name a purpose, so any purpose will
    // do.
    X509_STORE_set_purpose(store.get(), X509_PURPOSE_ANY);
    at = message.data();
    const std::unique_ptr<CMS_ContentInfo, Free> read(
        d2i_CMS_ContentInfo(nullptr, &at, static_cast<long>(message.size())));
    const std::unique_ptr<BIO, Free> data(BIO_new_mem_buf(content.data(), static_cast<int>(content.size())));
    // No further certificates are passed, so the signer's own must be in the message. CMS_BINARY
    // keeps line ends as they are, and CMS_CADES also demands the signed reference to the
    // certificate. A message that can't be parsed counts as not verified.
    return read && CMS_verify(read.get(), nullptr, store.get(), detached ? data.get() : nullptr, nullptr,
                              CMS_BINARY | CMS_CADES) == 1;
}

CAsn1_Pkcs7 sign(EVP_PKEY* key, const Octets& certificate, CAsn1_SignatureInput input) {
    // Indexed by the value of input.hash, so the order has to follow platform::HashAlg.
    constexpr const char* names[] = {"SHA1", "SHA256", "SHA384", "SHA512", "RIPEMD160", "MD5"};
    const Octets digest = platform::digest(input.hash, content);
    input.certificate = certificate;
    input.digest = digest;
    input.signingTime = time(nullptr);

    CAsn1_Pkcs7 message;
    EXPECT_TRUE(message.createSignedData(input));
    const int estimate = message.getLength();
    // The signature covers the attributes and not the content itself, which is bound by its digest
    // among them. They have to be complete before this hash is taken.
    const Octets hash = platform::digest(input.hash, message.getSignedAttributes(0)->getSignedForm());
    const EVP_MD* method = EVP_get_digestbyname(names[static_cast<size_t>(input.hash)]);
    message.setSignature(0, signDigest(key, hash, method, input.scheme == CASN1::SA_RSASSA_PSS));
    // The length reported before signing must suffice for the signed message. With RSA it is
    // exact; with elliptic curves the message may turn out shorter, because r and s are encoded
    // without needless zeros.
    EXPECT_LE(message.getLength(), estimate);
    EXPECT_TRUE(message.getLength() == estimate || EVP_PKEY_get_base_id(key) == EVP_PKEY_EC);
    return message;
}

// enclose() gives the octets that go before and after a content of this size; the content itself
// is put between them here, and the whole is parsed again.
CAsn1_Pkcs7 withContent(const CAsn1_Pkcs7& message) {
    const auto [before, after] = CAsn1_Pkcs7::enclose(message.getEncoding(), content.size());
    Octets whole = before;
    whole.insert(whole.end(), content.begin(), content.end());
    whole.insert(whole.end(), after.begin(), after.end());
    return CAsn1_Pkcs7(whole);
}

TEST(Pkcs7, SignaturesOfAllKeysVerify) {
    struct Case {
        Key key;
        std::vector<CASN1::SignatureScheme> schemes;
    };
    std::vector<Case> cases;
    cases.push_back({Key(EVP_RSA_gen(2048)), {CASN1::SA_RSA, CASN1::SA_RSASSA_PSS}});
    for (const char* curve : {"P-256", "P-384", "P-521", "secp256k1", "brainpoolP256r1", "brainpoolP320r1",
                              "brainpoolP384r1", "brainpoolP512r1"})
        cases.push_back({Key(EVP_EC_gen(curve)), {CASN1::SA_ECDSA, CASN1::SA_RSA}});  // its kind decides

    for (const Case& each : cases) {
        const Octets certificate = certify(each.key.get());
        for (const auto scheme : each.schemes) {
            for (const auto hash : {platform::HashAlg::sha256, platform::HashAlg::sha512}) {
                SCOPED_TRACE(testing::Message() << CAsn1_Cert(certificate).getPublicKey().getKeySize()
                                                << " bits, scheme " << scheme << ", hash " << int(hash));
                // These messages are detached, so OpenSSL gets the content separately.
                for (const int level : {1, 2, 5}) {
                    const auto message = sign(each.key.get(), certificate,
                                              {.scheme = scheme, .hash = hash, .cadesLevel = level});
                    // Level 5 does without the reference to the certificate that CAdES asks for.
                    EXPECT_EQ(verifies(message.getEncoding(), certificate, true), level != 5) << level;
                }
                const auto message =
                    withContent(sign(each.key.get(), certificate, {.scheme = scheme, .hash = hash}));
                EXPECT_TRUE(verifies(message.getEncoding(), certificate, false));
            }
        }
    }
}

// The lengths around the issuer's name run through every boundary of the length octets.
TEST(Pkcs7, SignaturesVerifyForIssuersOfAnyLength) {
    const Key key(EVP_EC_gen("P-256"));
    // The name's own length takes one octet up to 127, two from 128 and three from 256; the
    // structures around it cross these limits at smaller values. The key stays the same, so that
    // mainly the name varies.
    for (size_t length = 18; length <= 300; ++length) {
        const Octets certificate = certify(key.get(), length);
        const auto message = sign(key.get(), certificate, {.scheme = CASN1::SA_ECDSA, .cadesLevel = 1});
        EXPECT_TRUE(verifies(message.getEncoding(), certificate, true))
            << "issuer with " << length << " octets";
    }
}

TEST(Pkcs7, RefusesWhatNobodyCouldVerify) {
    const Key rsa(EVP_RSA_gen(1024)), curve(EVP_EC_gen("P-256"));
    const Octets rsaCertificate = certify(rsa.get()), curveCertificate = certify(curve.get());
    // Refusal shows when the message is created, before there is anything to sign. The opposite
    // mismatch, SA_RSA with a key on an elliptic curve, is accepted in the first test.
    const auto refused = [](CAsn1_SignatureInput input) { return !CAsn1_Pkcs7().createSignedData(input); };
    EXPECT_TRUE(refused({.certificate = rsaCertificate, .scheme = CASN1::SA_ECDSA}));
    EXPECT_TRUE(refused(
        {.certificate = curveCertificate, .scheme = CASN1::SA_ECDSA, .hash = platform::HashAlg::ripemd160}));
    EXPECT_TRUE(refused({.certificate = platform::bytesOf("no certificate")}));
}

TEST(Pkcs7, ReadsWhatItWrote) {
    const Key key(EVP_EC_gen("P-256"));
    const Octets certificate = certify(key.get());
    const auto written = withContent(sign(key.get(), certificate, {.scheme = CASN1::SA_ECDSA}));
    CAsn1_Pkcs7 read(written.getEncoding());
    // Stops the test here if parsing failed, since the pointers below are dereferenced unchecked.
    ASSERT_EQ(read.getError(), 0);
    EXPECT_EQ(read.getContentKind(), CAsn1_Pkcs7::Signed);
    const CAsn1_Pkcs7_Sd& signedData = *read.getSignedData();
    EXPECT_EQ(platform::textOf(signedData.getContentInfo()->getContent()), platform::textOf(content));
    ASSERT_EQ(signedData.getCertificates().size(), 1u);
    EXPECT_EQ(signedData.getCertificates()[0].getLength(), static_cast<int>(certificate.size()));

    const CAsn1_SignerInfo& signer = *read.getSigner(0);
    EXPECT_EQ(read.getSigner(1), nullptr);
    EXPECT_EQ(signer.getId()->getSerialNumber(), "009102030405060708");
    EXPECT_TRUE(signer.getId()->getIssuer().starts_with("description=xxx"));
    // Two numbers of 32 octets each for P-256, whatever length their DER form has.
    EXPECT_EQ(signer.getPlainSignature().size(), 64u);
    std::vector<std::string> types;
    for (size_t i = 0; i < signer.getSignedAttributes()->getAttributeCount(); ++i)
        types.push_back(signer.getSignedAttributes()->getAttribute(i)->getType());
    // DER sorts the members of a set by their encodings. These begin with the same tag, so the
    // shorter attribute comes first: the signing time (1.9.5) stands before the longer message
    // digest (1.9.4).
    EXPECT_EQ(types, (std::vector<std::string>{"1.2.840.113549.1.9.3", "1.2.840.113549.1.9.5",
                                               "1.2.840.113549.1.9.4", "1.2.840.113549.1.9.16.2.47"}));
    // Encoding what was read has to reproduce the message octet for octet, or signatures over
    // parts of it would break.
    EXPECT_TRUE(read.encode());
    EXPECT_TRUE(std::ranges::equal(read.getEncoding(), written.getEncoding()));

    // A message that breaks off anywhere is refused or read in part, but never read past its end.
    for (int length = 0; length < written.getLength(); ++length)
        EXPECT_NE(CAsn1_Pkcs7(written.getEncoding().first(static_cast<size_t>(length))).getError(), 0);
}

}  // namespace
