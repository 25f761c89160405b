/*
 * Fetches a time stamp token for data or for a finished digest and copies it into the caller's
 * buffers. Both entry points check their arguments and meet in fetch, which sends the request and
 * then returns the stamp's own error or copies out the results.
 */
#include "flat/TimeStamps.h"

#include "crypto/TimeStamp.h"
#include "flat/Border.h"

using api::logger;

namespace {

constexpr int missingArgument = -95;
constexpr int tooLong = -93;

int fetch(platform::ByteView digest, const char* url, int hashAlgorithm, unsigned char* token,
          uint32_t* tokenLength, unsigned char* response, uint32_t* responseLength,
          const std::string& proxy = {}) {
    CordelCrypto::CTimeStamp stamp(url, digest, hashAlgorithm, proxy);
    stamp.sendRequest();
    if (stamp.getError()) return stamp.getError();

    // The response is wanted only when buffer and length are both given. It goes first, so one
    // that is too long ends the call before the token is copied.
    if (response && responseLength &&
        !api::copyBytes(stamp.getResponse(), response, responseLength, cordelapi_room::timestampResponse))
        return tooLong;
    // The length is read as room before copyBytes gets the pointer: 4000 allows 4000 bytes, 0
    // means the default.
    const size_t room = *tokenLength ? *tokenLength : cordelapi_room::timestampToken;
    if (api::copyBytes(stamp.getTimeStamp(), token, tokenLength, room)) return 0;
    logger.debug("time stamp too long (", stamp.getTimeStamp().size(), ")");
    return tooLong;
}

}

int api::timestampData(const unsigned char* data, uint32_t dataLength, const char* url, int hashAlgorithm,
                       unsigned char* token, uint32_t* tokenLength, unsigned char* response,
                       uint32_t* responseLength, const std::string& proxy) {
    if (!data || !dataLength || !url || !token || !tokenLength) return missingArgument;
    auto digest = CordelCrypto::CSignMessage::HashBlob({data, dataLength}, hashAlgorithm);
    // Without a digest no request is sent.
    if (digest.empty()) return missingArgument;
    return fetch(digest, url, hashAlgorithm, token, tokenLength, response, responseLength, proxy);
}

int api::timestampHash(const unsigned char* hash, uint32_t hashLength, const char* url, int hashAlgorithm,
                       unsigned char* token, uint32_t* tokenLength) {
    if (!hash || !hashLength || !url || !token || !tokenLength) return missingArgument;
    return fetch({hash, hashLength}, url, hashAlgorithm, token, tokenLength, nullptr, nullptr);
}
