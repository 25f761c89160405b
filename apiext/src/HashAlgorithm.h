#pragma once

#include <ranges>

#include "platform/Algorithms.h"

namespace cordelapi::core {

// The digests that documents are signed with. MD5 is only for callers who ask for it themselves.
inline auto hashAlgorithms() {
    return platform::digestAlgorithms | std::views::filter([](const platform::DigestAlgorithm& digest) {
               return digest.signs && digest.id != platform::HashAlg::md5;
           });
}

// SHA-256 for an unknown number.
inline const platform::DigestAlgorithm& hashAlgorithm(int number) {
    for (const auto& digest : hashAlgorithms())
        if (int(digest.id) == number) return digest;
    return platform::digestFacts(platform::HashAlg::sha256);
}

}
