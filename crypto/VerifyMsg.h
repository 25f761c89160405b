#pragma once

#include "crypto/PKCS7.h"
#include "platform/Bytes.h"
#include "platform/Time.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {
struct CmsMessage;
}

namespace CordelCrypto {

// Judges signatures and time stamps together with the certificates behind them.
//
// A result is 0 when none of the chosen checks found anything, else 0x80000000 with the findings of all of
// them, or `unreadable`. Revoked later and no responder are warnings when they stand alone.
class CVerifyMsg {
public:
    enum Finding : uint32_t {
        badSignature = 0x1,  // or a signature over something else, or no signer's certificate
        unfitSigner = 0x2,   // the certificate has its chain, but is for something else
        revoked = 0x4,       // before the signature was made
        undetermined = 0x80,
        noOcspAnswer = 0x200,
        badOcspAnswer = 0x400,
        unknownToOcsp = 0x800,
        badCertificateSignature = 0x2000,
        signerNotValid = 0x4000,  // when the signature was made
        issuerNotValid = 0x8000,
        issuerMissing = 0x10000,
        revokedLater = 0x40000,
        noResponder = 0x80000,
        noImprint = 0x100000,  // the time stamp says nothing
        otherData = 0x200000   // the time stamp is for other data
    };
    static constexpr int unreadable = -119;  // or a signature that doesn't fit its own message

    enum Check : uint32_t { integrity = 1, chain = 4, validity = 8, revocation = 0x10 };

    enum Source : uint32_t {
        storedLists = 1,
        distributionPoints = 2,  // of the certificates; not together with ocsp
        listFolder = 4,
        ocsp = 8,
        listFromLdap = 0x10,
        listFromHttp = 0x20
    };

    struct Options {
        uint32_t checks = integrity;  // Check; integrity alone doesn't look at certificates
        uint32_t sources = 0;         // Source
        std::string location = {};    // folder, address, or responder if not the certificate's own
        std::optional<platform::FileTime> signingTime = {};  // none: what the signature says, else now
        bool chainModel = false;  // an issuer must have been valid when it issued, not at the signing time
    };

    // A message beside its content, or without `content` one that carries it. The result is the worst of all
    // its signers.
    static int CheckSignDetached(platform::ByteView message, std::optional<platform::ByteView> content,
                                 const Options& options);
    // The same for content that the caller hashes; a null function: the message carries it.
    static int CheckSignHash(platform::ByteView message, const CPKCS7::Digests& digestOf,
                             const Options& options);
    // A bare PKCS#1 signature. Without a signing time the periods of validity are not checked.
    static int CheckSignPKCS1Detached(platform::ByteView certificate, platform::ByteView signature,
                                      platform::ByteView content, const Options& options);
    static int CheckSignPKCS1Hash(platform::ByteView certificate, platform::ByteView signature,
                                  const CPKCS7::Digests& digestOf, const Options& options);
    // A time-stamp token, which is always compared with its data.
    static int CheckTSR(platform::ByteView token, const CPKCS7::Digests& digestOf, const Options& options);

    // Whether this person is the certificate's: the name (UTF-8 or Windows-1252) is part of the subject, or
    // made of its given name and surname.
    static bool IsNameEqualToCN(platform::ByteView certificate, std::string_view name);

protected:
    static int resultOf(uint32_t findings) { return static_cast<int>(findings ? 0x80000000 | findings : 0); }
    // The worst that is found about any signer, at this time or else at that of his signature.
    using Verdict = std::function<int(platform::ByteView signer, platform::FileTime when)>;
    static int JudgeSigners(const platform::CmsMessage& message, std::optional<platform::FileTime> when,
                            const Verdict& judge);

private:
    // What the token itself says; nothing if it doesn't.
    static std::optional<platform::FileTime> ExtractSigningTimeFromTS(platform::ByteView token);
    static bool IsTimeStamp(platform::ByteView message);

    static int Judge(bool fits, platform::ByteView signer, std::optional<platform::FileTime> when,
                     const Options& options, bool isTimeStamp = false);
    // The signer's certificate first.
    static uint32_t CheckRevocation(const std::vector<platform::Bytes>& chain, platform::FileTime when,
                                    const Options& options);
};

}
