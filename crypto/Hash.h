#pragma once

#include "platform/Algorithms.h"
#include "platform/Bytes.h"
#include "platform/Certificates.h"

#include <optional>
#include <string>
#include <string_view>

namespace CordelCrypto {

// Hashes a buffer by number. Mind the numberings:
// HashBlob: 0 SHA-1, 1 SHA-256, 2 SHA-384, 3 SHA-512, 4 MD5, 5 RIPEMD-160.
// forSigning: 0 SHA-1, 1 SHA-256, 2 SHA-384, 3 SHA-512, 4 RIPEMD-160, 5 MD5.
// The rest: HashNumber.
// An unknown number, or a failure (which is logged), gives an empty result.
class CHash {
public:
    static platform::Bytes HashBlob(platform::ByteView data, int algorithm);
    static std::string calculateHash(platform::ByteView data, int algorithm);  // upper-case hex
    static platform::Bytes calculateHashBin(platform::ByteView data, int algorithm);

    static int getHashAlgo(std::string_view oid);  // of a digest or a signature algorithm
    static std::string getHashAlgoName(int algorithm);
    // Numbered as callers, configuration files and SignOptions name an algorithm to sign with.
    static std::optional<platform::HashAlg> forSigning(int number);
    // Also those without a number. Some name the algorithm of a whole signature where a digest's belongs.
    static std::optional<platform::HashAlg> toHashAlg(std::string_view oid);
};

}  // namespace CordelCrypto
