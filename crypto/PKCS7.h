#pragma once

#include "platform/Bytes.h"

#include <cstdint>
#include <optional>

namespace CordelCrypto {

// Reads PKCS#7 (CMS) messages.
class CPKCS7 {
public:
    // Puts a time-stamp token into the unsigned attributes of a signer. False, and nothing changed, if the
    // message is no signature or has no such signer.
    static bool AddTimeStamp(platform::Bytes& message, platform::ByteView token, int signer = 0);

    // A time stamp by itself, and its TSTInfo.
    static bool IsTimestamp(platform::ByteView message);
    static std::optional<platform::Bytes> GetTimestampBlob(platform::ByteView message);
    static int64_t GetTimestampDateTime(platform::ByteView tstInfo);  // seconds since 1970; 0: unreadable
    static platform::Bytes GetTimestampHash(platform::ByteView tstInfo);
};

}
