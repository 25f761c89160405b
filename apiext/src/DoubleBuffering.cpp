#include "apiext/src/DoubleBuffering.h"

#include <algorithm>
#include <stdexcept>

namespace cordelapi::hash {

CDoubleBuffering::CDoubleBuffering(std::ifstream& stream, char* buffer, int size, int blockLength)
    : m_stream(stream), m_buffer(buffer), m_half(size / 2), m_blockLength(blockLength) {
    if (size % 2 != 0) throw std::runtime_error("CDoubleBuffering: m_iSize should be Even Number!");
    if (!stream.is_open() || stream.bad())
        throw std::runtime_error("CDoubleBuffering: Referenced File not Opened or in Bad State!");
    if (blockLength < 1 || blockLength > m_half)
        throw std::runtime_error("CDoubleBuffering: Illegal Construction Data!");
}

int CDoubleBuffering::GetData(char* out, int length) {
    if (length == -1) length = m_blockLength;
    if (length < 1 || length > m_half)
        throw std::runtime_error("CDoubleBuffering::GetData(): Illegal iDataLen!");
    if (m_end - m_begin < length && m_stream) {
        // What is left is shorter than half the buffer, so the next half fits behind it.
        std::copy(m_buffer + m_begin, m_buffer + m_end, m_buffer);
        m_end -= m_begin;
        m_begin = 0;
        m_stream.read(m_buffer + m_end, m_half);
        m_end += int(m_stream.gcount());
    }
    const int count = std::min(length, m_end - m_begin);
    std::copy_n(m_buffer + m_begin, count, out);
    m_begin += count;
    return count;
}

}
