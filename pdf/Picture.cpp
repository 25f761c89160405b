/*
 * Turns a picture file into JPEG data with an optional soft mask, and wraps JPEG data as the body
 * of a PDF image object. The first bytes of the file decide the way: a PNG is decoded, laid on
 * white and encoded as JPEG, while a JPEG only has its segments scanned. Both ways take size and
 * colours from ScanJPEGFileHead, so these describe the data that is embedded. The last picture
 * loaded is kept for all threads behind a lock.
 */
#include "pdf/Picture.h"

#include <FreeImage.h>

#include <memory>
#include <mutex>
#include <tuple>

#include "pdf/Concat.h"
#include "pdf/Flate.h"
#include "platform/Files.h"

namespace {
// Compared with the size in the PNG's header before any pixels are decoded. 10000 by 10000 still
// passes and takes some 300 MB at 24 bits.
constexpr int64_t MaxPixels = 100'000'000;

using Bitmap = std::unique_ptr<FIBITMAP, decltype(&FreeImage_Unload)>;

Bitmap bitmap(FIBITMAP* image) {
    return {image, FreeImage_Unload};
}

// Highest byte first, as JPEG stores its numbers: 01 2C is 300. The casts keep bytes from 0x80 on
// from counting as negative. The caller makes sure that two bytes are there.
int number16(std::string_view bytes) {
    return static_cast<uint8_t>(bytes[0]) << 8 | static_cast<uint8_t>(bytes[1]);
}

std::string encodeJpeg(FIBITMAP* image) {
    const std::unique_ptr<FIMEMORY, decltype(&FreeImage_CloseMemory)> memory(FreeImage_OpenMemory(),
                                                                             FreeImage_CloseMemory);
    BYTE* data = nullptr;
    DWORD size = 0;
    if (!FreeImage_SaveToMemory(FIF_JPEG, image, memory.get()) ||
        !FreeImage_AcquireMemory(memory.get(), &data, &size)) {
        // The scan in fromPng finds no header in an empty string, so this failure ends there.
        return {};
    }
    // The bytes belong to the memory stream, so they are copied before it closes.
    return {reinterpret_cast<const char*>(data), size};
}

// Shows everything but pure white.
std::string whiteMask(FIBITMAP* image) {
    const unsigned width = FreeImage_GetWidth(image);
    const unsigned height = FreeImage_GetHeight(image);
    std::string rows;
    rows.reserve(static_cast<size_t>(width) * height);
    // FreeImage keeps the bottom row first, while PDF expects the top one first. Fetching every
    // row by its number also skips the padding at the ends of rows.
    for (unsigned y = height; y-- > 0;) {
        const BYTE* pixel = FreeImage_GetScanLine(image, static_cast<int>(y));
        for (unsigned x = 0; x < width; ++x, pixel += 3) {
            const bool isWhite = pixel[0] == 255 && pixel[1] == 255 && pixel[2] == 255;
            rows += isWhite ? '\0' : '\xFF';
        }
    }
    const std::string data = flate::encode(rows);
    return concat("<<\r\n/Type /XObject\r\n/Subtype /Image\r\n/Filter /FlateDecode\r\n/Length ", data.size(),
                  "\r\n/Width ", width, "\r\n/Height ", height,
                  "\r\n/BitsPerComponent 8\r\n/ColorSpace /DeviceGray\r\n>>\r\nstream\r\n", data,
                  "\r\nendstream");
}

std::optional<Picture> fromPng(platform::ByteView file, bool ignoreTransparency) {
    const std::unique_ptr<FIMEMORY, decltype(&FreeImage_CloseMemory)> memory(
        FreeImage_OpenMemory(const_cast<BYTE*>(file.data()), static_cast<DWORD>(file.size())),
        FreeImage_CloseMemory);
    const auto header = bitmap(FreeImage_LoadFromMemory(FIF_PNG, memory.get(), FIF_LOAD_NOPIXELS));
    if (!header ||
        int64_t{FreeImage_GetWidth(header.get())} * FreeImage_GetHeight(header.get()) > MaxPixels) {
        return std::nullopt;
    }
    // Reading the header has moved the position, and the full load must begin at the signature
    // again.
    FreeImage_SeekMemory(memory.get(), 0, SEEK_SET);
    auto loaded = bitmap(FreeImage_LoadFromMemory(FIF_PNG, memory.get()));
    // Greys of 16 bits can't be made smaller directly.
    if (loaded && FreeImage_GetImageType(loaded.get()) == FIT_UINT16)
        loaded = bitmap(FreeImage_ConvertToRGB16(loaded.get()));
    if (!loaded) return std::nullopt;
    // Greys of fewer bits get 8, but the transparent one keeps its number.
    const int bits = file[24], colours = file[25];
    // Bytes 24 and 25 of a PNG are its bit depth and colour type, 0 for grey. With 2 bits the
    // transparent grey 1 becomes 1 * 255 / 3 = 85, the value its pixels have after widening.
    if (colours == 0 && FreeImage_GetBPP(loaded.get()) == 8 && FreeImage_IsTransparent(loaded.get())) {
        const int index = FreeImage_GetTransparentIndex(loaded.get());
        FreeImage_SetTransparentIndex(loaded.get(), index * 255 / ((1 << bits) - 1));
    }
    const bool isTransparent = FreeImage_IsTransparent(loaded.get());
    // Any kind of transparency, palettes too, becomes an alpha channel, which is then laid on white.
    const auto withAlpha = bitmap(FreeImage_ConvertTo32Bits(loaded.get()));
    RGBQUAD white{255, 255, 255, 0};
    const auto flat = bitmap(isTransparent ? FreeImage_Composite(withAlpha.get(), FALSE, &white, nullptr)
                                           : FreeImage_ConvertTo24Bits(loaded.get()));
    // whiteMask steps three bytes per pixel, so no other depth may pass.
    if (!flat || FreeImage_GetBPP(flat.get()) != 24) return std::nullopt;

    Picture picture;
    picture.jpeg = encodeJpeg(flat.get());
    // Made from the flat picture, not from the JPEG, whose losses could tint pure white. Black at
    // half opacity is grey by now and so shows fully. Without a mask the white ground stays
    // visible.
    if (isTransparent && !ignoreTransparency) picture.mask = whiteMask(flat.get());
    const auto frame = ScanJPEGFileHead(picture.jpeg);
    if (!frame) return std::nullopt;
    picture.header = *frame;
    return picture;
}

std::optional<Picture> read(const std::string& path, bool ignoreTransparency) {
    const auto file = platform::readFile(path);
    if (!file) return std::nullopt;
    const std::string_view text = platform::textOf(*file);
    if (text.starts_with("\x89PNG")) return fromPng(*file, ignoreTransparency);
    const auto header = ScanJPEGFileHead(text);
    if (!header || !header->isShown) return std::nullopt;
    return Picture{*header, std::string(text), {}};
}
}

