/*
 * Turns bytes into numbers and back in the byte order chosen at construction, with the 32-bit
 * operations built from two 16-bit ones.
 */
#pragma once

#include <cstdint>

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
    // Keeps the low 16 bits of the number and drops the rest. WriteUInt32 relies on that:
    // big-endian 0x12345678 goes out as 0x1234 and then as 0x5678, cut from the whole number.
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
