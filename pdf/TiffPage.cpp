#include "pdf/TiffPage.h"

#include <tiffio.h>

extern "C" {
#include <jbig.h>
}

#include <algorithm>
#include <memory>
#include <span>
#include <vector>

#include "pdf/Flate.h"
#include "pdf/RunEncoder.h"
#include "platform/Http.h"
#include "platform/LargePages.h"
#include "platform/Log.h"

namespace {
const platform::Logger logger("CordelPDF.TiffPage");

// The largest page that viewers must show has 200 inches on each side.
constexpr uint64_t MaxPixels = 60'000ull * 60'000, MaxSide = 1'000'000;
// A sheet of A4 at 600 dots per inch, and a bit more. Larger ones are read in pieces, which saves memory and
// takes longer.
constexpr uint64_t PixelsAtOnce = 40'000'000;

// What work costs, in nanoseconds: a row of black and white and each of its bytes, a pixel of any other page
// or of JBIG, and a compressed byte that is read or written. On pages that are read in pieces it costs twice
// as much.
constexpr uint64_t CostOfRow = 50, CostOfRowByte = 3, CostOfPixel = 8, CostOfJbig = 4, CostOfByte = 50;

// What the file holds of a page.
struct Stored {
    uint64_t cost = 0;
    bool isComplete = true;  // the file goes on to the end of the page's data
};
Stored storedPage(TIFF* tiff) {
    constexpr uint64_t LeastLength = 10;  // each strip costs something, and many may share their bytes
    const uint64_t size = TIFFGetSizeProc(tiff)(TIFFClientdata(tiff));
    const uint32_t count = TIFFIsTiled(tiff) ? TIFFNumberOfTiles(tiff) : TIFFNumberOfStrips(tiff);
    Stored stored;
    for (uint32_t i = 0; i < count; ++i) {
        const uint64_t offset = TIFFGetStrileOffset(tiff, i), length = TIFFGetStrileByteCount(tiff, i);
        stored.isComplete = stored.isComplete && offset <= size && length <= size - offset;
        stored.cost += CostOfByte * std::max(std::min(length, size), LeastLength);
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

// Greys and palettes. The library's own functions lose their place in tiles that go beyond the page, and
// don't know all kinds of transparency.
void putPixels(TIFFRGBAImage* image, uint32_t* pixel, uint32_t, uint32_t, uint32_t width, uint32_t height,
               int32_t pixelsBeyond, int32_t pixelsToNextRow, uint8_t* sample) {
    uint32_t** const colours = image->photometric == PHOTOMETRIC_PALETTE ? image->PALmap : image->BWmap;
    const bool isWide = image->bitspersample == 16;
    const bool hasAlpha = image->alpha != 0 && image->samplesperpixel > 1;
    const ptrdiff_t size = image->samplesperpixel * (isWide ? 2 : 1);
    const auto eightBits = [&](int i) -> uint32_t {
        return isWide ? reinterpret_cast<const uint16_t*>(sample)[i] >> 8 : sample[i];
    };
    for (; height > 0; --height, pixel += pixelsToNextRow, sample += pixelsBeyond * size) {
        for (uint32_t x = 0; x < width; ++x, ++pixel, sample += size) {
            *pixel = *colours[eightBits(0)];
            if (!hasAlpha) continue;
            const uint32_t alpha = eightBits(1), colour = *pixel;
            const uint32_t part = image->alpha == EXTRASAMPLE_UNASSALPHA ? alpha : 255;
            *pixel = alpha << 24;
            for (const int shift : {0, 8, 16}) *pixel |= (colour >> shift & 255) * part / 255 << shift;
        }
    }
}

// Reads the rows of a page in the order in which they are stored, and compresses them.
class Reader {
public:
    Reader(TIFF* tiff, const TiffPage& page, uint64_t& effort)
        : m_tiff(tiff),
          m_page(page),
          m_effort(effort),
          m_stored(storedPage(tiff)),
          m_hasTransparency(hasTransparency(tiff)) {
        char fault[1024] = "";
        m_isOpen = Spend(m_stored.cost) && TIFFRGBAImageOK(tiff, fault) &&
                   TIFFRGBAImageBegin(&m_image, tiff, true, fault);
        if (*fault) logger.warn(fault);
        if (!m_isOpen) return;
        m_image.req_orientation = m_image.orientation;  // the PDF turns the page
        TIFFGetFieldDefaulted(tiff, TIFFTAG_COMPRESSION, &m_compression);
        // A mapped page before this one would leave its own, which is too small for data whose bits are
        // turned. Old-style JPEG has none.
        if (m_compression != COMPRESSION_OJPEG) TIFFReadBufferSetup(tiff, nullptr, 1);
        if (m_image.isContig && m_image.bitspersample >= 8 && (m_image.BWmap || m_image.PALmap))
            m_image.put.contig = putPixels;
        const bool isTiled = TIFFIsTiled(tiff);
        TIFFGetFieldDefaulted(tiff, isTiled ? TIFFTAG_TILELENGTH : TIFFTAG_ROWSPERSTRIP, &m_unit);
        m_unit = std::clamp(m_unit, 1u, isTiled ? UINT32_MAX : page.height);
        m_hasRows = !isTiled && m_image.isContig && m_image.photometric != PHOTOMETRIC_YCBCR &&
                    m_compression != COMPRESSION_OJPEG;
        m_rowSize = static_cast<size_t>(TIFFScanlineSize64(tiff));
    }
    ~Reader() {
        if (m_isOpen) TIFFRGBAImageEnd(&m_image);
    }
    Reader(const Reader&) = delete;

    // Empty when the page can't be read, unfinished once it is longer than the room.
    std::string Compress(size_t room) {
        if (!m_isOpen || IsMisread() || (m_compression == COMPRESSION_JBIG && !ReadJbig())) return {};
        const bool isBlackAndWhite =
            m_hasRows && m_image.bitspersample == 1 && m_image.samplesperpixel == 1 &&
            (m_image.photometric == PHOTOMETRIC_MINISWHITE || m_image.photometric == PHOTOMETRIC_MINISBLACK);
        // Text comes out shorter; pictures made of dots don't.
        const size_t longest = m_rowSize * m_page.height / 2;
        std::string samples = isBlackAndWhite ? CompressRuns(longest) : std::string();
        if (!isBlackAndWhite || samples.size() > longest) samples = CompressPixels(room);
        // Whether there was anything to see in spite of a disturbance.
        return m_isDisturbed && m_isPlain ? std::string() : samples;
    }

private:
    // Text and drawings, where most pixels are the same as the one before.
    std::string CompressRuns(size_t room) {
        flate::RunEncoder encoder;
        std::vector<uint8_t> row(m_rowSize);
        const bool isInverted = m_image.photometric == PHOTOMETRIC_MINISWHITE;
        for (uint32_t y = 0; y < m_page.height && encoder.size() <= room; ++y) {
            const size_t size = encoder.size();
            if (platform::areRequestsOver() || !ReadRow(y, row)) return {};
            for (uint32_t x = 0, end; x < m_page.width; x = end) {
                const auto bit = [&](uint32_t at) { return row[at / 8] >> (7 - at % 8) & 1; };
                const int value = bit(x);
                const uint8_t eight = value ? 0xFF : 0;
                for (end = x + 1; end < m_page.width && bit(end) == value;)
                    end += end % 8 == 0 && row[end / 8] == eight ? 8 : 1;
                end = std::min(end, m_page.width);
                encoder.add(value != isInverted ? 0xFF : 0, 3 * (end - x));
            }
            if (!Spend(CostOfRow + CostOfRowByte * m_rowSize + CostOfByte * (encoder.size() - size)))
                return {};
        }
        m_isPlain = encoder.isPlain();
        m_nextReadable = 0;
        return encoder.finish();
    }

    std::string CompressPixels(size_t room) {
        uint32_t rowsAtOnce = m_page.height;
        if (uint64_t{m_page.width} * m_page.height > PixelsAtOnce) {
            const auto rows = static_cast<uint32_t>(PixelsAtOnce / m_page.width);
            rowsAtOnce = rows - rows % (m_unit <= rows ? m_unit : 16);  // colours may be shared by 4 rows
            m_costOfPixel *= 2;
        }
        const uint64_t count = uint64_t{m_page.width} * rowsAtOnce;
        m_pixels = std::make_unique_for_overwrite<uint32_t[]>(count);
        platform::wishLargePages(m_pixels.get(), count * sizeof(uint32_t));
        if (rowsAtOnce == m_page.height) {
            const std::string_view samples = Read(0, rowsAtOnce);
            std::string result = samples.empty() ? std::string() : flate::encode(samples);
            return Spend(CostOfByte * result.size()) ? result : std::string();
        }
        flate::Encoder encoder;
        for (uint32_t row = 0; row < m_page.height && encoder.size() <= room; row += rowsAtOnce) {
            std::string_view samples = Read(row, std::min(rowsAtOnce, m_page.height - row));
            if (samples.empty()) return {};
            while (!samples.empty()) {
                constexpr size_t AtOnce = 1'000'000;  // so that a request to end is soon heard
                const size_t size = encoder.size();
                encoder.add(samples.substr(0, AtOnce));
                samples.remove_prefix(std::min(AtOnce, samples.size()));
                if (!Spend(2 * CostOfByte * (encoder.size() - size)) || platform::areRequestsOver())
                    return {};
            }
        }
        return encoder.finish();
    }

    // The result lives until the next call, and is empty when the page is unreadable.
    std::string_view Read(uint32_t row, uint32_t rows) {
        const std::span pixels(m_pixels.get(), uint64_t{m_page.width} * rows);
        // So that nothing of another page or of other memory shows where the library leaves a gap.
        std::ranges::fill(pixels, 0);
        // Row by row a large strip is unpacked once.
        if (!(m_hasRows ? ReadRows(row, rows) : ReadUnits(row, rows))) return {};
        if (row == 0) m_first = pixels[0];
        m_isPlain =
            m_isPlain && std::ranges::all_of(pixels, [this](uint32_t pixel) { return pixel == m_first; });
        return ToSamples(pixels);
    }

    bool ReadRows(uint32_t row, uint32_t rows) {
        std::vector<uint8_t> bytes(m_rowSize);
        for (uint32_t i = 0; i < rows; ++i) {
            if (!Spend(m_costOfPixel * m_page.width) || !ReadRow(row + i, bytes)) return false;
            m_image.put.contig(&m_image, m_pixels.get() + uint64_t{m_page.width} * i, 0, 0, m_page.width, 1,
                               0, 0, bytes.data());
        }
        return true;
    }

    // The library misses where rows begin that are filled up to whole words, skips strips of old-style JPEG
    // in the other byte order, and shows the negative of greys whose transparency lies apart.
    bool IsMisread() const {
        return m_compression == COMPRESSION_CCITTRLEW ||
               (m_compression == COMPRESSION_OJPEG && TIFFIsByteSwapped(m_tiff) && m_unit < m_page.height) ||
               (!m_image.isContig && m_image.photometric == PHOTOMETRIC_MINISWHITE);
    }

    // The library reads such pages as a whole only. It would end the process when damaged data ask for more
    // memory than there is, so they must be as large as the page. Many a fax tells its length at its end.
    bool ReadJbig() {
        constexpr tmsize_t HeadLength = 20;
        const uint64_t size = TIFFGetSizeProc(m_tiff)(TIFFClientdata(m_tiff));
        std::vector<uint8_t> data(std::min(TIFFGetStrileByteCount(m_tiff, 0), size));
        uint16_t order = 0;
        TIFFGetFieldDefaulted(m_tiff, TIFFTAG_FILLORDER, &order);
        const tmsize_t length = TIFFReadRawStrip(m_tiff, 0, data.data(), data.size());
        if (length < HeadLength) return false;
        if (order == FILLORDER_MSB2LSB) TIFFReverseBits(data.data(), length);
        jbg_newlen(data.data(), length);
        const auto number = [&](int at) {
            return uint32_t{data[at]} << 24 | data[at + 1] << 16 | data[at + 2] << 8 | data[at + 3];
        };
        const bool isAsLarge = data[2] == 1 && number(4) == m_page.width && number(8) == m_page.height &&
                               m_rowSize == (m_page.width + 7) / 8;
        if (!isAsLarge || !Spend(CostOfJbig * m_page.width * m_page.height)) return false;
        m_rows.resize(m_rowSize * m_page.height);
        return TIFFReadEncodedStrip(m_tiff, 0, m_rows.data(), -1) >= 0;
    }

    bool ReadRow(uint32_t row, std::vector<uint8_t>& bytes) {
        if (!m_rows.empty()) {
            std::copy_n(m_rows.begin() + row * m_rowSize, m_rowSize, bytes.begin());
            return true;
        }
        std::ranges::fill(bytes, 0);
        if (row < m_nextReadable || TIFFReadScanline(m_tiff, bytes.data(), row) >= 0) return true;
        m_nextReadable = (row / m_unit + 1) * m_unit;
        return AcceptDisturbance();
    }

    // Whole strips or tiles
    bool ReadUnits(uint32_t row, uint32_t rows) {
        uint32_t width = m_page.width;
        if (TIFFIsTiled(m_tiff)) TIFFGetField(m_tiff, TIFFTAG_TILEWIDTH, &width);
        if (!Spend(m_costOfPixel * std::max(width, m_page.width) * std::max(rows, m_unit))) return false;
        m_image.row_offset = static_cast<int>(row);
        const auto read = [&](bool stopOnError) {
            m_image.stoponerr = stopOnError;
            return TIFFRGBAImageGet(&m_image, m_pixels.get(), m_page.width, rows) != 0;
        };
        return read(true) || (AcceptDisturbance() && read(false));
    }

    // Where a few lines are disturbed, as on many a fax, the rest of the page is still worth having.
    bool AcceptDisturbance() { return m_isDisturbed = m_isDisturbed || m_stored.isComplete; }

    bool Spend(uint64_t cost) {
        const bool isCovered = cost <= m_effort;
        m_effort = isCovered ? m_effort - cost : 0;
        if (!isCovered) logger.warn("the file is too small for pages of that size");
        return isCovered;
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
    uint16_t m_compression = COMPRESSION_NONE;
    uint32_t m_unit = 0;     // rows of a strip or tile
    bool m_hasRows = false;  // that can be read one by one
    size_t m_rowSize = 0;
    std::vector<uint8_t> m_rows;  // all of them, where the library has no single ones
    uint32_t m_nextReadable = 0;  // what follows a disturbance in a strip isn't
    uint64_t m_costOfPixel = CostOfPixel;
    std::unique_ptr<uint32_t[]> m_pixels;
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
    if (count == 0 || count > MaxPixels || std::max(page.width, page.height) > MaxSide) {
        logger.warn("a page of ", page.width, " x ", page.height, " pixels is too large");
        return page;
    }

    page.samples = Reader(tiff, page, effort).Compress(room);
    return page;
}
