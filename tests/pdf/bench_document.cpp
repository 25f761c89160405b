// A document of 100 MB and 50,000 objects, and one of a tenth: the cost should grow in step with the size.
#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "pdf/Numbers.h"
#include "pdf/Pdf.h"

namespace {
// Pages with a picture each; the pictures are noise, as compressed ones look.
std::string makeDocument(int objects, size_t size) {
    const std::string path =
        std::filesystem::temp_directory_path() / ("bench-" + std::to_string(objects) + ".pdf");
    // The catalog and the page tree take two objects, and each page needs two more: 50,000 objects
    // make 24,999 pages.
    const int pages = (objects - 2) / 2;
    // About 300 bytes a page are left for dictionaries and table entries. With 100 MB a page gets
    // 4000 bytes, so its picture has 3700.
    const size_t picture = size / pages - 300;
    std::minstd_rand random;
    // The spare 4096 bytes let a picture start at any offset from 0 to 4095 and still have its
    // full length.
    std::string noise(picture + 4096, '\0');
    for (char& c : noise) c = static_cast<char>(random() >> 8);

    std::string file = "%PDF-1.7\n";
    file.reserve(size + size / 10);
    std::string table = "xref\n0 " + std::to_string(2 * pages + 3) + "\n0000000000 65535 f \n";
    int objNum = 0;
    // Notes the offset before appending, and raises objNum only while writing the object.
    const auto add = [&](const std::string& body) {
        table += numbers::padded(static_cast<int64_t>(file.size()), 10) + " 00000 n \n";
        file += std::to_string(++objNum) + " 0 obj\n" + body + "\nendobj\n";
    };
    add("<</Type/Catalog/Pages 2 0 R>>");
    std::string kids;
    for (int i = 0; i < pages; ++i) kids += std::to_string(3 + 2 * i) + " 0 R ";
    add("<</Type/Pages/Count " + std::to_string(pages) + "/Kids[" + kids + "]>>");
    for (int i = 0; i < pages; ++i) {
        // objNum is still the number of the object before: with 2, this page becomes 3 and its
        // picture 4.
        add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Resources<</XObject<</I " +
            std::to_string(objNum + 2) + " 0 R>>>>>>");
        add("<</Type/XObject/Subtype/Image/Width 60/Height 60/ColorSpace/DeviceGray/BitsPerComponent 8"
            "/Filter/DCTDecode/Length " +
            std::to_string(picture) + ">>\nstream\n" + noise.substr(random() % 4096, picture) +
            "\nendstream");
    }
    const size_t xref = file.size();
    file += table + "trailer\n<</Size " + std::to_string(objNum + 1) + "/Root 1 0 R>>\nstartxref\n" +
            std::to_string(xref) + "\n%%EOF\n";
    std::ofstream(path, std::ios::binary) << file;
    return path;
}

void open(benchmark::State& state) {
    // 2000 bytes an object give 10 MB and 100 MB. The file is made outside the timed loop.
    const std::string path = makeDocument(static_cast<int>(state.range(0)), state.range(0) * 2000);
    for (auto _ : state) {
        CPdf pdf;
        if (pdf.Open(path) != 0) state.SkipWithError("not opened");
    }
    state.counters["file_MB"] = static_cast<double>(std::filesystem::file_size(path)) / 1e6;
    std::filesystem::remove(path);
}
}

// Ten times the objects should take about ten times as long; much more would show a cost that
// grows faster than the size.
BENCHMARK(open)->Arg(5'000)->Arg(50'000)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
