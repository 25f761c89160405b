#include "pdf/TiffPage.h"

#include <tiffio.h>

#include <algorithm>
#include <memory>
#include <span>
#include <vector>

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
// Few, so that only little must be done anew where a row differs.
constexpr uint64_t PixelsOfRows = 25'000;
// To compress a pixel takes as long as to unpack so many bytes.
constexpr uint64_t EffortForGrey = 5, EffortForColour = 20;
// The same for a row, and for a compressed byte, which many strips may share.
constexpr uint64_t EffortForRow = 50, EffortForByte = 24;
// Tiles and strips of other kinds are unpacked as a whole.
constexpr uint64_t LargestUnit = 500'000'000;

// What the file holds of a page.
struct Stored {
    uint64_t size = 0;
    bool isComplete = true;  // the file goes on to the end of the page's data
};
Stored storedPage(TIFF* tiff) {
    const uint64_t size = TIFFGetSizeProc(tiff)(TIFFClientdata(tiff));
    const uint32_t count = TIFFIsTiled(tiff) ? TIFFNumberOfTiles(tiff) : TIFFNumberOfStrips(tiff);
    Stored stored;
    for (uint32_t i = 0; i < count; ++i) {
        const uint64_t offset = TIFFGetStrileOffset(tiff, i), length = TIFFGetStrileByteCount(tiff, i);
        stored.isComplete = stored.isComplete && offset <= size && length <= size - offset;
        stored.size += std::min(length, size);
    }
    return stored;
}

// Any other sample behind the colours, such as the distance that some cameras add, isn't shown. The library
// takes unnamed ones for transparency.
bool hasTransparency(TIFF* tiff) {
    uint16_t count = 0;
    const uint16_t* kinds = nullptr;
    return TIFFGetFieldDefaulted(tiff, TIFFTAG_EXTRASAMPLES, &count, &kinds) && count > 0 &&
           (kinds[0] == EXTRASAMPLE_ASSOCALPHA || kinds[0] == EXTRASAMPLE_UNASSALPHA);
}

// Reads the page from its first row to the last, as they are stored.
class Reader {
public:
    Reader(TIFF* tiff, const TiffPage& page, uint64_t& effort)
        : m_tiff(tiff),
          m_page(page),
          m_effort(effort),
          m_stored(storedPage(tiff)),
          m_hasTransparency(hasTransparency(tiff)) {
        char fault[1024] = "";
        m_isOpen = Spend(EffortForByte * m_stored.size) && TIFFRGBAImageOK(tiff, fault) &&
                   TIFFRGBAImageBegin(&m_image, tiff, true, fault);
        if (*fault) logger.warn(fault);
        if (!m_isOpen) return;
        m_image.req_orientation = m_image.orientation;  // the PDF turns the page
        m_isGrey =
            m_image.photometric == PHOTOMETRIC_MINISWHITE || m_image.photometric == PHOTOMETRIC_MINISBLACK;
        const bool isTiled = TIFFIsTiled(tiff);
        const uint64_t pixels = uint64_t{page.width} * page.height;
        TIFFGetFieldDefaulted(tiff, isTiled ? TIFFTAG_TILELENGTH : TIFFTAG_ROWSPERSTRIP, &m_unit);
        m_unit = std::clamp(m_unit, 1u, isTiled ? UINT32_MAX : page.height);
        // Row by row a strip of any size is unpacked once. Most rows of text and drawings come again.
        if (!isTiled && m_image.isContig && m_image.photometric != PHOTOMETRIC_YCBCR &&
            (m_image.bitspersample == 1 || pixels > PixelsAtOnce)) {
            m_rowsAtOnce = static_cast<uint32_t>(std::max<uint64_t>(PixelsOfRows / page.width, 1));
            m_rowSize = static_cast<size_t>(TIFFScanlineSize64(tiff));
        } else if (pixels > PixelsAtOnce) {
            const auto rows = static_cast<uint32_t>(std::max<uint64_t>(PixelsAtOnce / page.width, 16));
            m_rowsAtOnce = rows - rows % (m_unit <= rows ? m_unit : 16);  // colours may be shared by 4 rows
        }
        m_rowsAtOnce = std::min(m_rowsAtOnce, page.height);
        const uint64_t room = uint64_t{page.width} * m_rowsAtOnce;
        m_pixels = std::make_unique_for_overwrite<uint32_t[]>(room);
        platform::wishLargePages(m_pixels.get(), room * sizeof(uint32_t));
    }
    ~Reader() {
        if (m_isOpen) TIFFRGBAImageEnd(&m_image);
    }
    Reader(const Reader&) = delete;

    bool IsOpen() const { return m_isOpen; }
    bool IsGrey() const { return m_isGrey; }
    uint32_t RowsAtOnce() const { return m_rowsAtOnce; }

