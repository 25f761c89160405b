/*
 * Compares file hashes with known values for the text abc, and tries the digest classes and the
 * double buffer at block borders and with wrong arguments. Input goes through a file in the lab's
 * folder, and refusals are compared by the text of the exception.
 */
#include "apiext/src/FileHash.h"

#include <gmock/gmock.h>

#include <cstring>
#include <functional>

#include "apiext/src/DoubleBuffering.h"
#include "apiext/src/MessageDigest.h"
#include "tests/lab/Lab.h"

using namespace cordelapi::hash;
using testing::HasSubstr;

namespace {

// Each call overwrites the same path, so only the content written last can be read.
std::filesystem::path file(const std::string& content) {
    const auto path = lab::get().file("hashed");
    lab::writeFile(path, platform::bytesOf(content));
    return path;
}

// Exceptions that aren't runtime errors pass through and fail the test.
std::string complaint(const std::function<void()>& misuse) {
    try {
        misuse();
    } catch (const std::runtime_error& error) {
        return error.what();
    }
    return "none";
}

}

TEST(FileHash, KnowsSevenAlgorithmsAndNoEmptyFile) {
    // The position in the table is the algorithm number. Number 7 is unknown and gives an empty
    // string.
    const char* const hashes[] = {
        "900150983CD24FB0D6963F7D28E17F72",
        "A9993E364706816ABA3E25717850C26C9CD0D89D",
        "BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD",
        "CB00753F45A35E8BB5A03D699AC65007272C32AB0EDED1631A8B605A43FF5BED"
        "8086072BA1E7CC2358BAECA134C825A7",
        "DDAF35A193617ABACC417349AE20413112E6FA4E89A97EA20A9EEEE64B55D39A"
        "2192992A274FC1A836BA3C23A3FEEBBD454D4423643CE80E2A9AC94FA54CA49F",
        "C14A12199C66E4BA84636B0F69144C77",
        "8EB208F7E05D987A9B044A8E98C6B087F15A0BFC",
        "",
    };
    const wxString path = file("abc").string();
    for (int algorithm = 0; algorithm < 8; ++algorithm)
        EXPECT_EQ(CFileHash().getHashString(path, algorithm), hashes[algorithm]) << algorithm;
    EXPECT_FALSE(CFileHash().getRawHash(file("").string(), 2));
    EXPECT_FALSE(CFileHash().getRawHash("/nowhere", 2));
    EXPECT_FALSE(CFileHash().getRawHash("/", 2));
}

TEST(FileHash, DigestsFilesOfAnyLengthAsOneMessage) {
    // The lengths lie on, just below and just above 32768, and far beyond it: 200'000 is six times
    // 32768 and 3392 more.
    for (const size_t length : {1u, 32767u, 32768u, 32769u, 65536u, 200'000u}) {
        std::string content(length, 'x');
        // In a file of x alone, a stale block would give the same digest as the right one. The y
        // at the end makes the difference visible.
        content.back() = 'y';
        CSHA digest(1);
        unsigned char whole[32], blockwise[32];
        digest.AddData(reinterpret_cast<const unsigned char*>(content.data()), int(length));
        digest.FinalDigest(whole);
        // The object has already finished a message and must start a new one by itself.
        digest.DigestFile(file(content), blockwise);
        EXPECT_EQ(std::memcmp(whole, blockwise, 32), 0) << length;
    }
}

TEST(FileHash, DigestsRefuseMisuse) {
    unsigned char out[64];
    EXPECT_THAT(complaint([] { CSHA(4); }), HasSubstr("in CSHA() Constructor, Illegal Method 4!"));
    EXPECT_THAT(complaint([] { CRIPEMD(-1); }), HasSubstr("in CRIPEMD() Constructor, Illegal Method -1!"));
    CMD5 md5;
    EXPECT_THAT(complaint([&] { md5.AddData(out, -1); }), HasSubstr("CMD5::AddData(), Data Length"));
    EXPECT_THAT(complaint([&] { md5.DigestFile("/nowhere", out); }), HasSubstr("Cannot open File /nowhere!"));
    EXPECT_THAT(complaint([&] { md5.DigestFile("/", out); }), HasSubstr("/!"));
    md5.AddData(out, 0);  // an empty message is a message
    EXPECT_EQ(complaint([&] { md5.FinalDigest(out); }), "none");
    // The first FinalDigest has ended the message, so a second one finds no data. CSHA, below,
    // gives a digest even without any AddData.
    EXPECT_THAT(complaint([&] { md5.FinalDigest(out); }), HasSubstr("No data Added before call!"));
    EXPECT_EQ(complaint([&] { CSHA(3).FinalDigest(out); }), "none");
}

TEST(DoubleBuffering, DeliversTheStreamInAnyBlocks) {
    std::ifstream stream(file("0123456789abcdef"), std::ios::binary);
    char buffer[10], out[5];
    EXPECT_THAT(complaint([&] { CDoubleBuffering(stream, buffer, 9, 1); }), HasSubstr("Even Number"));
    EXPECT_THAT(complaint([&] { CDoubleBuffering(stream, buffer, 10, 6); }),
                HasSubstr("Illegal Construction"));
    CDoubleBuffering reader(stream, buffer, 10, 5);
    EXPECT_THAT(complaint([&] { reader.GetData(out, 6); }), HasSubstr("Illegal iDataLen"));
    std::string delivered;
    // A length of -1 asks for a full block, here 5 octets: 89abc. Near the end the reader delivers
    // what is left, f, and then nothing. That the text starts at 0 shows that the refused calls
    // above took nothing from the stream.
    for (const int length : {3, 4, 1, -1, 2, 5, 5})
        delivered.append(out, size_t(reader.GetData(out, length))) += '|';
    EXPECT_EQ(delivered, "012|3456|7|89abc|de|f||");
}
