#include "flat/TimeStamps.h"

#include "crypto/TimeStamp.h"
#include "flat/Border.h"

using CordelCrypto::CTimeStamp;

int GetTimestampRFC3161(const unsigned char* data, uint32_t dataLength, const char* url, int hashAlgorithm,
                        unsigned char* token, uint32_t* tokenLength, unsigned char* response,
                        uint32_t* responseLength) {
    return api::guarded("GetTimestampRFC3161", CTimeStamp::notSent, [&] {
        return api::timestampData(data, dataLength, url, hashAlgorithm, token, tokenLength, response,
                                  responseLength);
    });
}

int GetTimestampRFC3161FromHash(const unsigned char* hash, uint32_t hashLength, const char* url,
                                int hashAlgorithm, unsigned char* token, uint32_t* tokenLength) {
    return api::guarded("GetTimestampRFC3161FromHash", CTimeStamp::notSent, [&] {
        return api::timestampHash(hash, hashLength, url, hashAlgorithm, token, tokenLength);
    });
}
