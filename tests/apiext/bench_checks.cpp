// A document that grows with each of its signatures: checking it should cost as much as it has grown, not
// that many times its size.

#include <benchmark/benchmark.h>

#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"

using namespace cordelapi;
using namespace cordelapi::core;

namespace {

void manySignatures(benchmark::State& state) {
    const std::string file = lab::get().file("many.pdf").string();
    // A large page
    lab::writeFile(file, platform::bytesOf(lab::onePagePdf(std::string(5'000'000, 'x'))));
    const wxString name = text::fromUtf8(file);
    CSignatureProvider provider;
    const auto certificate = provider.GetCertificate(lab::p256);
    const auto session = provider.OpenSignSession(certificate.get(), "");
    CSignatureDescriptor descriptor;
    descriptor.setProperties(CSignatureDescriptor::PDF);
    for (int i = 0; i < state.range(0); ++i)
        if (!provider.SignDocument(name, name, &descriptor, certificate.get(), session.get()).wasSuccesful())
            state.SkipWithError("not signed");
    for (auto _ : state) {
        const auto result =
            provider.CheckEmbeddedSignatures(CInputDescriptor(name), CVerificationDescriptor());
        if (result->getSignatureCount() != state.range(0)) state.SkipWithError("not checked");
    }
    state.counters["MB"] = double(std::filesystem::file_size(file)) / 1e6;
}

}

BENCHMARK(manySignatures)->Arg(1)->Arg(10)->Arg(100)->Unit(benchmark::kMillisecond);
BENCHMARK_MAIN();
