#pragma once

#include <cstdint>

namespace api {

/// Where the findings about a De-Mail go, with the rooms of cordelapi_room. Only the texts are required.
struct DeMailFindings {
    char* version;
    bool* mustBeSigned;
    char* date;
    char* hashAlgorithm;
    unsigned char* bodyHash;
    unsigned char* calculatedBodyHash;
    unsigned char* headerHash;
    unsigned char* calculatedHeaderHash;
    uint32_t* hashLength;
    int* certificateResult;
};

/// Checks a message that is alone in its file (-1, -1) or stands between these places of a mailbox. 0, or the
/// findings as bits.
int checkDeMail(const char* path, int64_t begin, int64_t end, const DeMailFindings& findings);

}
