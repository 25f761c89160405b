#include "pdf/TiffPage.h"

#include <tiffio.h>

#include <algorithm>
#include <memory>
#include <span>

#include "pdf/Flate.h"
#include "platform/Http.h"
#include "platform/LargePages.h"
#include "platform/Log.h"

namespace {
const platform::Logger logger("CordelPDF.TiffPage");

// The largest page that viewers must show has 200 inches on each side.
constexpr uint64_t MaxPixels = 60'000ull * 60'000, MaxWidth = 1'000'000;
// A sheet of A4 at 600 dots per inch, and a bit more. Larger ones are read in pieces, which saves memory and
// takes longer.
constexpr uint64_t PixelsAtOnce = 40'000'000;

// Whether the file goes on to the end of the page's data.
bool isComplete(TIFF* tiff) {
    const uint64_t size = TIFFGetSizeProc(tiff)(TIFFClientdata(tiff));
    const uint32_t count = TIFFIsTiled(tiff) ? TIFFNumberOfTiles(tiff) : TIFFNumberOfStrips(tiff);
    for (uint32_t i = 0; i < count; ++i) {
        const uint64_t offset = TIFFGetStrileOffset(tiff, i);
        if (offset > size || TIFFGetStrileByteCount(tiff, i) > size - offset) return false;
    }
    return true;
}

// Any other sample behind the colours, such as the distance that some cameras add, isn't shown. The library
// takes unnamed ones for transparency.
bool hasTransparency(TIFF* tiff) {
    uint16_t count = 0;
    const uint16_t* kinds = nullptr;
    return TIFFGetFieldDefaulted(tiff, TIFFTAG_EXTRASAMPLES, &count, &kinds) && count > 0 &&
           (kinds[0] == EXTRASAMPLE_ASSOCALPHA || kinds[0] == EXTRASAMPLE_UNASSALPHA);
}

class Reader {
public:
    Reader(TIFF* tiff, const TiffPage& page)
        : m_tiff(tiff),
          m_page(page),
          m_hasTransparency(hasTransparency(tiff)),
          m_rowsAtOnce(static_cast<uint32_t>(RowsAtOnce())),
          m_pixels(std::make_unique_for_overwrite<uint32_t[]>(uint64_t{page.width} * m_rowsAtOnce)) {
        platform::wishLargePages(m_pixels.get(), uint64_t{page.width} * m_rowsAtOnce * sizeof(uint32_t));
    }

    bool IsSmall() const { return m_rowsAtOnce == m_page.height; }
    uint32_t Blocks() const { return (m_page.height + m_rowsAtOnce - 1) / m_rowsAtOnce; }

    // Blocks count from the top of the page as it is shown. The result lives until the next call, and is
    // empty when the page is unreadable.
    std::string_view Read(uint32_t block) {
        const bool isUpsideDown =
            m_page.orientation == ORIENTATION_BOTLEFT || m_page.orientation == ORIENTATION_BOTRIGHT;
        const uint32_t row = (isUpsideDown ? Blocks() - 1 - block : block) * m_rowsAtOnce;
        const uint32_t rows = std::min(m_rowsAtOnce, m_page.height - row);
        const std::span pixels(m_pixels.get(), uint64_t{m_page.width} * rows);
        if (!ReadPixels(row, rows, true)) {
            // Where a few lines are disturbed, as on many a fax, the rest of the page is still worth having.
            if (!isComplete(m_tiff) || !ReadPixels(row, rows, false)) return {};
            m_isDisturbed = true;
        }
        if (block == 0) m_first = pixels[0];
        m_isPlain =
            m_isPlain && std::ranges::all_of(pixels, [this](uint32_t pixel) { return pixel == m_first; });
        return ToSamples(pixels);
    }

