#pragma once

#include "platform/Algorithms.h"
#include "platform/Bytes.h"
#include "platform/Certificates.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace platform {
struct CmsMessage;
struct CmsSigner;
}

namespace CordelCrypto {

// Reads PKCS#7 (CMS) messages. Signers, certificates and the like count from 0.
class CPKCS7 {
public:
    // --- PKCS7Readers.cpp: what a message holds

    enum Item {
        Certificate,
        Crl,
        Signer,     // the DER of his IssuerAndSerialNumber, for CCertInfo::S_getIssuerName and S_getSerial
        Recipient,  // the same
        AttributeCertificate,
        SignedAttributeCertificate  // among the signed attributes of the first signer
    };
    static int GetNum(platform::ByteView message, Item item);  // -1: unreadable
    static std::optional<platform::Bytes> GetCert(platform::ByteView message, Item item, int index);

    static bool CheckStruct(platform::ByteView message);
    static int GetVersion(platform::ByteView message);  // -1: unreadable
    // Empty for a detached signature, nothing for an unreadable message.
    static std::optional<platform::Bytes> GetData(platform::ByteView message);
    static bool isEnveloped(platform::ByteView message);  // a signature with its content in it
    static std::optional<std::string> GetHashAlgo(platform::ByteView message, int signer);  // OID
    // Seconds since 1970; 0: none is named. Of a message its first signer's.
    static int64_t GetSigningTime(platform::ByteView message);
    static int64_t GetSigningTime(const platform::CmsSigner& signer);
    // An ECDSA value in DER as it is stored, or its two numbers side by side, which only 256-bit curves give.
    static std::optional<platform::Bytes> GetSignatureBlob(platform::ByteView message, int signer,
                                                           bool asStored);

    // --- PKCS7Timestamp.cpp

    // Puts a time-stamp token into the unsigned attributes of a signer. False, and nothing changed, if the
    // message is no signature or has no such signer.
    static bool AddTimeStamp(platform::Bytes& message, platform::ByteView token, int signer = 0);

    // The token with which the first signer's signature was time-stamped; empty without one.
    static platform::Bytes GetEmbeddedTimestamp(platform::ByteView message);
    // The token in a server's response; a file may also hold the token alone. Empty for anything else.
    static platform::ByteView FindTimestamp(platform::ByteView response);
    // A time stamp by itself, and its TSTInfo.
    static bool IsTimestamp(platform::ByteView message);
    // 1, also for another message, which gives no TSTInfo; -1: unreadable
    static int GetTimestampBlob(platform::ByteView message, platform::Bytes& tstInfo);
    static int64_t GetTimestampDateTime(platform::ByteView tstInfo);  // seconds since 1970; 0: unreadable
    static platform::Bytes GetTimestampHash(platform::ByteView tstInfo);
    // The time of a token that verifies by a certificate for time stamps, else 0: anybody can write another
    // one. Whether its maker is trusted is another question.
    static int64_t GetVerifiedTime(const platform::CmsMessage& token);
    // The same for a token that must be for this signature.
    static int64_t GetStampedTime(platform::ByteView token, platform::ByteView signature);
    // The earliest such time by a trusted maker; 0 without one.
    static int64_t GetStampedTime(
        const platform::CmsSigner& signer,
        const std::function<bool(platform::ByteView token, platform::FileTime)>& isTrusted);

    // --- PKCS7Signatures.cpp: what the signers signed

    static constexpr int notVerified = -22;
    // 0 when every signer's signature fits his signed attributes and his certificate in the message. Neither
    // the content nor the certificate is judged.
    static int Verify(platform::ByteView message);
    static int Verify(const platform::CmsMessage& message);
    // Whether this is the content that every signer signed, if his signature verifies. The content may also
    // come as its digests, of which no octets mean that there is none.
    using Digests = std::function<platform::Bytes(platform::HashAlg)>;
    static bool FitsContent(const platform::CmsMessage& message, const Digests& digestOf);
    static bool FitsContent(const platform::CmsMessage& message, platform::ByteView content);
    // Both in one: all signatures verify, and they are for this content.
    static bool VerifyContent(const platform::CmsMessage& message, const Digests& digestOf);
    static bool isRSASSA_PSS_Signature(platform::ByteView message);  // the first signer's
    // The digest of the content that the first signer signed; empty when there is none.
    static platform::Bytes GetHash(platform::ByteView message);
    static platform::Bytes GetHash(const platform::CmsMessage& message);
    // Opens the signature of a signer with his key; empty when no digest comes out of it.
    static platform::Bytes GetHashFromSignature(platform::ByteView message, int signer);

    struct SignedHash {
        platform::Bytes hash;
        int algorithm = HashNumber::unknown;
    };
    // From a bare RSA signature, opened with the key of this certificate.
    static std::optional<SignedHash> GetHashFromPKCS1Signature(platform::ByteView signature,
                                                               platform::ByteView certificate);
    // The same number for a signature that is open already; 0 for what is no whole block.
    static int GetHashAlgoPkcs1(platform::ByteView block);

    // --- PKCS7Signers.cpp: who signed

    // Everybody once, however often he signed: none of his signatures can be worse than the first and the
    // last.
    struct SignedBy {
        platform::ByteView certificate;  // empty when the message doesn't hold it
        platform::FileTime first, last;
    };
    static std::vector<SignedBy> GetSigners(
        const platform::CmsMessage& message,
        const std::function<platform::FileTime(const platform::CmsSigner&)>& timeOf);
    // The signer's certificate among those of the message; empty when it is not there.
    static platform::Bytes GetSignerCertEx(platform::ByteView message, int signer);
    static platform::Bytes GetSignerRSAKey(platform::ByteView message, int signer);  // see getPublicKey
    // Octets of a plain signature by his key; -1 without his certificate.
    static int GetSignerRSAKeySize(platform::ByteView message, int signer);
    // The first certificate in the stores "ROOT" and "CA" that belongs to this name.
    static std::optional<platform::Bytes> FindCert(platform::ByteView subject);
    // The certificates above the first signer in the stores "ROOT" and "CA"; his own may be missing.
    static int GetCertChainSize(platform::ByteView message);
    // Whether the first certificate of the message says that it is a qualified one.
    static bool FindQualifiedSC(platform::ByteView message);
};

}
