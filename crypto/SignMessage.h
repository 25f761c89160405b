#pragma once

#include "crypto/CertBlob.h"
#include "platform/Certificates.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace CordelCrypto {

struct SignOptions {
    int hashAlgorithm = 1;  // 0 SHA-1, 1 SHA-256, 2 SHA-384, 3 SHA-512, 4 RIPEMD-160, 5 MD5; others SHA-256
    std::optional<int64_t> signingTime = {};  // seconds since 1970 UTC; none: now
    bool enveloping = false;                  // the message carries its content
    std::span<const _ASN1_CERT_BLOB> chain = {};
};

// Makes CMS signatures, with a time stamp if wanted.
// CAdES level and time-stamp server are settings of the process: set them and sign under one lock.
class CSignMessage {
public:
    // Room that a time stamp may need in a signature.
    static constexpr size_t timestampRoom = 20'000;

    static constexpr int badPath = -1008;
    static constexpr int pathTooLong = -1007;
    static constexpr int samePath = -35;
    static constexpr int notReadable = -1012;
    static constexpr int emptyInput = -1025;
    static constexpr int notWritten = -36;
    static constexpr int notSigned = -24;
    static constexpr int noCertificate = -28;
    static constexpr int badChain = -56;     // one of its certificates can't be read
    static constexpr int unfitHash = -300;   // the key doesn't sign with this hash algorithm, or none
    static constexpr int noSignature = -94;  // to be time-stamped
    static constexpr int noRoom = -93;       // for the time stamp

    // 1: without signing time, as in PDF signatures; others: with it. Initially 2.
    static void setCAdES_Level(int level);
    // Empty: no time stamps on files. The proxy is for this server; without one that for all is taken.
    static void setTSUrl(std::string url, std::string proxy = {});

    // Results: 0, noCertificate, badChain, unfitHash, notSigned
    static int SignBlob(platform::ByteView data, const platform::Signer& signer, const SignOptions& options,
                        platform::Bytes& signature);
    // Over data that the caller has hashed, by hashOf(); the signature never carries them.
    static int SignDigest(platform::ByteView digest, const platform::Signer& signer,
                          const SignOptions& options, platform::Bytes& signature);
    // No signature over this data will be longer, its time stamp aside. Uses no key.
    static int SignBlobForLength(platform::ByteView data, const platform::Signer& signer,
                                 const SignOptions& options, size_t& length);

    // Give the signature a time stamp, if a server is set. Nothing is left of a failed output file.
    static int SignDetached(const char* inputPath, const char* outputPath, const platform::Signer& signer,
                            SignOptions options);
    static int SignEnveloped(const char* inputPath, const char* outputPath, const platform::Signer& signer,
                             SignOptions options);

    // Adds a time stamp for a signer. The message may grow to `room` octets; on an error it stays as it is.
    // Results: 0, noSignature, noRoom, or an error of CTimeStamp
    static int addTimestamp(platform::Bytes& message, size_t room, int hashAlgorithm, int signer = 0);

    // Messages over a bare hash are not made: emptyInput or notSigned.
    static int SignHash(platform::ByteView hash);
    // The bare PKCS#1 signature of a SHA-1 value, least significant octet first.
    static std::optional<platform::Bytes> SignHashRaw(platform::ByteView hash,
                                                      const platform::Signer& signer);

    static platform::HashAlg hashOf(const SignOptions& options);
    // By the numbers of SignOptions; empty for others.
    static platform::Bytes HashBlob(platform::ByteView data, int hashAlgorithm);
    // The messageDigest of the first signer, if it has one.
    static std::optional<platform::Bytes> GetHashValueFromPKCS7(platform::ByteView message);
};

}
