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
    constexpr int numbers[] = {sha1, sha256, sha384, sha512, md5, ripemd160};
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
    static constexpr std::pair<std::string_view, int> algorithms[] = {
        {"1.2.840.113549.1.1.5", HashNumber::sha1},     {"1.2.840.113549.1.1.11", HashNumber::sha256},
        {"1.2.840.113549.1.1.12", HashNumber::sha384},  {"1.2.840.113549.1.1.13", HashNumber::sha512},
        {"1.3.36.3.3.1.2", HashNumber::ripemd160},      {"1.2.840.113549.2.5", HashNumber::md5},
        {"1.2.840.113549.1.1.4", HashNumber::md5},      {"1.3.14.3.2.26", HashNumber::sha1},
        {"2.16.840.1.101.3.4.2.1", HashNumber::sha256}, {"2.16.840.1.101.3.4.2.2", HashNumber::sha384},
        {"2.16.840.1.101.3.4.2.3", HashNumber::sha512}, {"1.3.36.3.2.1", HashNumber::ripemd160}};
    for (const auto& [dotted, number] : algorithms)
        if (dotted == oid) return number;
    return 0;
}

std::string CHash::getHashAlgoName(int algorithm) {
    // The first name is misspelt for ever: callers know it so.
    constexpr const char* names[] = {"UKNOWN", "SHA1", "RIPEMD160", "MD5", "SHA256", "SHA384", "SHA512"};
    return algorithm >= 0 && algorithm < std::ssize(names) ? names[algorithm] : "UNKNOWN";
}

std::optional<platform::HashAlg> CHash::forSigning(int number) {
    if (number < 0 || number > static_cast<int>(platform::HashAlg::md5)) return std::nullopt;
    return static_cast<platform::HashAlg>(number);
}

std::optional<platform::HashAlg> CHash::toHashAlg(int algorithm) {
    using enum platform::HashAlg;
    constexpr platform::HashAlg algorithms[] = {sha1, ripemd160, md5, sha256, sha384, sha512};
    if (algorithm < HashNumber::sha1 || algorithm > HashNumber::sha512) return std::nullopt;
    return algorithms[algorithm - HashNumber::sha1];
}

std::optional<platform::HashAlg> CHash::toHashAlg(std::string_view oid) {
    const auto named = platform::hashAlgByOid(oid);
    return named ? named : toHashAlg(getHashAlgo(oid));
}

}  // namespace CordelCrypto
