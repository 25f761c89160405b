// The format is that of RFC 1950 and RFC 1951. A run is written as its byte and orders to repeat the byte
// before.
#include "pdf/RunEncoder.h"

#include <algorithm>
#include <array>
#include <bit>
#include <map>
#include <utility>

namespace {
constexpr int EndOfBlock = 256, Longest = 285, Symbols = 286;  // below 256: the byte itself

// How often each part of a run is written.
struct Parts {
    explicit Parts(uint64_t length) : longest((length - 1) / 258), rest((length - 1) % 258) {
        if (rest < 3) bytes += std::exchange(rest, 0);
    }
    uint64_t bytes = 1, longest, rest;
};

// Lengths of repetition are told in groups, and their place there in some more bits.
struct Repetition {
    explicit Repetition(uint64_t length)
        : moreBits(static_cast<int>(std::bit_width((length - 3) >> 3))),
          symbol(257 + 4 * moreBits + static_cast<int>((length - 3) >> moreBits)),
          more((length - 3) & ((1u << moreBits) - 1)) {}
    int moreBits, symbol;
    uint64_t more;
};

struct Code {
    int length = 0;
    uint64_t bits = 0;
};

uint64_t reversed(uint64_t bits, int count) {
    uint64_t result = 0;
    for (; count > 0; --count, bits >>= 1) result = result << 1 | (bits & 1);
    return result;
}

// Huffman's codes: the two rarest groups of symbols become one, until all are in the same.
std::array<Code, Symbols> codesFor(const std::array<uint64_t, Symbols>& counts, uint64_t total) {
    std::array<Code, Symbols> codes;
    std::multimap<uint64_t, std::vector<int>> groups;
    for (int symbol = 0; symbol < Symbols; ++symbol) {
        // Codes of much rarer symbols would be longer than the format allows.
        if (counts[symbol] > 0) groups.emplace(std::max(counts[symbol], total / 1000), std::vector{symbol});
    }
    while (groups.size() > 1) {
        auto first = groups.extract(groups.begin()), second = groups.extract(groups.begin());
        first.mapped().insert(first.mapped().end(), second.mapped().begin(), second.mapped().end());
        for (const int symbol : first.mapped()) ++codes[symbol].length;
        first.key() += second.key();
        groups.insert(std::move(first));
    }
    uint64_t next = 0;
    for (int length = 1; length <= 15; ++length, next <<= 1) {
        for (Code& code : codes)
            if (code.length == length) code.bits = reversed(next++, length);
    }
    return codes;
}
}

void flate::RunEncoder::add(uint8_t value, uint32_t length) {
    constexpr uint64_t modulus = 65'521;
    const uint64_t n = length;
    m_sumOfSums = (m_sumOfSums + n * m_sum + n * (n + 1) / 2 % modulus * value) % modulus;
    m_sum = (m_sum + n * value) % modulus;

    if (!m_runs.empty() && m_runs.back().value == value) {
        m_runs.back().length += length;
        return;
    }
    constexpr size_t RunsOfBlock = 50'000;
    if (m_runs.size() == RunsOfBlock) writeBlock(false);
    m_runs.push_back({value, length});
}

std::string flate::RunEncoder::finish() {
    writeBlock(true);
    writeBits(0, 7);  // to the next whole byte
    for (const uint64_t sum : {m_sumOfSums, m_sum}) m_result += {char(sum >> 8), char(sum)};
    return std::move(m_result);
}

void flate::RunEncoder::writeBlock(bool isLast) {
    std::array<uint64_t, Symbols> counts{};
    counts[EndOfBlock] = 1;
    uint64_t total = 0;
    for (const Run& run : m_runs) {
        const Parts parts(run.length);
        counts[run.value] += parts.bytes;
        counts[Longest] += parts.longest;
        if (parts.rest > 0) ++counts[Repetition(parts.rest).symbol];
        total += parts.bytes + parts.longest + 1;
    }
    const auto codes = codesFor(counts, total);

    writeBits(isLast, 1);
    writeBits(2, 2);              // with codes of its own
    writeBits(Symbols - 257, 5);  // and one distance
    writeBits(0, 5);
    // The lengths of the codes, each in four bits
    writeBits(19 - 4, 4);
    for (int i = 0; i < 19; ++i) writeBits(i < 3 ? 0 : 4, 3);
    for (const Code& code : codes) writeBits(reversed(code.length, 4), 4);
    writeBits(reversed(1, 4), 4);

    const auto write = [&](int symbol) { writeBits(codes[symbol].bits, codes[symbol].length); };
    const auto repeat = [&](int symbol, int moreBits, uint64_t more) {
        write(symbol);
        writeBits(more, moreBits + 1);  // and a bit for the distance
    };
    for (const Run& run : m_runs) {
        const Parts parts(run.length);
        for (uint64_t i = 0; i < parts.bytes; ++i) write(run.value);
        for (uint64_t i = 0; i < parts.longest; ++i) repeat(Longest, 0, 0);
        if (parts.rest > 0) {
            const Repetition rest(parts.rest);
            repeat(rest.symbol, rest.moreBits, rest.more);
        }
    }
    write(EndOfBlock);
    m_runs.clear();
}

void flate::RunEncoder::writeBits(uint64_t bits, int count) {
    m_bits |= bits << m_bitCount;
    for (m_bitCount += count; m_bitCount >= 8; m_bitCount -= 8, m_bits >>= 8)
        m_result += static_cast<char>(m_bits);
}
