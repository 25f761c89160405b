#pragma once

#include <span>

#include "platform/Algorithms.h"

namespace cordelapi::core {

// The digests that documents are signed with, by their numbers in the configuration, in signature descriptors
// and in the flat signing APIs.
inline constexpr std::span hashAlgorithms = std::span(platform::digestAlgorithms).first<5>();

// SHA-256 for an unknown number.
inline const platform::DigestAlgorithm& hashAlgorithm(int number) {
    return hashAlgorithms[number >= 0 && size_t(number) < hashAlgorithms.size() ? size_t(number) : 1];
}

}
