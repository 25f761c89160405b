/*
 * Computes digests with OpenSSL's EVP functions: the constructor starts the context that add()
 * feeds and finish() ends.
 */
#include "platform/Digester.h"

#include "platform/Ssl.h"

namespace platform {

Digester::Digester(HashAlg alg) : alg_(alg), context_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
    EVP_DigestInit_ex(context_.get(), ssl::method(alg), nullptr);
}

Digester::Digester(const Digester& other) : alg_(other.alg_), context_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
    EVP_MD_CTX_copy_ex(context_.get(), other.context_.get());
}

void Digester::add(ByteView data) {
    EVP_DigestUpdate(context_.get(), data.data(), data.size());
}

Bytes Digester::finish() {
    // digestSize() must give the whole length, since OpenSSL writes the full digest into this
    // buffer.
    Bytes result(digestSize(alg_));
    EVP_DigestFinal_ex(context_.get(), result.data(), nullptr);
    return result;
}

}
