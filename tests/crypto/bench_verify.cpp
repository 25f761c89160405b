// What a check costs beside the hash and the key operation that it cannot do without, and beside openssl's
// own check of the message with its certificates.
#include "crypto/CertHandler.h"
#include "crypto/SignMessage.h"
#include "crypto/VerifyMsg.h"
#include "platform/Certificates.h"
#include "tests/lab/Lab.h"

#include <benchmark/benchmark.h>
#include <openssl/cms.h>
#include <openssl/evp.h>
#include <openssl/pem.h>

#include <cstdio>

namespace {

using CordelCrypto::CVerifyMsg;

const platform::Bytes document(100 * 1024, 'd');

// Signed once, on the first call, and then shared by check and opensslMessage. Both are handed the
// document separately.
const platform::Bytes& message() {
    static const platform::Bytes made = [] {
        lab::get();
        platform::Bytes signature;
        CordelCrypto::CSignMessage::SignBlob(document, CordelCrypto::CCertHandler::GetSigner(0), {},
                                             signature);
        return signature;
    }();
    return made;
}

// The lower bound: one hash and one operation with the public key, with no message to parse and no
// certificate to check.
void opensslKeyOnly(benchmark::State& state) {
    const platform::Bytes certificate = lab::get().der("rsa");
    // d2i_X509 moves the pointer it is given behind what it has read, so it gets a copy of its
    // own.
    const unsigned char* at = certificate.data();
    X509* signer = d2i_X509(nullptr, &at, static_cast<long>(certificate.size()));
    // Here the digest is signed, while EVP_DigestVerify below hashes the document itself. The two
    // agree only if key 0 of MY belongs to the certificate "rsa" and both sides use SHA-256 with
    // PKCS #1 padding.
    auto signature =
        platform::CertStore::open("MY")->key(0)->sign(platform::Pad::pkcs1, platform::HashAlg::sha256,
                                                      platform::digest(platform::HashAlg::sha256, document));
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    for (auto _ : state) {
        EVP_DigestVerifyInit(context, nullptr, EVP_sha256(), nullptr, X509_get0_pubkey(signer));
        if (EVP_DigestVerify(context, signature->data(), signature->size(), document.data(),
                             document.size()) != 1)
            state.SkipWithError("not verified");
        // The reset context is used again by the next EVP_DigestVerifyInit, which saves an
        // allocation each round.
        EVP_MD_CTX_reset(context);
    }
    EVP_MD_CTX_free(context);
    X509_free(signer);
}
BENCHMARK(opensslKeyOnly)->Unit(benchmark::kMicrosecond);

// The checks are bits that can be joined with |, and the same loop thus measures integrity alone
// and integrity with chain and validity.
void check(benchmark::State& state, uint32_t checks) {
    // The first call signs, which must not fall into the measured time.
    message();
    for (auto _ : state)
        if (CVerifyMsg::CheckSignDetached(message(), document, {.checks = checks}) != 0)
            state.SkipWithError("not verified");
}
BENCHMARK_CAPTURE(check, integrity, CVerifyMsg::integrity)->Unit(benchmark::kMicrosecond);

void opensslMessage(benchmark::State& state) {
    X509_STORE* store = X509_STORE_new();
    X509_STORE_load_file(store, lab::get().file("trust.pem").c_str());
    // CMS_verify would otherwise ask for a signer certificate that is fit for S/MIME.
    X509_STORE_set_purpose(store, X509_PURPOSE_ANY);
    message();
    for (auto _ : state) {
        // The message is parsed anew each round, because CheckSignDetached also starts from the
        // bare bytes. The trust store is loaded just once, outside the loop.
        const unsigned char* at = message().data();
        CMS_ContentInfo* cms = d2i_CMS_ContentInfo(nullptr, &at, static_cast<long>(message().size()));
        BIO* content = BIO_new_mem_buf(document.data(), static_cast<int>(document.size()));
        // With no certificates passed in, openssl takes the signer's from the message itself.
        if (CMS_verify(cms, nullptr, store, content, nullptr, CMS_BINARY) != 1)
            state.SkipWithError("not verified");
        BIO_free(content);
        CMS_ContentInfo_free(cms);
    }
    X509_STORE_free(store);
}
BENCHMARK(opensslMessage)->Unit(benchmark::kMicrosecond);

// The counterpart of opensslMessage, which checks the certificates as well.
BENCHMARK_CAPTURE(check, certificatesToo, CVerifyMsg::integrity | CVerifyMsg::chain | CVerifyMsg::validity)
    ->Unit(benchmark::kMicrosecond);

}

BENCHMARK_MAIN();
