/*
 * Packs runs of equal bytes with the encoder and collects the same bytes in a plain string, which
 * flate::decode must then give back. The runs go from a single byte to 30 million, and the last
 * case skews how often the byte values occur.
 */
#include <gtest/gtest.h>

#include <bit>

#include "pdf/Flate.h"
#include "pdf/RunEncoder.h"

TEST(RunEncoder, IsReadByOthers) {
    const auto check = [](int count, auto lengthOf, auto valueOf) {
        flate::RunEncoder encoder;
        std::string data;
        for (int i = 0; i < count; ++i) {
            encoder.add(static_cast<uint8_t>(valueOf(i)), lengthOf(i));
            data.append(lengthOf(i), static_cast<char>(valueOf(i)));
        }
        size_t room = data.size() + 1;
        EXPECT_TRUE(flate::decode(encoder.finish(), room) == data) << count;
    };
    const auto blackAndWhite = [](int i) { return i % 2 ? 0xFF : 0; };
    for (uint32_t length = 1; length < 600; ++length)
        check(
            1, [=](int) { return length; }, blackAndWhite);
    check(
        600, [](int i) { return i + 1u; }, blackAndWhite);
    // The lengths jump about between 1 and 40: i = 0 gives 1, i = 1 gives 40, i = 2 gives 39.
    check(
        120'000, [](int i) { return i * 7919u % 40 + 1; }, blackAndWhite);  // several blocks
    check(
        3, [](int) { return 30'000'000u; }, [](int) { return 0xFF; });
    // Each twice as frequent as the one before
    check(
        1 << 18, [](int) { return 1u; }, [](int i) { return std::countr_zero(i + 1u); });
}
