// How long a signature takes beyond the making of its value: in a file of 100 MB with 50,000 objects, and in
// one page. The peak memory is that of the process, so it is told for the large file, which comes first.

#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <filesystem>
#include <fstream>

#include "pdf/Concat.h"
#include "pdf/Numbers.h"
#include "pdf/PdfSign.h"

namespace {
// Every page has a content stream, which fills the file.
std::string writeFile(int pages, size_t streamSize) {
    const std::string path = std::filesystem::temp_directory_path() / concat("bench-", getpid(), ".pdf");
    std::ofstream file(path, std::ios::binary);
    std::string table = concat("xref\n0 ", 2 * pages + 3, "\n0000000000 65535 f \n");
    size_t size = 0;
    const auto write = [&](const std::string& text) {
        file << text;
        size += text.size();
    };
    int objNum = 0;
    const auto object = [&](const std::string& body) {
        table += numbers::padded(static_cast<int64_t>(size), 10) + " 00000 n \n";
        write(concat(++objNum, " 0 obj\n", body, "\nendobj\n"));
    };
    write("%PDF-1.7\n");
    object("<</Type/Catalog/Pages 2 0 R>>");
    std::string kids;
    for (int i = 0; i < pages; ++i) kids += concat(2 * i + 3, " 0 R ");
    object(concat("<</Type/Pages/MediaBox[0 0 595 842]/Count ", pages, "/Kids[", kids, "]>>"));
    std::string data(streamSize, '\0');
    uint32_t state = 1;
    for (char& c : data) c = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
    for (int i = 0; i < pages; ++i) {
        object(concat("<</Type/Page/Parent 2 0 R/Contents ", objNum + 2, " 0 R>>"));
        object(concat("<</Length ", streamSize, ">>\nstream\n", data, "\nendstream"));
    }
    const size_t start = size;
    write(table + concat("trailer\n<</Size ", objNum + 1, "/Root 1 0 R>>\nstartxref\n", start, "\n%%EOF\n"));
    return path;
}

void sign(benchmark::State& state, int pages, size_t streamSize, bool save) {
    const std::string path = writeFile(pages, streamSize);
    const std::string output = path + ".signed";
    CPdfSignature signature;
    signature.date = "D:20260115120000+01'00'";
    signature.reservedSize = 8000;
    const std::vector<uint8_t> value(6000, 0x30);
    for (auto _ : state) {
        CPdfSign signer;
        if (signer.SignPDFFile(path, signature) != 0 || (save && signer.SaveSignature(output, value) != 0)) {
            state.SkipWithError("not signed");
        }
    }
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    const double fileSize = static_cast<double>(std::filesystem::file_size(path));
    state.counters["file_MB"] = fileSize / 1e6;
    if (pages > 1)
        state.counters["memory_per_file_size"] = static_cast<double>(usage.ru_maxrss) * 1024 / fileSize;
    std::filesystem::remove(path);
    std::filesystem::remove(output);
}
}

BENCHMARK_CAPTURE(sign, large, 25'000, 4'000, true)->Unit(benchmark::kMillisecond)->Iterations(3);
BENCHMARK_CAPTURE(sign, onePageReserve, 1, 100, false)->Unit(benchmark::kMicrosecond);
// Mostly the disk: the output is synced before it gets its name.
BENCHMARK_CAPTURE(sign, onePageReserveAndSave, 1, 100, true)->Unit(benchmark::kMicrosecond);
BENCHMARK_MAIN();
