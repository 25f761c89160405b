#pragma once

#include "platform/Bytes.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <stdexcept>
#include <vector>

// Numbers in the byte order of one file.
class CConverter {
public:
    explicit CConverter(bool littleEndian) : m_littleEndian(littleEndian) {}

    uint16_t ReadUInt16(const uint8_t* at) const {
        return static_cast<uint16_t>(m_littleEndian ? at[0] | at[1] << 8 : at[0] << 8 | at[1]);
    }
    uint32_t ReadUInt32(const uint8_t* at) const {
        const uint32_t first = ReadUInt16(at), second = ReadUInt16(at + 2);
        return m_littleEndian ? first | second << 16 : first << 16 | second;
    }
    void WriteUInt16(uint8_t* to, uint32_t number) const {
        to[m_littleEndian ? 0 : 1] = static_cast<uint8_t>(number);
        to[m_littleEndian ? 1 : 0] = static_cast<uint8_t>(number >> 8);
    }
    void WriteUInt32(uint8_t* to, uint32_t number) const {
        WriteUInt16(to, m_littleEndian ? number : number >> 16);
        WriteUInt16(to + 2, m_littleEndian ? number >> 16 : number);
    }

private:
    bool m_littleEndian;
};

// The bytes of a file. Reading beyond its end throws.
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

// Bytes that stand in several places and are read one after the other. What also stands together in memory,
// as strips mostly do, is one piece.
class CPieces {
public:
    void append(platform::ByteView bytes) {
        if (bytes.empty()) return;
        m_size += bytes.size();
        if (!m_views.empty() && m_views.back().data() + m_views.back().size() == bytes.data())
            m_views.back() = {m_views.back().data(), m_views.back().size() + bytes.size()};
        else
            m_views.push_back(bytes);
    }
    const std::vector<platform::ByteView>& views() const { return m_views; }
    uint64_t size() const { return m_size; }
    void copyTo(uint8_t* to) const {
        for (platform::ByteView view : m_views) to = std::ranges::copy(view, to).out;
    }
    platform::Bytes joined() const {
        platform::Bytes bytes(m_size);
        copyTo(bytes.data());
        return bytes;
    }

private:
    std::vector<platform::ByteView> m_views;
    uint64_t m_size = 0;
};
