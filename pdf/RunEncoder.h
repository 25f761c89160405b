#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace flate {
// Compresses what consists of a few long runs of equal bytes, such as a page of text in colours. That takes
// as long as there are runs, however long they are: a scan has a hundred times as many bytes.
class RunEncoder {
public:
    void add(uint8_t value, uint32_t length);
    size_t size() const { return m_result.size(); }                              // so far
    bool isPlain() const { return m_runs.size() == 1 && m_result.size() == 2; }  // one run
    std::string finish();

private:
    struct Run {
        uint8_t value;
        uint64_t length;
    };
    void writeBlock(bool isLast);
    void writeBits(uint64_t bits, int count);

    std::vector<Run> m_runs;  // of the next block
    std::string m_result = "\x78\x9C";
    uint64_t m_bits = 0;  // that don't fill a byte yet
    int m_bitCount = 0;
    uint64_t m_sum = 1, m_sumOfSums = 0;  // the check value Adler-32
};
}
