/*
 * Packs and unpacks zlib streams in memory. decode grows its result step by step within a room
 * that the caller can share among several calls. encode packs a whole text at once with
 * libdeflate, while Encoder keeps one z_stream between pieces and collects the output until
 * finish() hands it over.
 */
#include "pdf/Flate.h"

#include <libdeflate.h>
#include <zlib.h>

#include <algorithm>
#include <array>
#include <stdexcept>

#include "platform/LargePages.h"

namespace {
Bytef* bytes(const char* data) {
    return reinterpret_cast<Bytef*>(const_cast<char*>(data));
}
}

std::optional<std::string> flate::decode(std::string_view data, size_t& room) {
    z_stream stream{};
    stream.next_in = bytes(data.data());
    stream.avail_in = static_cast<uInt>(data.size());
    if (inflateInit(&stream) != Z_OK) throw std::runtime_error("inflateInit");

    // 100 bytes of input start with 656 bytes of output, or with the whole room if that is less.
    std::string result(std::min(data.size() * 4 + 256, room), '\0');
    int state;
    while (true) {
        // resize() may have moved the text, so the place to go on is worked out anew from
        // total_out.
        stream.next_out = bytes(result.data()) + stream.total_out;
        stream.avail_out = static_cast<uInt>(result.size() - stream.total_out);
        state = inflate(&stream, Z_NO_FLUSH);
        // Another round makes sense only when the output is full and may still grow. Space left
        // over means that the input has ended or is used up.
        if (state != Z_OK || stream.avail_out > 0 || result.size() == room) break;
        result.resize(std::min(result.size() * 2, room));
    }
    result.resize(stream.total_out);
    inflateEnd(&stream);
    room -= result.size();
    // Some programs flush their streams instead of ending them.
    using namespace std::string_view_literals;
    // These four bytes end the empty block that a sync flush writes. Unused output space shows
    // that nothing unpacked is still waiting.
    const bool isFlushed = (state == Z_OK || state == Z_BUF_ERROR) && stream.avail_out > 0 &&
                           stream.avail_in == 0 && data.ends_with("\0\0\xFF\xFF"sv);
    if (state != Z_STREAM_END && !isFlushed) return std::nullopt;
    return result;
}

std::string flate::encode(std::string_view data) {
    // The lowest level whose results are no larger than zlib's, in a sixth of the time.
    const std::unique_ptr<libdeflate_compressor, decltype(&libdeflate_free_compressor)> compressor(
        libdeflate_alloc_compressor(4), libdeflate_free_compressor);
    if (!compressor) throw std::bad_alloc();
    // As large as the data, but what stays unused costs no memory.
    const size_t room = libdeflate_zlib_compress_bound(compressor.get(), data.size());
    const auto result = std::make_unique_for_overwrite<char[]>(room);
    platform::wishLargePages(result.get(), room);
    return {result.get(),
            libdeflate_zlib_compress(compressor.get(), data.data(), data.size(), result.get(), room)};
}

// make_unique zeroes the z_stream, which tells zlib to use its own allocator.
flate::Encoder::Encoder() : m_stream(std::make_unique<z_stream>()) {
    // The next one takes more than twice as long for a twentieth less of what is scanned.
    constexpr int level = 5;
    if (deflateInit(m_stream.get(), level) != Z_OK) throw std::runtime_error("deflateInit");
}

flate::Encoder::~Encoder() {
    deflateEnd(m_stream.get());
}

std::string flate::Encoder::finish() {
    // Without input this writes what deflate still holds back, and the checksum. Nothing can be
    // added afterwards, as the stream is closed and the result moved out.
    put({}, true);
    return std::move(m_result);
}

void flate::Encoder::put(std::string_view data, bool isLast) {
    m_stream->next_in = bytes(data.data());
    m_stream->avail_in = static_cast<uInt>(data.size());
    std::array<char, 1 << 16> block;
    // A full block may mean that more output is waiting, so the loop runs until one has space
    // left.
    do {
        m_stream->next_out = bytes(block.data());
        m_stream->avail_out = block.size();
        deflate(m_stream.get(), isLast ? Z_FINISH : Z_NO_FLUSH);
        m_result.append(block.data(), block.size() - m_stream->avail_out);
    } while (m_stream->avail_out == 0);
}
