// What is done with a certificate alone: digests, signature checks, its parts.
#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/objects.h>
#include <openssl/rsa.h>
#include <openssl/sha.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <array>
#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <unordered_map>

#include "platform/Files.h"
#include "platform/RevocationList.h"
#include "platform/Ssl.h"

namespace platform {

namespace {

Bytes content(const ASN1_STRING* text) {
    return {text->data, text->data + text->length};
}

}

namespace ssl {

std::string oidText(const ASN1_OBJECT* object) {
    char text[128];
    const int length = OBJ_obj2txt(text, sizeof text, object, 1);
    return length > 0 && length < int{sizeof text} ? text : "";
}

namespace {

std::shared_ptr<X509> decodeCert(ByteView der) {
    std::shared_ptr<X509> cert = decode<X509, X509_free, d2i_X509>(der);
    if (cert) X509_check_purpose(cert.get(), -1, 0);  // decodes the extensions, under a lock of its own
    return cert;
}

}

// Decoded certificates are shared through a cache whose key is the SHA-256 of their octets. What
// can't be decoded isn't remembered. Decoding happens under the lock, so two threads don't decode
// the same new certificate twice.
std::shared_ptr<X509> cert(ByteView der) {
    constexpr size_t most = 10'000'000, sizeOfObject = 4'000;
    static std::mutex mutex;
    static std::unordered_map<std::string, std::shared_ptr<X509>> known;
    static size_t size = 0;  // of what is known
    const Bytes hash = digest(HashAlg::sha256, der);
    const std::string key(textOf(hash));
    std::lock_guard lock(mutex);
    if (auto found = known.find(key); found != known.end()) return found->second;
    std::shared_ptr<X509> fresh = decodeCert(der);
    // An estimate of the memory used: a certificate of 1,500 octets counts as 5,500, so about
    // 1,800 of them fit.
    const size_t added = der.size() + sizeOfObject;
    // One that is over the limit by itself is returned without being kept, as even an emptied
    // cache couldn't hold it.
    if (!fresh || added > most) return fresh;
    if (size + added > most) {
        // Callers keep their certificates, since each holds a share of its own.
        known.clear();
        size = 0;
    }
    size += added;
    return known[key] = fresh;
}

// Checks the signature alone, neither names nor validity. Only successes are remembered, under the
// digest of the issuer followed by that of the certificate, so the order of the two matters.
bool hasSigned(X509* issuer, X509* cert) {
    constexpr size_t most = 1000;
    static std::mutex mutex;
    static std::set<std::array<unsigned char, 2 * SHA256_DIGEST_LENGTH>> known;
    std::array<unsigned char, 2 * SHA256_DIGEST_LENGTH> pair{};
    if (X509_digest(issuer, EVP_sha256(), pair.data(), nullptr) != 1 ||
        X509_digest(cert, EVP_sha256(), pair.data() + SHA256_DIGEST_LENGTH, nullptr) != 1)
        return false;
    {
        // Let go before the slow check. Two threads may then check the same pair, which does no
        // harm, as the set keeps it once.
        std::lock_guard lock(mutex);
        if (known.contains(pair)) return true;
    }
    if (X509_verify(cert, X509_get0_pubkey(issuer)) != 1) return false;
    std::lock_guard lock(mutex);
    if (known.size() >= most) known.clear();
    known.insert(pair);
    return true;
}

FileTime fileTime(const ASN1_TIME* time) {
    std::tm fields{};
    // The fields are in UTC, hence timegm and not mktime. A time that can't be read becomes the
    // default FileTime.
    return ASN1_TIME_to_tm(time, &fields) ? toFileTime(timegm(&fields)) : FileTime{};
}

KeyType keyType(const EVP_PKEY* key) {
    if (!key) return KeyType::other;
    // OpenSSL treats RSA-PSS as a type of its own, so both names must be asked for. Keys such as
    // Ed25519 are `other`.
    if (EVP_PKEY_is_a(key, "RSA") || EVP_PKEY_is_a(key, "RSA-PSS")) return KeyType::rsa;
    return EVP_PKEY_is_a(key, "EC") ? KeyType::ec : KeyType::other;
}

size_t signatureSize(const EVP_PKEY* key) {
    if (!key) return 0;
    // The length of the plain form, two numbers of equal width, and not of the DER form. With 521
    // bits that is (521 + 7) / 8 = 66 octets for each number, 132 together.
    if (keyType(key) == KeyType::ec) return (static_cast<size_t>(EVP_PKEY_get_bits(key)) + 7) / 8 * 2;
    return static_cast<size_t>(EVP_PKEY_get_size(key));
}

using EcdsaValue = Owned<ECDSA_SIG, ECDSA_SIG_free>;

// Writes r and s one after the other, each filled up with leading zeros to `half` octets. Nothing
// comes back if the DER is unreadable or a number is too wide for its half.
std::optional<Bytes> plainEcdsa(ByteView der, size_t half) {
    EcdsaValue value = decode<ECDSA_SIG, ECDSA_SIG_free, d2i_ECDSA_SIG>(der);
    Bytes plain(2 * half);
    int size = static_cast<int>(half);
    if (!value || BN_bn2binpad(ECDSA_SIG_get0_r(value.get()), plain.data(), size) < 0 ||
        BN_bn2binpad(ECDSA_SIG_get0_s(value.get()), plain.data() + half, size) < 0)
        return {};
    return plain;
}

std::optional<Bytes> derEcdsa(ByteView plain) {
    if (plain.empty() || plain.size() % 2) return {};
    int half = static_cast<int>(plain.size() / 2);
    EcdsaValue value(ECDSA_SIG_new());
    // The signature takes over both numbers and frees them with itself.
    ECDSA_SIG_set0(value.get(), BN_bin2bn(plain.data(), half, nullptr),
                   BN_bin2bn(plain.data() + half, half, nullptr));
    return encode<i2d_ECDSA_SIG>(value.get());
}

}

namespace {

// Ready to check signatures of this kind. Null if the key makes none.
ssl::KeyContext verifier(EVP_PKEY* key, Pad pad, HashAlg alg, HashAlg mask) {
    ssl::KeyContext context(EVP_PKEY_CTX_new(key, nullptr));
    if (!context || EVP_PKEY_verify_init(context.get()) <= 0) return nullptr;
    // Elliptic curve keys need no more: they get the digest as it is, without padding.
    if (pad != Pad::pkcs1 && pad != Pad::pss) return context;
    // A key that is bound to its parameters refuses to take any salt.
    const auto setSalt = [&](int length) {
        return EVP_PKEY_CTX_set_rsa_pss_saltlen(context.get(), length) > 0;
    };
    const int padding = pad == Pad::pss ? RSA_PKCS1_PSS_PADDING : RSA_PKCS1_PADDING;
    // For PSS any salt length is accepted if the key permits that setting, otherwise the digest's
    // length is tried. The mask has a hash of its own, which may differ from that of the message.
    if (EVP_PKEY_CTX_set_rsa_padding(context.get(), padding) <= 0 ||
        EVP_PKEY_CTX_set_signature_md(context.get(), ssl::method(alg)) <= 0 ||
        (pad == Pad::pss && (!(setSalt(RSA_PSS_SALTLEN_AUTO) || setSalt(RSA_PSS_SALTLEN_DIGEST)) ||
                             EVP_PKEY_CTX_set_rsa_mgf1_md(context.get(), ssl::method(mask)) <= 0)))
        return nullptr;
    return context;
}

// With an exponent as long as the key a check takes as long as a signature, and a message may have thousands
// of them. Standards for keys allow as much as this. OpenSSL checks nothing with more than 64 bits when the
// key has more than 3072.
bool hasLongExponent(const X509* cert) {
    constexpr int longest = 256;
    BIGNUM* exponent = nullptr;
    EVP_PKEY_get_bn_param(X509_get0_pubkey(cert), OSSL_PKEY_PARAM_RSA_E, &exponent);
    // OpenSSL allocates the number, so it is owned here just long enough to count its bits. A key
    // without an exponent isn't long.
    return exponent && BN_num_bits(ssl::Owned<BIGNUM, BN_free>(exponent).get()) > longest;
}

}

PublicKey::PublicKey(ByteView cert) : cert_(ssl::cert(cert)) {
    // From here on such a key is treated like an unreadable certificate: verify and openRsa find
    // no key and fail.
    if (isRsa() && hasLongExponent(cert_.get())) cert_ = nullptr;
}

// Curves over binary fields, which hardly anybody uses.
bool PublicKey::isSlow() const {
    char field[32] = "";
    // For keys other than elliptic curves the parameter doesn't exist, the call fails and the
    // answer is false.
    return cert_ &&
           EVP_PKEY_get_utf8_string_param(X509_get0_pubkey(cert_.get()), OSSL_PKEY_PARAM_EC_FIELD_TYPE, field,
                                          sizeof field, nullptr) &&
           std::string_view(field) == SN_X9_62_characteristic_two_field;
}

bool PublicKey::isRsa() const {
    return cert_ && ssl::keyType(X509_get0_pubkey(cert_.get())) == KeyType::rsa;
}

// Tells whether an RSA key is large enough for this padding and digest and isn't bound to other
// parameters. Without an RSA key there is nothing to rule out, and the answer is true.
bool PublicKey::takes(Pad pad, HashAlg alg) const {
    if (!isRsa()) return true;
    EVP_PKEY* key = X509_get0_pubkey(cert_.get());
    if (EVP_PKEY_is_a(key, "RSA-PSS")) pad = Pad::pss;
    // The digest and what the padding puts around it, with a salt of the same length.
    const size_t digest = digestSize(alg), padded = pad == Pad::pss ? 2 * digest + 2 : digest + 30;
    return padded <= ssl::signatureSize(key) && verifier(key, pad, alg, alg);
}

bool PublicKey::verify(Pad pad, HashAlg alg, ByteView digest, ByteView signature,
                       std::optional<HashAlg> mask) const {
    EVP_PKEY* key = cert_ ? X509_get0_pubkey(cert_.get()) : nullptr;
    const bool forRsa = pad == Pad::pkcs1 || pad == Pad::pss;
    // Padding and key must be of the same family, and the digest must have the length of its
    // algorithm, before OpenSSL sees any of it.
    if (!key || isRsa() != forRsa || digest.size() != digestSize(alg)) return false;

    Bytes value(signature.begin(), signature.end());
    // OpenSSL wants DER, so the plain form is converted. Its length must match the key exactly, so
    // that numbers with extra leading zeros aren't accepted as a second form of the same
    // signature.
    if (pad == Pad::ecdsa) {
        std::optional<Bytes> der = ssl::derEcdsa(signature);
        if (!der || signature.size() != ssl::signatureSize(key)) return false;
        value = std::move(*der);
    }
    const ssl::KeyContext context = verifier(key, pad, alg, mask.value_or(alg));
    // Errors are negative and a wrong signature is 0, so only 1 counts.
    return context &&
           EVP_PKEY_verify(context.get(), value.data(), value.size(), digest.data(), digest.size()) == 1;
}

// Raises the signature to the public exponent, which is what encrypting without padding does. The
// result is the whole block with its padding still in place. The signature must be as long as the
// key's modulus, or OpenSSL refuses.
std::optional<Bytes> PublicKey::openRsa(ByteView signature) const {
    EVP_PKEY* key = cert_ ? X509_get0_pubkey(cert_.get()) : nullptr;
    if (ssl::keyType(key) != KeyType::rsa) return {};
    ssl::KeyContext context(EVP_PKEY_CTX_new(key, nullptr));
    Bytes result(ssl::signatureSize(key));
    size_t size = result.size();
    if (!context || EVP_PKEY_encrypt_init(context.get()) <= 0 ||
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_NO_PADDING) <= 0 ||
        EVP_PKEY_encrypt(context.get(), result.data(), &size, signature.data(), signature.size()) <= 0)
        return {};
    result.resize(size);
    return result;
}

