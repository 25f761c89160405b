#pragma once

#include <fstream>

namespace cordelapi::hash {

// Delivers a stream in blocks of any wanted length, reading it half a buffer at a time. Stream and buffer
// stay the caller's. Misuse is answered with a std::runtime_error.
class CDoubleBuffering {
public:
    // The size is even, and no block is longer than half of it.
    CDoubleBuffering(std::ifstream& stream, char* buffer, int size, int blockLength);

    // Copies the next bytes, by default a block, and returns their number. Only the last bytes may be fewer
    // than asked for; after them it is 0.
    int GetData(char* out, int length = -1);

private:
    std::ifstream& m_stream;
    char* m_buffer;
    int m_half;
    int m_blockLength;
    int m_begin = 0;  // of the bytes that wait in the buffer
    int m_end = 0;
};

}