    // After the last block: whether there was anything to see in spite of a disturbance.
    bool IsReadable() const { return !m_isDisturbed || !m_isPlain; }

private:
    // Whole strips or tiles, since each is unpacked from its beginning.
    uint64_t RowsAtOnce() const {
        if (uint64_t{m_page.width} * m_page.height <= PixelsAtOnce) return m_page.height;
        uint32_t unit = 0;
        TIFFGetFieldDefaulted(m_tiff, TIFFIsTiled(m_tiff) ? TIFFTAG_TILELENGTH : TIFFTAG_ROWSPERSTRIP, &unit);
        const uint64_t rows = std::max<uint64_t>(PixelsAtOnce / m_page.width, 16);
        return rows - rows % (unit > 0 && unit <= rows ? unit : 16);  // colours may be shared by 4 rows
    }

    bool ReadPixels(uint32_t row, uint32_t rows, bool stopOnError) {
        // So that nothing of another page or of other memory shows where the library leaves a gap.
        std::fill_n(m_pixels.get(), uint64_t{m_page.width} * rows, 0);
        char fault[1024] = "";
        TIFFRGBAImage image;
        bool isRead =
            TIFFRGBAImageOK(m_tiff, fault) && TIFFRGBAImageBegin(&image, m_tiff, stopOnError, fault);
        if (isRead) {
            // The library turns pictures upside down, but not on their side.
            image.req_orientation =
                m_page.orientation < ORIENTATION_LEFTTOP ? ORIENTATION_TOPLEFT : m_page.orientation;
            image.row_offset = static_cast<int>(row);
            isRead = TIFFRGBAImageGet(&image, m_pixels.get(), m_page.width, rows);
            TIFFRGBAImageEnd(&image);
        }
        if (*fault) logger.warn(fault);
        return isRead;
    }

    // Three bytes for each pixel, in the same memory, and white behind what is transparent.
    std::string_view ToSamples(std::span<const uint32_t> pixels) {
        char* const samples = reinterpret_cast<char*>(m_pixels.get());
        for (size_t i = 0; i < pixels.size(); ++i) {
            const uint32_t pixel = pixels[i];
            const uint32_t white = m_hasTransparency ? 255 - TIFFGetA(pixel) : 0;
            samples[3 * i] = static_cast<char>(std::min(TIFFGetR(pixel) + white, 255u));
            samples[3 * i + 1] = static_cast<char>(std::min(TIFFGetG(pixel) + white, 255u));
            samples[3 * i + 2] = static_cast<char>(std::min(TIFFGetB(pixel) + white, 255u));
        }
        return {samples, 3 * pixels.size()};
    }

    TIFF* const m_tiff;
    const TiffPage& m_page;
    const bool m_hasTransparency;
    const uint32_t m_rowsAtOnce;
    std::unique_ptr<uint32_t[]> m_pixels;
    uint32_t m_first = 0;
    bool m_isPlain = true;  // all pixels are alike
    bool m_isDisturbed = false;
};
}

TiffPage readTiffPage(TIFF* tiff, size_t room) {
    TiffPage page;
    if (!TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &page.width) ||
        !TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &page.height))
        return page;
    TIFFGetField(tiff, TIFFTAG_ORIENTATION, &page.orientation);
    if (page.orientation < ORIENTATION_TOPLEFT || page.orientation > ORIENTATION_LEFTBOT)
        page.orientation = ORIENTATION_TOPLEFT;
    const uint64_t count = uint64_t{page.width} * page.height;
    if (count == 0 || count > MaxPixels || page.width > MaxWidth) {
        logger.warn("a page of ", page.width, " x ", page.height, " pixels is too large");
        return page;
    }

    Reader reader(tiff, page);
    if (reader.IsSmall()) {
        const std::string_view samples = reader.Read(0);
        if (!samples.empty() && reader.IsReadable()) page.samples = flate::encode(samples);
        return page;
    }
    flate::Encoder encoder;
    for (uint32_t block = 0; block < reader.Blocks(); ++block) {
        const std::string_view samples = reader.Read(block);
        if (samples.empty() || platform::areRequestsOver()) return page;
        encoder.add(samples);
        if (encoder.size() > room) break;
    }
    if (reader.IsReadable()) page.samples = encoder.finish();
    return page;
}