bool isSignedBy(ByteView certOrCrl, ByteView issuer) {
    std::shared_ptr<X509> holder = ssl::cert(issuer);
    if (!holder) return false;
    // What doesn't decode as a certificate is tried as a revocation list.
    if (std::shared_ptr<X509> subject = ssl::cert(certOrCrl))
        return ssl::hasSigned(holder.get(), subject.get());
    const auto list = RevocationList::read(certOrCrl);
    return list && list->isSignedBy(issuer);
}

std::optional<CertFacts> certFacts(ByteView der) {
    std::shared_ptr<X509> cert = ssl::cert(der);
    if (!cert) return {};
    CertFacts facts;
    // The encoded number counts from zero: version 3 is stored as 2.
    facts.version = static_cast<int>(X509_get_version(cert.get())) + 1;
    const ASN1_INTEGER* serial = X509_get0_serialNumber(cert.get());
    facts.serial = ssl::encode<i2d_ASN1_INTEGER>(serial);
    // Leaves only the content, which is what RevocationList::findEntry compares. A serial of 16
    // octets is encoded in 18 and loses 2. With 127 octets the total is 129 and the header still
    // has 2, but 128 need another length octet, so 3 of 131 go.
    facts.serial.erase(facts.serial.begin(), facts.serial.begin() + (facts.serial.size() > 129 ? 3 : 2));
    facts.issuer = ssl::encode<i2d_X509_NAME>(X509_get_issuer_name(cert.get()));
    facts.subject = ssl::encode<i2d_X509_NAME>(X509_get_subject_name(cert.get()));
    facts.notBefore = ssl::fileTime(X509_get0_notBefore(cert.get()));
    facts.notAfter = ssl::fileTime(X509_get0_notAfter(cert.get()));

    const X509_ALGOR* algorithm = nullptr;
    X509_get0_signature(nullptr, &algorithm, cert.get());
    facts.signatureOid = ssl::oidText(algorithm->algorithm);
    ASN1_OBJECT* keyAlgorithm = nullptr;
    X509_PUBKEY_get0_param(&keyAlgorithm, nullptr, nullptr, nullptr, X509_get_X509_PUBKEY(cert.get()));
    facts.keyOid = ssl::oidText(keyAlgorithm);
    // Null if OpenSSL can't use the key. The key's type is then `other` and the signature size 0,
    // though keyOid is still set, since it comes from the encoded algorithm.
    const EVP_PKEY* key = X509_get0_pubkey(cert.get());
    facts.keyType = ssl::keyType(key);
    facts.signatureSize = ssl::signatureSize(key);
    facts.publicKey = content(X509_get0_pubkey_bitstr(cert.get()));
    // OpenSSL infers this from names and key identifiers; no signature is checked for it.
    facts.selfSigned = X509_get_extension_flags(cert.get()) & EXFLAG_SS;
    facts.authority = X509_check_ca(cert.get());
    facts.signer = ssl::isForSignatures(cert.get());
    facts.timeStamper = ssl::isForTimeStamps(cert.get());
    return facts;
}

bool isSameName(ByteView one, ByteView other) {
    // Equal octets save the decoding and also settle names that can't be decoded. Otherwise
    // OpenSSL compares a normalized form, in which upper and lower case and repeated spaces make
    // no difference.
    if (std::ranges::equal(one, other)) return true;
    const ssl::Name first = ssl::name(one), second = ssl::name(other);
    return first && second && X509_NAME_cmp(first.get(), second.get()) == 0;
}

}
