/*
 * Compares the digest classes with the openssl tool, and for RIPEMD-128 with published values.
 * Data goes in through AddData in pieces of changing size, and finish() gives the result. The
 * digest objects are shared by the rounds of a test, so a result is right only if finish() or
 * Reset() has cleared the state before.
 */
#include "der/MessageDigest.h"

#include <gtest/gtest.h>

#include <functional>

#include "der/Asn1.h"
#include "platform/Bytes.h"
#include "tests/lab/Lab.h"

using platform::Bytes;

namespace {

// With empty data this just finishes what was added before.
std::string hexOf(IMessageDigest& digest, platform::ByteView data) {
    digest.AddData(data);
    return CASN1::toHex(digest.finish());
}

TEST(MessageDigest, AgreesWithOpensslForPiecesOfAnySize) {
    // The constructor arguments are a numbering of their own: SHA-1 is 7 here but 1 in the table
    // below, whose numbers are for hexDigest.
    CSHA sha1(7), sha256(1), sha384(2), sha512(3);
    CRIPEMD ripemd160(5);
    CMD5 md5;
    struct {
        const char* name;
        int number;
        IMessageDigest& digest;
    } const rows[] = {{"sha1", 1, sha1},     {"ripemd160", 2, ripemd160}, {"md5", 3, md5},
                      {"sha256", 4, sha256}, {"sha384", 5, sha384},       {"sha512", 6, sha512}};

    // 64 is exactly one block of the smaller digests. 119 is a block and 55 octets, the most that
    // leaves room for the padding octet and 8 octets of length.
    for (const size_t length : {0, 3, 64, 119, 1'000'000}) {
        Bytes data(length);
        // i * 7 alone would repeat after 256 octets. The second term shifts the pattern, so that
        // mixed-up blocks change the digest.
        for (size_t i = 0; i < length; ++i) data[i] = static_cast<uint8_t>(i * 7 + i / 251);
        const auto file = lab::get().file("data");
        lab::writeFile(file, data);
        for (const auto& row : rows) {
            const auto expected = lab::run({"openssl", "dgst", "-r", "-" + std::string(row.name), file}).text;
            // With -r openssl prints the digest first, then a blank and the file name.
            std::string upper = expected.substr(0, expected.find(' '));
            for (char& c : upper) c = static_cast<char>(std::toupper(c));
            EXPECT_EQ(hexDigest(row.number, data), upper) << row.name << length;

            platform::ByteView rest = data;
            // The pieces have 0, 1, 4, 13, 40, 121 octets and so on, so they begin and end at
            // varying places within a block.
            for (size_t piece = 0; !rest.empty(); piece = piece * 3 + 1) {
                const size_t taken = std::min(piece, rest.size());
                row.digest.AddData(rest.first(taken));
                rest = rest.subspan(taken);
            }
            EXPECT_EQ(hexOf(row.digest, {}), upper) << row.name << length;
        }
    }
    EXPECT_EQ(hexDigest(0, {}), "");
    EXPECT_EQ(makeDigest(7), nullptr);
}

TEST(MessageDigest, Ripemd128GivesThePublishedValues) {
    CRIPEMD digest(0);
    struct {
        std::string message;
        const char* value;
    } const rows[] = {
        {"", "CDF26213A150DC3ECB610F18F6B38B46"},
        {"a", "86BE7AFA339D0FC7CFC785E72F578D33"},
        {"abc", "C14A12199C66E4BA84636B0F69144C77"},
        {"message digest", "9E327B3D6E523062AFC1132D7DF9D1B8"},
        {"abcdefghijklmnopqrstuvwxyz", "FD2AA607F71DC8F510714922B371834E"},
        {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq", "A1AA0689D0FAFA2DDC22E88B49133A06"},
        {"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789",
         "D1E959EB179C911FAEA4624C60C5C702"},
        {std::string(1'000'000, 'a'), "4A7F5723F954EBA1216C9D8F6320431F"},
    };
    for (const auto& row : rows) {
        digest.AddData(platform::bytesOf("dropped"));
        // Data added before Reset() must leave no trace in the next result.
        digest.Reset();
        EXPECT_EQ(hexOf(digest, platform::bytesOf(row.message)), row.value);
    }
    // Adds "1234567890" eight times, one octet per call, which makes 80 octets and crosses a block
    // boundary.
    for (int i = 0; i < 8; ++i)
        for (int digit = 0; digit < 10; ++digit) {
            const char c = static_cast<char>('0' + (digit + 1) % 10);
            digest.AddData(platform::bytesOf(std::string(1, c)));
        }
    EXPECT_EQ(hexOf(digest, {}), "3F45EF194732C2DBB2C4A2C769795FA3");
}

}
