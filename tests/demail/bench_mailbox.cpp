// What it costs to list a mailbox and to check each of its messages: in step with its size.
#include <benchmark/benchmark.h>

#include "demail/CordelDemail.h"
#include "platform/Files.h"

namespace {

void mailbox(benchmark::State& state) {
    const std::string text =
        "From a\r\nX-De-Mail-Integrity: v=1\r\n\r\n" + std::string(100'000, 'x') + "\r\n";
    // The message count is part of the name, so runs of different sizes write to different files.
    const auto file = std::filesystem::temp_directory_path() / ("mailbox-" + std::to_string(state.range()));
    platform::PendingFile box(file);
    for (int64_t i = 0; i < state.range(); ++i) box.write(text);
    // Leaves before the measured loop, which would otherwise time a mailbox that isn't there.
    if (!box.commit()) return state.SkipWithError("no mailbox");

    for (auto _ : state) {
        for (const auto& [range, separator] : CCordelDemail::getMailBoxItems(file)) {
            // stoll stops at the colon: from "8:100038" the first call reads 8, the second,
            // started behind the colon, 100038.
            const int64_t begin = std::stoll(range), end = std::stoll(range.substr(range.find(':') + 1));
            CSHA sha256(1);
            CCordelDemail::LoadDeMail(file, begin, end).message->populateBodyHash(sha256);
            benchmark::DoNotOptimize(sha256.finish());
        }
    }
    // One text has 100,038 octets, so a pass over 10 messages counts as 1,000,380.
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * text.size()) * state.range());
    std::filesystem::remove(file);
}
BENCHMARK(mailbox)->RangeMultiplier(10)->Range(10, 10'000)->Unit(benchmark::kMillisecond);

}

BENCHMARK_MAIN();
