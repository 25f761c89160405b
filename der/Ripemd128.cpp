/*
 * Computes RIPEMD-128 digests of data fed in pieces of any size. AddData gathers octets in a block
 * of 64 and hands each full one to compress, which folds it into the four words of state.
 * FinalDigest sends its padding through AddData too, writes out the state and resets, so that one
 * object can digest several messages in turn.
 */
#include "der/Ripemd128.h"

#include <algorithm>
#include <bit>

namespace {

// Message word and rotation of each step: the left line, then the right one that runs beside it.
constexpr uint8_t words[2][64] = {
    {0,  1,  2,  3,  4, 5, 6,  7,  8,  9, 10, 11, 12, 13, 14, 15, 7,  4, 13, 1, 10, 6,
     15, 3,  12, 0,  9, 5, 2,  14, 11, 8, 3,  10, 14, 4,  9,  15, 8,  1, 2,  7, 0,  6,
     13, 11, 5,  12, 1, 9, 11, 10, 0,  8, 12, 4,  13, 3,  7,  15, 14, 5, 6,  2},
    {5,  14, 7,  0,  9, 2,  11, 4, 13, 6,  15, 8, 1, 10, 3, 12, 6, 11, 3,  7, 0,  13,
     5,  10, 14, 15, 8, 12, 4,  9, 1,  2,  15, 5, 1, 3,  7, 14, 6, 9,  11, 8, 12, 2,
     10, 0,  4,  13, 8, 6,  4,  1, 3,  11, 15, 0, 5, 12, 2, 13, 9, 7,  10, 14}};
constexpr uint8_t rotations[2][64] = {
    {11, 14, 15, 12, 5,  8,  7,  9,  11, 13, 14, 15, 6, 7,  9,  8, 7,  6,  8,  13, 11, 9,
     7,  15, 7,  12, 15, 9,  11, 7,  13, 12, 11, 13, 6, 7,  14, 9, 13, 15, 14, 8,  13, 6,
     5,  12, 7,  5,  11, 12, 14, 15, 14, 15, 9,  8,  9, 14, 5,  6, 8,  6,  5,  12},
    {8,  9,  9, 11, 13, 15, 15, 5,  7,  7,  8, 11, 14, 14, 12, 6, 9,  13, 15, 7,  12, 8,
     9,  11, 7, 7,  12, 7,  6,  15, 13, 11, 9, 7,  15, 11, 8,  6, 6,  14, 12, 13, 5,  14,
     13, 13, 7, 5,  15, 5,  8,  11, 14, 14, 6, 14, 6,  9,  12, 9, 12, 5,  15, 8}};
constexpr uint32_t constants[2][4] = {{0x00000000, 0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC},
                                      {0x50A28BE6, 0x5C4DD124, 0x6D703EF3, 0x00000000}};

// compress passes 3 - round for the right line, so that line goes through these functions
// backwards: its first round takes the default case, its last one case 0.
uint32_t mix(int function, uint32_t x, uint32_t y, uint32_t z) {
    switch (function) {
        case 0:
            return x ^ y ^ z;
        case 1:
            return (x & y) | (~x & z);
        case 2:
            return (x | ~y) ^ z;
        default:
            return (x & z) | (y & ~z);
    }
}

}  // namespace

void Ripemd128::Reset() {
    m_state = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
    m_length = 0;
}

void Ripemd128::compress(const uint8_t* block) {
    std::array<uint32_t, 16> message;
    // Words are little-endian: the octets 01 02 03 04 become 0x04030201.
    for (size_t i = 0; i < 16; ++i)
        message[i] = block[4 * i] | uint32_t(block[4 * i + 1]) << 8 | uint32_t(block[4 * i + 2]) << 16 |
                     uint32_t(block[4 * i + 3]) << 24;

    // Both lines start from the same state and read the same message; neither sees the other's
    // result before the end.
    std::array<uint32_t, 4> lines[2] = {m_state, m_state};
    for (int line = 0; line < 2; ++line) {
        auto& [a, b, c, d] = lines[line];
        for (int step = 0; step < 64; ++step) {
            const int round = step / 16;
            const uint32_t sum = a + mix(line ? 3 - round : round, b, c, d) + message[words[line][step]] +
                                 constants[line][round];
            // The words move on by one place. Each is copied before it is overwritten, so this
            // order must stay.
            a = d;
            d = c;
            c = b;
            b = std::rotl(sum, rotations[line][step]);
        }
    }
    const auto& [left, right] = lines;
    // The right side is complete before the assignment, so all four sums use the old state.
    m_state = {m_state[1] + left[2] + right[3], m_state[2] + left[3] + right[0],
               m_state[3] + left[0] + right[1], m_state[0] + left[1] + right[2]};
}

void Ripemd128::AddData(std::span<const uint8_t> data) {
    // Must be taken before m_length grows: after 70 octets, 6 wait in m_block.
    size_t waiting = m_length % 64;
    m_length += data.size();
    while (!data.empty()) {
        const size_t taken = std::min(64 - waiting, data.size());
        std::copy_n(data.begin(), taken, m_block.begin() + waiting);
        data = data.subspan(taken);
        waiting += taken;
        if (waiting == 64) {
            compress(m_block.data());
            waiting = 0;
        }
    }
}

void Ripemd128::FinalDigest(uint8_t* out) {
    // Taken first because AddData below counts the padding into m_length as well.
    const uint64_t bits = m_length * 8;
    // 80, zeros up to 8 octets before the end of a block, and the length
    std::array<uint8_t, 72> padding{0x80};
    // After 3 octets this gives 52, and 3 + 1 + 52 + 8 is one block. After 56 the length no longer
    // fits, so it gives 63 and fills a second block: 56 + 1 + 63 + 8 = 128. 63 is the largest
    // result, hence the 72 octets of padding.
    const size_t zeros = (64 + 55 - m_length % 64) % 64;
    for (size_t i = 0; i < 8; ++i) padding[1 + zeros + i] = static_cast<uint8_t>(bits >> 8 * i);
    AddData(std::span(padding).first(1 + zeros + 8));
    // The padding ended exactly on a block, so nothing waits and the state is final.
    for (size_t i = 0; i < 16; ++i) out[i] = static_cast<uint8_t>(m_state[i / 4] >> 8 * (i % 4));
    Reset();
}
