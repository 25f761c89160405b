// How long a scan takes to become a PDF: twenty colour pages of A4 at 600 dots per inch.

#include <benchmark/benchmark.h>
#include <sys/resource.h>
#include <tiffio.h>

#include <filesystem>
#include <vector>

#include "pdf/Concat.h"
#include "pdf/PdfConverter.h"

namespace {
// A page has 4960 * 7016 * 3 bytes, about 104 MB, so the whole scan unpacks to about 2.1 GB.
constexpr int Pages = 20, Width = 4'960, Height = 7'016;

// Paper with the noise of a scanner, lines of text and a coloured picture.
void writeScan(const std::string& path) {
    TIFF* file = TIFFOpen(path.c_str(), "w");
    uint32_t noise = 1;
    std::vector<uint8_t> row(Width * 3);
    for (int page = 0; page < Pages; ++page) {
        // The order matters: libtiff knows the JPEG colour mode only once the compression is set.
        // That mode lets the rows be handed over as RGB while the file stores YCbCr. Strips have
        // 64 rows because JPEG needs a multiple of 16 here.
        const std::pair<uint32_t, int> tags[] = {
            {TIFFTAG_IMAGEWIDTH, Width},
            {TIFFTAG_IMAGELENGTH, Height},
            {TIFFTAG_ROWSPERSTRIP, 64},
            {TIFFTAG_SAMPLESPERPIXEL, 3},
            {TIFFTAG_BITSPERSAMPLE, 8},
            {TIFFTAG_COMPRESSION, COMPRESSION_JPEG},
            {TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_YCBCR},
            {TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG},
            {TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB},
        };
        for (const auto& [tag, value] : tags) TIFFSetField(file, tag, value);
        for (int y = 0; y < Height; ++y) {
            for (int x = 0; x < Width; ++x) {
                // The seed is fixed and the unsigned product wraps, so each run gets the same
                // scan.
                noise = noise * 1664525 + 1013904223;
                // Of 120 rows 50 can have ink, in blocks of 9 by 11 pixels.
                const bool isInk = y % 120 < 50 && (x / 9 * 7 + y / 11 * 5) % 13 < 4;
                const bool isPicture = y > Height / 2 && y < Height * 3 / 4 && x > Width / 2;
                for (int i = 0; i < 3; ++i) {
                    const int colour = isPicture ? (x * (i + 1) + y) / 40 % 200 : isInk ? 40 : 235;
                    // The noise adds at most 7, so 235 becomes 242 and no byte overflows.
                    row[3 * x + i] = static_cast<uint8_t>(colour + (noise >> (24 + i)) % 8);
                }
            }
            TIFFWriteScanline(file, row.data(), y);
        }
        TIFFWriteDirectory(file);
    }
    TIFFClose(file);
}

void convert(benchmark::State& state) {
    const std::string path = std::filesystem::temp_directory_path() / concat("bench-", getpid(), ".tif");
    writeScan(path);
    for (auto _ : state) {
        if (convert_image_to_pdf(path, path + ".pdf") != 0) state.SkipWithError("not converted");
    }
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    // Linux reports the peak in kilobytes, for the whole process, so the making of the scan is
    // included.
    state.counters["memory_MB"] = static_cast<double>(usage.ru_maxrss) / 1e3;
    state.counters["pdf_MB"] = static_cast<double>(std::filesystem::file_size(path + ".pdf")) / 1e6;
    std::filesystem::remove(path);
    std::filesystem::remove(path + ".pdf");
}
}

BENCHMARK(convert)->Unit(benchmark::kSecond)->Iterations(1);
BENCHMARK_MAIN();
