// Reads parts out of CMS messages and verifies them, under names that start with ssl. The macro
// has to stand before the include, whose definitions take their prefix from it. The functions
// written out here go to CPKCS7 for content and signer certificates, and to CPKCS7SSL for signing
// time and verification.
#define FLAVOUR(Name) ssl##Name
#include "api-ssl/cordelapissl.h"

#include "flat/Pkcs7Fields.inc"

#include "crypto-ssl/PKCS7SSL.h"

int sslPKCS7_GetSignerCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                           uint32_t* itemLength) {
    constexpr int notFound = -22;
    return api::guarded(__func__, notFound, [&] {
        const Bytes signer = CPKCS7::GetSignerCertEx(view(message, length), index);
        // A certificate taken from the message can't be longer than the message, so its length
        // serves as the room.
        return !signer.empty() && item && api::copyBytes(signer, *item, itemLength, length) ? 0 : notFound;
    });
}

int sslPKCS7_GetData(const unsigned char* message, uint32_t length, unsigned char* data,
                     uint32_t* dataLength) {
    return api::guarded(__func__, -1, [&] {
        auto content = CPKCS7::GetData(view(message, length));
        // Empty content counts as none, so copyContent treats both alike.
        if (content && content->empty()) content.reset();
        return copyContent(content, data, dataLength);
    });
}

int64_t sslPKCS7_GetSigningTime(const unsigned char* message, uint32_t length, bool* fromTimestamp) {
    // Receives the flag when the caller passes no pointer for it.
    bool unused = false;
    return api::guarded(__func__, 0, [&] {
        return CordelCryptoSSL::CPKCS7SSL::GetSigningTime(view(message, length),
                                                          fromTimestamp ? *fromTimestamp : unused);
    });
}

int sslCMS_Verify(const unsigned char* message, uint32_t length, const unsigned char* data,
                  uint32_t dataLength) {
    using CordelCryptoSSL::CPKCS7SSL;
    return api::guarded(__func__, CPKCS7SSL::notVerified, [&] {
        return CPKCS7SSL::VerifyCMS(view(message, length), view(data, dataLength), false);
    });
}
