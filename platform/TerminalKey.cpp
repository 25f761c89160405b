/*
 * Reads the terminal's RSA key from the PEM file that the settings name. terminalKey() gives it
 * out only after checking its size and exponent, and terminalModulus() goes through the same
 * check, reading the file anew on each call.
 */
#include "platform/TerminalKey.h"

#include <openssl/core_names.h>
#include <openssl/pem.h>

#include "platform/Files.h"
#include "platform/Log.h"
#include "platform/Settings.h"

namespace platform {

namespace {

const Logger logger("platform.TerminalKey");

using Number = ssl::Owned<BIGNUM, BN_free>;

// OpenSSL allocates the number, since `value` starts as null, and the caller owns it. If the key
// has no such part, the result is empty.
Number part(const EVP_PKEY* key, const char* name) {
    BIGNUM* value = nullptr;
    EVP_PKEY_get_bn_param(key, name, &value);
    return Number(value);
}

}

ssl::Key terminalKey() {
    constexpr const char* settings = "Software\\Vorlund\\Minidriver";
    auto file = readText(Hive::user, settings, "TerminalKey");
    if (!file) file = readText(Hive::machine, settings, "TerminalKey");
    if (!file) {
        logger.error("the settings name no terminal key for TCOS 3.0 cards");
        return nullptr;
    }
    // An unreadable file counts as an empty one: no key is found in it, and the error below names
    // it.
    const Bytes pem = readFile(*file, 100'000).value_or(Bytes());
    const ssl::Io io(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
    // Without a question for a passphrase: a server has nobody to ask.
    const auto noPassphrase = [](char*, int, int, void*) { return -1; };
    ssl::Key key(PEM_read_bio_PrivateKey(io.get(), nullptr, noPassphrase, nullptr));
    const Number exponent = key ? part(key.get(), OSSL_PKEY_PARAM_RSA_E) : nullptr;
    if (exponent && EVP_PKEY_get_bits(key.get()) == 1024 && BN_is_word(exponent.get(), RSA_F4)) return key;
    logger.error("no unencrypted RSA key of 1024 bits in ", *file);
    return nullptr;
}

Bytes terminalModulus() {
    const ssl::Key key = terminalKey();
    const Number modulus = key ? part(key.get(), OSSL_PKEY_PARAM_RSA_N) : nullptr;
    Bytes octets(modulus ? 128 : 0);
    // Pads with leading zeros to the full length; 1024 bits make exactly 128 octets.
    if (modulus) BN_bn2binpad(modulus.get(), octets.data(), static_cast<int>(octets.size()));
    return octets;
}

}
