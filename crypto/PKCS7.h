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
    // 1, also for another message, which gives no TSTInfo; -1: unreadable
    static int GetTimestampBlob(platform::ByteView message, platform::Bytes& tstInfo);
    static int64_t GetTimestampDateTime(platform::ByteView tstInfo);  // seconds since 1970; 0: unreadable
    static platform::Bytes GetTimestampHash(platform::ByteView tstInfo);

    // --- PKCS7Signatures.cpp: what the signers signed

    static constexpr int notVerified = -22;
    // 0 when every signer's signature fits his signed attributes and his certificate in the message. Neither
    // the content nor the certificate is judged.
    static int Verify(platform::ByteView message);
    static bool isRSASSA_PSS_Signature(platform::ByteView message);  // the first signer's
    // The digest of the content that the first signer signed; empty when there is none.
    static platform::Bytes GetHash(platform::ByteView message);

    struct SignedHash {
        platform::Bytes hash;
        int algorithm = 0;  // 1 SHA-1, 2 RIPEMD-160, 3 MD5, 4 SHA-256, 5 SHA-384, 6 SHA-512
    };
    // From a bare RSA signature, opened with the key of this certificate.
    static std::optional<SignedHash> GetHashFromPKCS1Signature(platform::ByteView signature,
                                                               platform::ByteView certificate);
};

}
