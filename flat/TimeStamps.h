#pragma once

#include <cstdint>
#include <string>

namespace api {

/// Fetches a time stamp for data. The token length holds the room on entry, 0 for that of cordelapi_room.
int timestampData(const unsigned char* data, uint32_t dataLength, const char* url, int hashAlgorithm,
                  unsigned char* token, uint32_t* tokenLength, unsigned char* response,
                  uint32_t* responseLength, const std::string& proxy = {});
/// The same for a finished digest.
int timestampHash(const unsigned char* hash, uint32_t hashLength, const char* url, int hashAlgorithm,
                  unsigned char* token, uint32_t* tokenLength);

}
