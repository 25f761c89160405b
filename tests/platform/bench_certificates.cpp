// What the stores add to a key operation: nothing worth mentioning, or signing many documents gets slow.
#include <benchmark/benchmark.h>

#include <chrono>
#include <thread>

#include "platform/Certificates.h"
#include "tests/lab/Lab.h"

using namespace platform;

namespace {

const Bytes hash(32, 7);

void signWithKeyInHand(benchmark::State& state) {
    lab::get();
    auto key = CertStore::open("MY")->key(lab::p256);
    for (auto _ : state) benchmark::DoNotOptimize(key->sign(Pad::ecdsaDer, HashAlg::sha256, hash));
}
BENCHMARK(signWithKeyInHand);

void signByPosition(benchmark::State& state) {
    lab::get();
    std::this_thread::sleep_for(std::chrono::seconds(3));  // a folder that has just changed is read again
    for (auto _ : state) {
        auto store = CertStore::open("MY");
        benchmark::DoNotOptimize(store->cert(lab::p256));
        benchmark::DoNotOptimize(store->key(lab::p256)->sign(Pad::ecdsaDer, HashAlg::sha256, hash));
    }
}
BENCHMARK(signByPosition);

}

BENCHMARK_MAIN();
