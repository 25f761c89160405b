/*
 * Checks a De-Mail file and hands its version, date and hashes back through the caller's pointers.
 * The variant without bounds forwards to the one with begin and end, which packs the outputs into
 * one structure for api::checkDeMail. Arguments without a use are accepted and dropped on the way.
 */
#include "api-ssl/cordelapissl.h"
#include "flat/DeMailCheck.h"

int checkDeMailWithInfosSSL(const char* path, int unused1, int unused2, const char* unused3, char* version,
                            bool* mustBeSigned, char* date, char* hashAlgorithm, unsigned char* bodyHash,
                            unsigned char* calculatedBodyHash, unsigned char* headerHash,
                            unsigned char* calculatedHeaderHash, uint32_t* hashLength, char* unused4,
                            int* certificateResult, const char* caFile, const char* caFolder) {
    // The caller named no range, which -1 for both begin and end passes on.
    return checkDeMailInBoxWithInfosSSL(path, -1, -1, unused1, unused2, unused3, version, mustBeSigned, date,
                                        hashAlgorithm, bodyHash, calculatedBodyHash, headerHash,
                                        calculatedHeaderHash, hashLength, unused4, certificateResult, caFile,
                                        caFolder);
}

// Who sealed the message is judged by its own signature alone: the authorities are not asked.
int checkDeMailInBoxWithInfosSSL(const char* path, int64_t begin, int64_t end, int, int, const char*,
                                 char* version, bool* mustBeSigned, char* date, char* hashAlgorithm,
                                 unsigned char* bodyHash, unsigned char* calculatedBodyHash,
                                 unsigned char* headerHash, unsigned char* calculatedHeaderHash,
                                 uint32_t* hashLength, char*, int* certificateResult, const char*,
                                 const char*) {
    // The braces fill by position. Four hash buffers in a row share one type, so swapping two
    // would still compile and mix up body and header hashes.
    return api::checkDeMail(path, begin, end,
                            {version, mustBeSigned, date, hashAlgorithm, bodyHash, calculatedBodyHash,
                             headerHash, calculatedHeaderHash, hashLength, certificateResult});
}
