#pragma once

#include "der/MessageDigest.h"

#include <array>

// RIPEMD-128, which OpenSSL lacks.
class Ripemd128 : public IMessageDigest {
public:
    Ripemd128() { Reset(); }
    void AddData(std::span<const uint8_t> data) override;
    void FinalDigest(uint8_t* out) override;
    void Reset() override;
    int getDigestLength() const override { return 16; }

private:
    void compress(const uint8_t* block);

    std::array<uint32_t, 4> m_state;
    std::array<uint8_t, 64> m_block;
    uint64_t m_length;  // octets fed so far; the last m_length % 64 wait in m_block
};
