/*
 * Computes digests and translates between the ways callers name an algorithm: list position,
 * HashNumber, object identifier and signing number. HashBlob and calculateHash both go through
 * calculateHashBin, where a failure turns into an empty result. The lookups search the platform's
 * shared algorithm table or ask its functions, and keep no state.
 */
#include "crypto/Hash.h"

#include "der/Asn1.h"
#include "der/MessageDigest.h"
#include "platform/Files.h"
#include "platform/Log.h"

#include <exception>
#include <iterator>

namespace CordelCrypto {

namespace {

const platform::Logger logger("CordelCrypto.CHash");

}  // namespace

platform::Bytes CHash::HashBlob(platform::ByteView data, int algorithm) {
    using namespace HashNumber;
    // The caller's number is an index into this list, so its order is part of the interface: 1
    // picks sha256, 4 picks md5.
    constexpr int numbers[] = {sha1, sha256, sha384, sha512, md5, ripemd160};
    // std::ssize is signed, so -1 is compared as a negative number; -1 and 6 both give empty bytes
    // without a log entry.
    return algorithm >= 0 && algorithm < std::ssize(numbers) ? calculateHashBin(data, numbers[algorithm])
                                                             : platform::Bytes();
}

std::string CHash::calculateHash(platform::ByteView data, int algorithm) {
    return CASN1::toHex(calculateHashBin(data, algorithm));
}

platform::Bytes CHash::calculateHashBin(platform::ByteView data, int algorithm) {
    const platform::LogScope scope(logger, "CHash::calculateHashBin");
    logger.debug("nAlgoID : ", algorithm, ", using Algo ", getHashAlgoName(algorithm));
    try {
        return digest(algorithm, data);
    } catch (const std::exception& e) {
        logger.error("critical error while hashing msg=", e.what());
        return {};
    }
}

int CHash::getHashAlgo(std::string_view oid) {
    // An entry may lack an rsaOid, hence the test before comparing. A signature's identifier
    // yields the number of its digest.
    for (const auto& digest : platform::digestAlgorithms)
        if (oid == digest.oid || (digest.rsaOid && oid == digest.rsaOid)) return digest.number;
    return HashNumber::unknown;
}

std::string CHash::getHashAlgoName(int algorithm) {
    if (algorithm == HashNumber::unknown) return "UKNOWN";  // misspelt for ever: callers know it so
    const auto known = platform::hashAlgByNumber(algorithm);
    return known ? platform::digestFacts(*known).plainName : "UNKNOWN";
}

std::optional<platform::HashAlg> CHash::forSigning(int number) {
    // Compares the enum value of id, not digest.number as getHashAlgo does: renumbering
    // platform::HashAlg would change what configured numbers mean.
    for (const auto& digest : platform::digestAlgorithms)
        if (digest.signs && static_cast<int>(digest.id) == number) return digest.id;
    return std::nullopt;
}

std::optional<platform::HashAlg> CHash::toHashAlg(std::string_view oid) {
    const auto named = platform::hashAlgByOid(oid);
    return named ? named : platform::hashAlgByNumber(getHashAlgo(oid));
}

}  // namespace CordelCrypto
