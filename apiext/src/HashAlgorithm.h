#pragma once

#include <iterator>

namespace cordelapi::core {

// An algorithm that documents are signed with.
struct HashAlgorithm {
    const char* name;
    int fileHash;  // its number for CFileHash
    int policyId;  // its number in the suitability policy
};

// By their numbers in the configuration, in signature descriptors and in the flat signing APIs, which sign
// with SHA-256 for a number that CordelCrypto::CHash::forSigning doesn't know.
inline constexpr HashAlgorithm hashAlgorithms[] = {
    {"SHA-1", 1, 1}, {"SHA-256", 2, 4}, {"SHA-384", 3, 5}, {"SHA-512", 4, 6}, {"RIPEMD-160", 6, 2}};

// SHA-256 for an unknown number.
inline const HashAlgorithm& hashAlgorithm(int number) {
    return hashAlgorithms[number >= 0 && number < int(std::size(hashAlgorithms)) ? number : 1];
}

}
