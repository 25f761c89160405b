/*
 * Computes bare RSA on single blocks with a public key from a blob and a private key from a PEM
 * file. Both setters let a key in only after isBlockKey, and compute relies on that for its
 * buffer. The five operations come down to two, one for each key; without its key set, an
 * operation fails.
 */
#include "crypto-ssl/Rsa.h"

#include <openssl/core_names.h>
#include <openssl/param_build.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>

#include "platform/Files.h"
#include "platform/Log.h"
#include "platform/Settings.h"
#include "platform/Ssl.h"

namespace CordelCryptoSSL {

namespace {

const platform::Logger logger("CordelCryptoSSL.CRsa");

constexpr size_t blockSize = 128;

using platform::Bytes;
using platform::ByteView;
using Key = std::shared_ptr<EVP_PKEY>;
using Operation = int (*)(EVP_PKEY_CTX*, unsigned char*, size_t*, const unsigned char*, size_t);

// Without padding, encrypting and checking are one operation, and so are decrypting and signing.
int compute(const Key& key, int (*begin)(EVP_PKEY_CTX*), Operation operation, ByteView input, Bytes& output) {
    // Nothing is padded here, so a shorter input can't be filled up and must be refused. A key
    // that was never set is null and ends here too.
    if (!key || input.size() != blockSize) return -1;
    const platform::ssl::KeyContext context(EVP_PKEY_CTX_new(key.get(), nullptr));
    Bytes result(blockSize);
    // OpenSSL reads the room from `size` and writes the length back.
    size_t size = result.size();
    // The order matters: the padding can be set only after `begin`, and must be before the
    // operation. A block whose number isn't below the modulus fails in the operation.
    if (!context || begin(context.get()) <= 0 ||
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_NO_PADDING) <= 0 ||
        operation(context.get(), result.data(), &size, input.data(), input.size()) <= 0 ||
        size != blockSize) {
        logger.error("the RSA operation failed");
        return -1;
    }
    // The result had its own buffer until now, so `input` may be a view of `output`.
    output = std::move(result);
    return 0;
}

int publicOperation(const Key& key, ByteView input, Bytes& output) {
    return compute(key, EVP_PKEY_encrypt_init, EVP_PKEY_encrypt, input, output);
}

int privateOperation(const Key& key, ByteView input, Bytes& output) {
    return compute(key, EVP_PKEY_decrypt_init, EVP_PKEY_decrypt, input, output);
}

bool isBlockKey(const Key& key) {
    // The size is in octets, rounded up: 1024 bits give 128, and so do 1017.
    return key && EVP_PKEY_is_a(key.get(), "RSA") && EVP_PKEY_get_size(key.get()) == int(blockSize);
}

}

int CRsa::SetPublicKey(ByteView blob) {
    using platform::ssl::Owned;
    constexpr size_t modulusAt = 7, exponentAt = 137, exponentSize = 4;
    // At least 141 octets. The modulus takes 7 to 134; 135 and 136 are skipped, and anything after
    // 140 is ignored.
    if (blob.size() < exponentAt + exponentSize) return -1;
    const auto number = [&](size_t at, size_t size) {
        // BN_bin2bn takes the highest octet first.
        return Owned<BIGNUM, BN_free>(BN_bin2bn(blob.data() + at, static_cast<int>(size), nullptr));
    };
    const auto modulus = number(modulusAt, blockSize), exponent = number(exponentAt, exponentSize);
    const Owned<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free> parts(OSSL_PARAM_BLD_new());
    // The builder only refers to the numbers, so they must live until OSSL_PARAM_BLD_to_param has
    // copied them.
    OSSL_PARAM_BLD_push_BN(parts.get(), OSSL_PKEY_PARAM_RSA_N, modulus.get());
    OSSL_PARAM_BLD_push_BN(parts.get(), OSSL_PKEY_PARAM_RSA_E, exponent.get());
    const Owned<OSSL_PARAM, OSSL_PARAM_free> parameters(OSSL_PARAM_BLD_to_param(parts.get()));
    const platform::ssl::KeyContext context(EVP_PKEY_CTX_new_from_name(nullptr, "RSA", nullptr));
    EVP_PKEY* key = nullptr;
    EVP_PKEY_fromdata_init(context.get());
    // When this fails `key` stays null, which isBlockKey refuses.
    EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_PUBLIC_KEY, parameters.get());
    const Key owned(key, EVP_PKEY_free);
    if (!isBlockKey(owned)) return -1;
    // Replaced only now, so a bad blob leaves the former key in use.
    m_public = owned;
    return 0;
}

int CRsa::SetPrivateKey() {
    const auto path = platform::readText(platform::Hive::machine, "rsa", "privatekey");
    auto pem = path ? platform::readFile(*path) : std::nullopt;
    if (!pem) return -1;
    const platform::ssl::Io io(BIO_new_mem_buf(pem->data(), static_cast<int>(pem->size())));
    // Without a callback OpenSSL would ask for a password at the terminal; this makes an encrypted
    // file fail instead.
    const auto noPassword = [](char*, int, int, void*) { return -1; };
    const Key key(PEM_read_bio_PrivateKey(io.get(), nullptr, noPassword, nullptr), EVP_PKEY_free);
    // The BIO reads from this buffer without a copy, so it can be wiped only after parsing. Doing
    // it before the check covers both outcomes.
    OPENSSL_cleanse(pem->data(), pem->size());
    if (!isBlockKey(key)) return -1;
    m_private = key;
    return 0;
}

int CRsa::PublicKeyEncrypt(ByteView input, Bytes& output) const {
    return publicOperation(m_public, input, output);
}

int CRsa::PublicKeyDecrypt(ByteView input, Bytes& output) const {
    return publicOperation(m_public, input, output);
}

int CRsa::PrivateKeyEncrypt(ByteView input, Bytes& output) const {
    return privateOperation(m_private, input, output);
}

int CRsa::PrivateKeyDecrypt(ByteView input, Bytes& output) const {
    return privateOperation(m_private, input, output);
}

int CRsa::RsaDP(ByteView input, Bytes& output) const {
    return privateOperation(m_private, input, output);
}

}
