#pragma once

#include "platform/Certificates.h"
#include "tiff/FileReader.h"

#include <functional>
#include <memory>
#include <vector>

// Bytes that are read one after the other: first some that are in memory, then ranges of a file. Ranges that
// also stand together in the file, as strips mostly do, are one.
class CPieces {
public:
    void append(platform::ByteView bytes) { m_front.insert(m_front.end(), bytes.begin(), bytes.end()); }
    // Throws when the file doesn't reach that far.
    void append(const std::shared_ptr<const CFileReader>& file, uint64_t offset, uint64_t length);

    uint64_t size() const { return m_front.size() + m_rangesSize; }
    // Throws when the file has been shortened.
    void read(const std::function<void(platform::ByteView)>& take) const;
    platform::Bytes joined() const;
    // Empty when the file has been shortened.
    platform::Bytes digest(platform::HashAlg algorithm) const;

private:
    struct Range {
        uint64_t offset, length;
    };

    platform::Bytes m_front;
    std::shared_ptr<const CFileReader> m_file;
    std::vector<Range> m_ranges;
    uint64_t m_rangesSize = 0;
};
