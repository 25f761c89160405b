/*
 * Notes file ranges without reading them and hands their bytes out later in blocks, so a large
 * image needn't be in memory as a whole unless joined is used.
 */
#include "tiff/Pieces.h"

#include "platform/Log.h"

#include <algorithm>

namespace {

const platform::Logger logger("CordelTiff.CFileReader");

}

void CPieces::append(const std::shared_ptr<const CFileReader>& file, uint64_t offset, uint64_t length) {
    file->Check(offset, length);
    if (length == 0) return;
    // One reader serves all the ranges, so those of a second file must not be mixed in.
    m_file = file;
    m_rangesSize += length;
    if (!m_ranges.empty() && m_ranges.back().offset + m_ranges.back().length == offset)
        m_ranges.back().length += length;
    else
        m_ranges.push_back({offset, length});
}

void CPieces::read(const std::function<void(platform::ByteView)>& take) const {
    constexpr uint64_t blockSize = 1 << 18;
    if (!m_front.empty()) take(m_front);
    platform::Bytes block(std::min(blockSize, m_rangesSize));
    for (auto [offset, length] : m_ranges) {
        while (length > 0) {
            // The block is reused, so take has to use or copy the bytes before it returns. A range
            // of 300000 bytes comes as 262144 and 37856.
            const auto part = std::span(block).first(std::min<uint64_t>(length, block.size()));
            m_file->Read(offset, part);
            take(part);
            offset += part.size();
            length -= part.size();
        }
    }
}

platform::Bytes CPieces::joined() const {
    platform::Bytes bytes;
    bytes.reserve(size());
    read([&](platform::ByteView piece) { bytes.insert(bytes.end(), piece.begin(), piece.end()); });
    return bytes;
}

platform::Bytes CPieces::digest(platform::HashAlg algorithm) const {
    // A failed read gives an empty digest, not one over part of the bytes, so callers have to test
    // for empty.
    try {
        return platform::digestPieces(algorithm, [&](const auto& add) { read(add); });
    } catch (const std::exception& error) {
        logger.warn(error.what());
        return {};
    }
}