std::optional<JpegHeader> ScanJPEGFileHead(std::string_view file) {
    if (!file.starts_with("\xFF\xD8")) return std::nullopt;
    file.remove_prefix(2);
    JpegHeader header;
    while (file.starts_with('\xFF')) {
        file.remove_prefix(std::min(file.find_first_not_of('\xFF'), file.size()));
        // The marker and the two bytes of its length have to be there.
        if (file.size() < 3) return std::nullopt;
        const auto marker = static_cast<uint8_t>(file[0]);
        // The image ends or its data begins, and no frame header came before.
        if (marker == 0xD9 || marker == 0xDA) return std::nullopt;
        file.remove_prefix(1);
        // The length counts its own two bytes but not the marker: with 00 10 the next marker is 16
        // bytes further on from here.
        const size_t length = number16(file);
        if (length < 2 || length > file.size()) return std::nullopt;
        // The three left out lie in the same range but are no frames: Huffman tables, a reserved
        // marker and the settings of arithmetic coding.
        const bool isFrame =
            marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
        if (isFrame) {
            // Two bytes of length, one of precision, two each of height and width, then the number
            // of components at index 7.
            if (length < 8) return std::nullopt;
            header.height = number16(file.substr(3));
            header.width = number16(file.substr(5));
            header.components = static_cast<uint8_t>(file[7]);
            header.isShown = marker <= 0xC2 && file[2] == 8;
            return header;
        }
        if (marker == 0xEE && file.substr(2).starts_with("Adobe")) header.isAdobe = true;
        file.remove_prefix(length);
    }
    return std::nullopt;
}

std::string JpegImage(const JpegHeader& header, std::string_view file, std::string_view moreEntries) {
    // The inverting /Decode entry rides along with the name of the colour space. Any number of
    // components but 1 and 4 counts as RGB.
    const std::string_view colours = header.components == 1   ? "/DeviceGray"
                                     : header.components != 4 ? "/DeviceRGB"
                                     : header.isAdobe         ? "/DeviceCMYK\r\n/Decode [1 0 1 0 1 0 1 0]"
                                                              : "/DeviceCMYK";
    return concat("<<\r\n/Type /XObject\r\n/Subtype /Image\r\n/Filter /DCTDecode\r\n/Length ", file.size(),
                  "\r\n/Width ", header.width, "\r\n/Height ", header.height,
                  "\r\n/BitsPerComponent 8\r\n/ColorSpace ", colours, "\r\n", moreEntries,
                  "\r\n>>\r\nstream\r\n", file, "\r\nendstream");
}

std::optional<Picture> Picture::Load(const std::string& path, bool ignoreTransparency) {
    // Most signatures of a server have the same picture, and decoding it takes longer than signing.
    static std::mutex mutex;
    static std::tuple<std::string, bool, std::optional<platform::FileFacts>> lastKey;
    static std::optional<Picture> last;
    // The facts are taken before the file is read. If it changes in between, the key holds the old
    // facts, and the next call reads it again.
    const std::tuple key(path, ignoreTransparency, platform::fileFacts(path));
    // Held while reading too, so that threads wanting the same picture wait for one decoding. The
    // returned copy is made before the lock is released.
    const std::lock_guard lock(mutex);
    // A failed load leaves last empty, so it is tried again at the next call.
    if (!last || key != lastKey) {
        last = read(path, ignoreTransparency);
        lastKey = key;
    }
    return last;
}