    // The result lives until the next call, and is empty when the page is unreadable.
    std::string_view Read(uint32_t row) {
        const uint32_t rows = std::min(m_rowsAtOnce, m_page.height - row);
        const std::span pixels(m_pixels.get(), uint64_t{m_page.width} * rows);
        if (!(m_rowSize ? ReadRows(row, rows) : ReadUnits(row, rows))) return {};
        if (m_isRepeated) return m_samples;
        if (!Spend((m_isGrey ? EffortForGrey : EffortForColour) * pixels.size())) return {};
        if (m_rowSize)
            m_image.put.contig(&m_image, pixels.data(), 0, 0, m_page.width, rows, 0, 0, m_rows.data());
        if (row == 0) m_first = pixels[0];
        m_isPlain =
            m_isPlain && std::ranges::all_of(pixels, [this](uint32_t pixel) { return pixel == m_first; });
        return m_samples = ToSamples(pixels);
    }
    bool IsRepeated() const { return m_isRepeated; }  // the last result was the same as the one before

    // After the last row: whether there was anything to see in spite of a disturbance.
    bool IsReadable() const { return !m_isDisturbed || !m_isPlain; }

private:
    bool Spend(uint64_t bytes) {
        const bool isCovered = bytes <= m_effort;
        m_effort = isCovered ? m_effort - bytes : 0;
        if (!isCovered) logger.warn("the file is too small for pages of that size");
        return isCovered;
    }

    // Where a few lines are disturbed, as on many a fax, the rest of the page is still worth having.
    bool AcceptDisturbance() { return m_isDisturbed = m_isDisturbed || m_stored.isComplete; }

    bool ReadRows(uint32_t row, uint32_t rows) {
        if (!Spend((m_rowSize + EffortForRow) * rows)) return false;
        std::swap(m_rows, m_lastRows);
        // So that nothing of other memory shows where the library leaves a gap.
        m_rows.assign(m_rowSize * rows, 0);
        for (uint32_t i = 0; i < rows; ++i) {
            if (row + i < m_nextReadable || TIFFReadScanline(m_tiff, &m_rows[i * m_rowSize], row + i) >= 0)
                continue;
            if (!AcceptDisturbance()) return false;
            m_nextReadable = ((row + i) / m_unit + 1) * m_unit;
        }
        m_isRepeated = m_rows == m_lastRows;
        return true;
    }

    bool ReadUnits(uint32_t row, uint32_t rows) {
        uint32_t width = m_page.width;
        if (TIFFIsTiled(m_tiff)) TIFFGetField(m_tiff, TIFFTAG_TILEWIDTH, &width);
        const uint64_t pixelSize = (m_image.samplesperpixel * m_image.bitspersample + 7) / 8;
        if (uint64_t{width} * m_unit > LargestUnit / pixelSize ||
            !Spend(uint64_t{std::max(width, m_page.width)} * std::max(rows, m_unit) * pixelSize))
            return false;
        m_image.row_offset = static_cast<int>(row);
        const auto read = [&](bool stopOnError) {
            std::fill_n(m_pixels.get(), uint64_t{m_page.width} * rows, 0);
            m_image.stoponerr = stopOnError;
            return TIFFRGBAImageGet(&m_image, m_pixels.get(), m_page.width, rows) != 0;
        };
        return read(true) || (AcceptDisturbance() && read(false));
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
    uint64_t& m_effort;
    const Stored m_stored;
    const bool m_hasTransparency;
    bool m_isOpen = false;
    TIFFRGBAImage m_image{};
    bool m_isGrey = false;
    uint32_t m_unit = 0;  // rows of a strip or tile
    uint32_t m_rowsAtOnce = UINT32_MAX;
    size_t m_rowSize = 0;  // 0: not read row by row
    std::vector<uint8_t> m_rows, m_lastRows;
    uint32_t m_nextReadable = 0;  // what follows a disturbance in a strip isn't
    bool m_isRepeated = false;
    std::unique_ptr<uint32_t[]> m_pixels;
    std::string_view m_samples;
    uint32_t m_first = 0;
    bool m_isPlain = true;  // all pixels are alike
    bool m_isDisturbed = false;
};
}

TiffPage readTiffPage(TIFF* tiff, size_t room, uint64_t& effort) {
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

    Reader reader(tiff, page, effort);
    if (!reader.IsOpen()) return page;
    if (reader.RowsAtOnce() == page.height) {
        const std::string_view samples = reader.Read(0);
        if (!samples.empty() && reader.IsReadable()) page.samples = flate::encode(samples);
        return page;
    }
    flate::Encoder encoder(reader.IsGrey());
    for (uint32_t row = 0; row < page.height; row += reader.RowsAtOnce()) {
        const std::string_view samples = reader.Read(row);
        if (samples.empty() || platform::areRequestsOver()) return page;
        reader.IsRepeated() ? encoder.addAgain() : encoder.add(samples);
        if (encoder.size() > room) break;
    }
    if (reader.IsReadable()) page.samples = encoder.finish();
    return page;
}
