// What a signature costs beside the hash and the key operation that it cannot do without.
#include "crypto/CertHandler.h"
#include "crypto/SignMessage.h"
#include "platform/Certificates.h"
#include "tests/lab/Lab.h"

#include <benchmark/benchmark.h>
#include <openssl/evp.h>
#include <openssl/pem.h>

#include <cstdio>

namespace {

// The three benchmarks get this same document, so that their times can be set side by side.
const platform::Bytes document(100 * 1024, 'd');

// The key is read from its PEM file on the first call and kept until the process ends, so a caller
// must not free it.
EVP_PKEY* key() {
    static EVP_PKEY* const key = [] {
        FILE* file = fopen(lab::get().file("rsa.key").c_str(), "r");
        EVP_PKEY* read = PEM_read_PrivateKey(file, nullptr, nullptr, nullptr);
        fclose(file);
        return read;
    }();
    return key;
}

void openssl(benchmark::State& state) {
    // The lab's RSA key has 2048 bits and so yields a signature of 2048 / 8 = 256 bytes.
    platform::Bytes signature(256);
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    // Called once ahead of the loop, so that reading the file is not timed.
    key();
    for (auto _ : state) {
        // EVP_DigestSign takes the room from length and writes the size used back into it, so it
        // is set anew each round.
        size_t length = signature.size();
        EVP_DigestSignInit(context, nullptr, EVP_sha256(), nullptr, key());
        EVP_DigestSign(context, signature.data(), &length, document.data(), document.size());
        EVP_MD_CTX_reset(context);
    }
    EVP_MD_CTX_free(context);
}
BENCHMARK(openssl)->Unit(benchmark::kMicrosecond);

// As for each PDF: the room is asked for first.
void signBlob(benchmark::State& state) {
    // Called ahead of the loop so that setting up the lab stays out of the measured time.
    lab::get();
    platform::Bytes signature;
    size_t length = 0;
    for (auto _ : state) {
        if (CordelCrypto::CSignMessage::SignBlobForLength(document, CordelCrypto::CCertHandler::GetSigner(0),
                                                          {}, length) != 0 ||
            CordelCrypto::CSignMessage::SignBlob(document, CordelCrypto::CCertHandler::GetSigner(0), {},
                                                 signature) != 0)
            state.SkipWithError("not signed");
    }
}
BENCHMARK(signBlob)->Unit(benchmark::kMicrosecond);

// This is the first of the two calls in signBlob on its own; the difference between both times is
// what the second call adds.
void signBlobForLength(benchmark::State& state) {
    lab::get();
    size_t length = 0;
    for (auto _ : state)
        CordelCrypto::CSignMessage::SignBlobForLength(document, CordelCrypto::CCertHandler::GetSigner(0), {},
                                                      length);
}
BENCHMARK(signBlobForLength)->Unit(benchmark::kMicrosecond);

}  // namespace

BENCHMARK_MAIN();
