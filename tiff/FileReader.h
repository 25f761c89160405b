#pragma once

#include "platform/Files.h"
#include "tiff/Converter.h"

#include <algorithm>
#include <span>
#include <stdexcept>
#include <string>

// Reads a file where it is asked for, so its size takes no memory. Reading beyond the end throws, also when
// somebody has shortened the file meanwhile.
class CFileReader {
public:
    explicit CFileReader(const std::string& path) : m_file(path), m_size(m_file.size()) {}
    explicit CFileReader(platform::Bytes content) : m_content(std::move(content)), m_size(m_content.size()) {}

    uint64_t GetSize() const { return m_size; }
    void Check(uint64_t offset, uint64_t length) const {
        if (offset > m_size || length > m_size - offset)
            throw std::runtime_error("read index out of bounds!");
    }
    void Read(uint64_t offset, std::span<uint8_t> to) const {
        Check(offset, to.size());
        if (!m_content.empty())
            std::copy_n(m_content.begin() + static_cast<ptrdiff_t>(offset), to.size(), to.begin());
        else if (!m_file.read(offset, to))
            throw std::runtime_error("the file has changed while it was read");
    }
    platform::Bytes Read(uint64_t offset, uint64_t length) const {
        Check(offset, length);
        platform::Bytes bytes(length);
        Read(offset, bytes);
        return bytes;
    }

    void SetConverter(CConverter converter) { m_converter = converter; }
    const CConverter& GetConverter() const { return m_converter; }

private:
    platform::RandomAccessFile m_file;
    platform::Bytes m_content;  // in place of a file
    uint64_t m_size;
    CConverter m_converter{true};
};
