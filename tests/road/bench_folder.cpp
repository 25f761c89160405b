// 2,000 one-page PDFs dropped into a folder: the processor time that the server spends on them beside that of
// openssl's raw signatures for the same number, and its memory at the first hundred and at the end.
// With and without the check of each signature, and in batches of 500 from a capture system.

#include <benchmark/benchmark.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>
#include <sstream>
#include <thread>

#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"

namespace {

constexpr int documents = 2000;

double childSeconds() {
    rusage usage{};
    getrusage(RUSAGE_CHILDREN, &usage);
    const auto seconds = [](const timeval& time) { return double(time.tv_sec) + double(time.tv_usec) / 1e6; };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

double memoryOf(pid_t process) {
    std::ifstream pages("/proc/" + std::to_string(process) + "/statm");
    double all = 0, resident = 0;
    pages >> all >> resident;
    return resident * double(sysconf(_SC_PAGESIZE)) / 1e6;
}

// What "openssl speed" spends on one signature, on one core.
double rawSignature() {
    const std::string report = lab::run({"openssl", "speed", "-seconds", "2", "rsa2048"}).text;
    std::istringstream row(report.substr(report.rfind("rsa 2048 bits") + 13));
    double seconds = 0;
    row >> seconds;
    return seconds;
}

using Changes = std::vector<std::pair<std::string, std::string>>;
const Changes unchecked{{"<checksignatures>true", "<checksignatures>false"}};
const Changes batches{
    {"FILESTORE", "KODAK"},
    {"</configuration>",
     "<kodak><documents><in>@HOME@/in</in><out>@HOME@/out</out><error>@HOME@/error</error></documents>"
     "<behaviour><backupdoc>false</backupdoc><priority>1</priority></behaviour></kodak></configuration>"}};

void folder(benchmark::State& state, const Changes& changes) {
    constexpr int batchSize = 500;
    lab::Server server(changes);
    const auto drop = [&](int number) {
        const std::string batch = std::to_string(number / batchSize);
        server.drop(batch + "/" + std::to_string(10000 + number) + ".pdf", lab::onePagePdf("page"));
        if (&changes == &batches && (number + 1) % batchSize == 0)
            server.drop(batch + ".xml",
                        "name = \"Batch Location\" value = \"" + (server.path("in") / batch).string() + "\"");
    };
    server.start();  // makes the lab, whose cost is not the server's
    server.stop(SIGTERM);
    for (auto _ : state) {
        // Starting costs the same for one document as for many.
        std::filesystem::remove(server.path("output.txt"));
        const double begin = childSeconds();
        server.start();
        while (server.output().find("session was successfully opened") == std::string::npos)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        server.stop(SIGTERM);
        const double starting = childSeconds() - begin;
        for (int i = 0; i < documents; ++i) drop(i);
        const double before = childSeconds();
        server.start();
        while (server.files("out").size() < 100) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        state.counters["MB_at_100"] = memoryOf(server.process());
        if (!server.finishes(300)) state.SkipWithError("not finished");
        state.counters["MB_at_end"] = memoryOf(server.process());
        server.stop(SIGTERM);
        const double spent = (childSeconds() - before - starting) / documents, raw = rawSignature();
        state.counters["ms_to_start"] = starting * 1000;
        state.counters["ms_per_document"] = spent * 1000;
        state.counters["ms_raw_signature"] = raw * 1000;
        state.counters["times_raw"] = spent / raw;
    }
}

}

// Checking may add no more than 60 % to ms_per_document.
BENCHMARK_CAPTURE(folder, signing, unchecked)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(folder, signing_and_checking, Changes())->Iterations(1)->Unit(benchmark::kSecond);
// And batches a tenth to that.
BENCHMARK_CAPTURE(folder, batches, batches)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_MAIN();
