/*
 * Signs with private keys held in memory by OpenSSL, whether they come from PEM text or ready
 * made. Reading PEM text calls back for a PIN when a key is encrypted, and the first key that fits
 * the certificate is wrapped as a PrivateKey. Other code that needs the OpenSSL key itself gets it
 * back through rawKey.
 */
#include "platform/PrivateKey.h"

#include <openssl/pem.h>
#include <openssl/provider.h>
#include <openssl/rsa.h>

#include "platform/Prompt.h"

namespace platform {

namespace {

class FileKey : public PrivateKey {
public:
    explicit FileKey(ssl::Key key) : key_(std::move(key)) {}

    Pad padding() const override;
    std::optional<Bytes> sign(Pad pad, HashAlg alg, ByteView digest) const override;
    // OpenSSL compares each RSA value with the public key.
    bool checksValues() const override { return ssl::keyType(key_.get()) == KeyType::rsa; }
    const EVP_PKEY* handle() const { return key_.get(); }

private:
    ssl::Key key_;
};

Pad FileKey::padding() const {
    if (ssl::keyType(key_.get()) == KeyType::ec) return Pad::ecdsa;
    // A key of the type RSA-PSS is restricted to that padding, while a plain RSA key could do both
    // and gets PKCS#1 here.
    return EVP_PKEY_is_a(key_.get(), "RSA-PSS") ? Pad::pss : Pad::pkcs1;
}

std::optional<Bytes> FileKey::sign(Pad pad, HashAlg alg, ByteView digest) const {
    bool curve = pad == Pad::ecdsa || pad == Pad::ecdsaDer;
    if (ssl::keyType(key_.get()) != (curve ? KeyType::ec : KeyType::rsa) || digest.size() != digestSize(alg))
        return {};
    ssl::KeyContext context(EVP_PKEY_CTX_new(key_.get(), nullptr));
    if (!context || EVP_PKEY_sign_init(context.get()) <= 0) return {};
    if (!curve) {
        int padding = pad == Pad::pss ? RSA_PKCS1_PSS_PADDING : RSA_PKCS1_PADDING;
        // The digest's algorithm has to be known, as PKCS#1 padding writes it into the signature
        // and PSS hashes with it. The salt is as long as the digest.
        if (EVP_PKEY_CTX_set_rsa_padding(context.get(), padding) <= 0 ||
            EVP_PKEY_CTX_set_signature_md(context.get(), ssl::method(alg)) <= 0 ||
            (pad == Pad::pss && EVP_PKEY_CTX_set_rsa_pss_saltlen(context.get(), RSA_PSS_SALTLEN_DIGEST) <= 0))
            return {};
    }
    Bytes signature(static_cast<size_t>(EVP_PKEY_get_size(key_.get())));
    size_t size = signature.size();
    if (EVP_PKEY_sign(context.get(), signature.data(), &size, digest.data(), digest.size()) <= 0) return {};
    // The size asked for before is an upper limit: a DER signature of a 256-bit curve varies in
    // length, and its plain form then has 2 * 32 octets.
    signature.resize(size);
    if (pad == Pad::ecdsa) return ssl::plainEcdsa(signature, ssl::signatureSize(key_.get()) / 2);
    return signature;
}

// What OpenSSL calls when a key turns out to be encrypted.
int givePin(char* room, int size, int, void* label) {
    allowOldCiphers();
    std::optional<std::string> pin = askSecret(*static_cast<const std::string*>(label));
    // A PIN longer than the room is refused rather than cut, and -1 tells OpenSSL that there is
    // none.
    int length = pin && pin->size() <= static_cast<size_t>(size) ? static_cast<int>(pin->size()) : -1;
    if (length >= 0) pin->copy(room, pin->size());
    if (pin) OPENSSL_cleanse(pin->data(), pin->size());
    return length;
}

}

// Old files are encrypted with RC2 or DES, which OpenSSL keeps apart. Loading that alone would unload the
// rest.
void allowOldCiphers() {
    static const bool loaded =
        OSSL_PROVIDER_load(nullptr, "default") && OSSL_PROVIDER_load(nullptr, "legacy");
    (void)loaded;
}

std::shared_ptr<PrivateKey> unlockKey(ByteView pem, const X509* cert, std::string label) {
    ssl::Io io(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
    // Keys that don't fit are freed and the next one is read. The first read without a key ends
    // the search, be it at the end of the text or for want of a PIN.
    while (ssl::Key key{PEM_read_bio_PrivateKey(io.get(), nullptr, givePin, &label)})
        if (X509_check_private_key(cert, key.get())) return softwareKey(std::move(key));
    return nullptr;
}

std::shared_ptr<PrivateKey> softwareKey(ssl::Key key) {
    return std::make_shared<FileKey>(std::move(key));
}

std::shared_ptr<EVP_PKEY> rawKey(const std::shared_ptr<PrivateKey>& key) {
    auto* file = dynamic_cast<FileKey*>(key.get());
    // Shares ownership with the PrivateKey but points to the key inside it. Null for keys of
    // another class.
    return {key, file ? const_cast<EVP_PKEY*>(file->handle()) : nullptr};
}

}
