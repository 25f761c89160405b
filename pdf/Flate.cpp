#include "pdf/Flate.h"

#include <zlib.h>

#include <algorithm>
#include <stdexcept>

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

    std::string result(std::min(data.size() * 4 + 256, room), '\0');
    int state;
    while (true) {
        stream.next_out = bytes(result.data()) + stream.total_out;
        stream.avail_out = static_cast<uInt>(result.size() - stream.total_out);
        state = inflate(&stream, Z_NO_FLUSH);
        if (state != Z_OK || stream.avail_out > 0 || result.size() == room) break;
        result.resize(std::min(result.size() * 2, room));
    }
    result.resize(stream.total_out);
    inflateEnd(&stream);
    room -= result.size();
    // Some programs flush their streams instead of ending them.
    using namespace std::string_view_literals;
    const bool isFlushed = (state == Z_OK || state == Z_BUF_ERROR) && stream.avail_out > 0 &&
                           stream.avail_in == 0 && data.ends_with("\0\0\xFF\xFF"sv);
    if (state != Z_STREAM_END && !isFlushed) return std::nullopt;
    return result;
}

std::string flate::encode(std::string_view data) {
    uLongf size = compressBound(data.size());
    std::string result(size, '\0');
    if (compress(bytes(result.data()), &size, bytes(data.data()), data.size()) != Z_OK) {
        throw std::runtime_error("compress");
    }
    result.resize(size);
    return result;
}
