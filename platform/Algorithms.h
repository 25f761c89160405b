#pragma once
// The digest algorithms with all their names and numbers: whoever needs one asks this table.

#include <algorithm>
#include <array>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string_view>

#include "platform/Bytes.h"

// How callers number digest algorithms. Signing has another order, that of platform::HashAlg.
namespace HashNumber {
enum : int { unknown, sha1, ripemd160, md5, sha256, sha384, sha512 };
}

namespace platform {

inline constexpr char rsaPssOid[] = "1.2.840.113549.1.1.10";  // names its digest elsewhere

// The values are the numbers by which callers and configurations choose a digest to sign with.
enum class HashAlg {
    sha1 = 0,
    sha256 = 1,
    sha384 = 2,
    sha512 = 3,
    ripemd160 = 4,
    md5 = 5,
    // Only met in what others have signed:
    sha224,
    sha512_256,
    sha3_256,
    sha3_384,
    sha3_512,
    sha3_224,
    sha512_224
};

struct DigestAlgorithm {
    HashAlg id;
    const char* oid;
    const char* name;
    const char* plainName;         // SHA256
    size_t size;                   // octets
    const char* rsaOid = nullptr;  // of an RSA signature that is made with it
    int number = HashNumber::unknown;
    bool signs = false;  // also new signatures
};
inline constexpr std::array<DigestAlgorithm, 13> digestAlgorithms = {{
    // clang-format off
    {HashAlg::sha1, "1.3.14.3.2.26", "SHA-1", "SHA1", 20, "1.2.840.113549.1.1.5", HashNumber::sha1, true},
    {HashAlg::sha256, "2.16.840.1.101.3.4.2.1", "SHA-256", "SHA256", 32, "1.2.840.113549.1.1.11", HashNumber::sha256, true},
    {HashAlg::sha384, "2.16.840.1.101.3.4.2.2", "SHA-384", "SHA384", 48, "1.2.840.113549.1.1.12", HashNumber::sha384, true},
    {HashAlg::sha512, "2.16.840.1.101.3.4.2.3", "SHA-512", "SHA512", 64, "1.2.840.113549.1.1.13", HashNumber::sha512, true},
    {HashAlg::ripemd160, "1.3.36.3.2.1", "RIPEMD-160", "RIPEMD160", 20, "1.3.36.3.3.1.2", HashNumber::ripemd160, true},
    {HashAlg::md5, "1.2.840.113549.2.5", "MD5", "MD5", 16, "1.2.840.113549.1.1.4", HashNumber::md5, true},
    {HashAlg::sha224, "2.16.840.1.101.3.4.2.4", "SHA-224", "SHA224", 28},
    {HashAlg::sha512_256, "2.16.840.1.101.3.4.2.6", "SHA-512/256", "SHA512/256", 32},
    {HashAlg::sha3_256, "2.16.840.1.101.3.4.2.8", "SHA3-256", "SHA3-256", 32},
    {HashAlg::sha3_384, "2.16.840.1.101.3.4.2.9", "SHA3-384", "SHA3-384", 48},
    {HashAlg::sha3_512, "2.16.840.1.101.3.4.2.10", "SHA3-512", "SHA3-512", 64},
    {HashAlg::sha3_224, "2.16.840.1.101.3.4.2.7", "SHA3-224", "SHA3-224", 28},
    {HashAlg::sha512_224, "2.16.840.1.101.3.4.2.5", "SHA-512/224", "SHA512/224", 28},
    // clang-format on
}};

constexpr const DigestAlgorithm& digestFacts(HashAlg algorithm) {
    return *std::ranges::find(digestAlgorithms, algorithm, &DigestAlgorithm::id);
}
constexpr size_t digestSize(HashAlg algorithm) {
    return digestFacts(algorithm).size;
}
constexpr const char* hashOid(HashAlg algorithm) {
    return digestFacts(algorithm).oid;
}
std::optional<HashAlg> hashAlgByOid(std::string_view oid);
std::optional<HashAlg> hashAlgByNumber(int number);  // of HashNumber

Bytes digest(HashAlg, ByteView data);
// Of all that `feed` hands over, as if it were one.
Bytes digestPieces(HashAlg, const std::function<void(const std::function<void(ByteView)>& add)>& feed);
// Hashed as it is read, so its size doesn't matter. None when it can't be read.
struct FileDigest {
    Bytes value;
    uint64_t size = 0;  // of the file
};
std::optional<FileDigest> digestFile(HashAlg, const std::filesystem::path& file);

}
