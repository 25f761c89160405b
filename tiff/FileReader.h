#pragma once

#include "platform/Bytes.h"
#include "tiff/Converter.h"

#include <stdexcept>

// Reads the bytes of a file, which it does not own. Reading beyond their end throws.
class CFileReader {
public:
    CFileReader(platform::ByteView file, CConverter converter) : m_file(file), m_converter(converter) {}

    platform::ByteView Read(uint64_t offset, uint64_t length) const {
        if (offset > m_file.size() || length > m_file.size() - offset)
            throw std::runtime_error("read index out of bounds!");
        return m_file.subspan(offset, length);
    }
    uint16_t ReadUInt16(uint64_t offset) const { return m_converter.ReadUInt16(Read(offset, 2).data()); }
    uint32_t ReadUInt32(uint64_t offset) const { return m_converter.ReadUInt32(Read(offset, 4).data()); }
    const CConverter& GetConverter() const { return m_converter; }

private:
    platform::ByteView m_file;
    CConverter m_converter;
};
