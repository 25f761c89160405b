#pragma once

#include "crypto/PKCS7.h"

namespace CordelCryptoSSL {

// Reads messages as the other library does, and judges them together with their content.
class CPKCS7SSL : public CordelCrypto::CPKCS7 {
public:
    // 0 when all signatures verify over the content that the message carries; else notVerified.
    static int Verify(platform::ByteView message);
    // The same over this content; with none over the message's own. Some signers sign the content in place of
    // their signed attributes: `orContentAlone` accepts that, but the attributes are worth nothing then.
    static int VerifyCMS(platform::ByteView message, platform::ByteView content, bool orContentAlone);

    // Of the first signer: when his signature was time-stamped, as far as the authorities that were taken in
    // vouch for that (see CCertInfo), else what he says himself. Seconds since 1970; 0: neither.
    static int64_t GetSigningTime(platform::ByteView message, bool& fromTimestamp);
};

}
