#define FLAVOUR(Name) Name

#include "flat/Pkcs7Fields.inc"

#include "platform/Files.h"

ITEM(PKCS7_GetSignerCert, CPKCS7::Signer)
COUNT(PKCS7_GetCipherCertNum, CPKCS7::Recipient)

int PKCS7_GetCipherCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                        uint32_t* itemLength) {
    return copyItem(__func__, message, length, CPKCS7::Recipient, index, item, itemLength,
                    cordelapi_room::recipient);
}

int PKCS7_GetData(const unsigned char* message, uint32_t length, unsigned char* data, uint32_t* dataLength) {
    return api::guarded(
        __func__, -1, [&] { return copyContent(CPKCS7::GetData(view(message, length)), data, dataLength); });
}

int64_t PKCS7_GetSigningTime(const unsigned char* message, uint32_t length) {
    return api::guarded(__func__, 0, [&] { return CPKCS7::GetSigningTime(view(message, length)); });
}

int PKCS7_GetTimestampBlob(const unsigned char* message, uint32_t length, unsigned char** item,
                           uint32_t* itemLength) {
    return api::guarded(__func__, -1, [&] {
        Bytes tstInfo;
        if (!item || !itemLength) return -1;
        const int result = CPKCS7::GetTimestampBlob(view(message, length), tstInfo);
        return tstInfo.empty() || api::copyBytes(tstInfo, *item, itemLength, length) ? result : -1;
    });
}

int64_t PKCS7_GetTimestampDateTime(const unsigned char* tstInfo, uint32_t length) {
    return api::guarded(__func__, 0, [&] { return CPKCS7::GetTimestampDateTime(view(tstInfo, length)); });
}

const unsigned char* PKCS7_GetTimestampHashValue(const unsigned char* tstInfo, uint32_t length,
                                                 uint32_t* hashLength) {
    return keepHash(__func__, hashLength, [&] { return CPKCS7::GetTimestampHash(view(tstInfo, length)); });
}

bool PKCS7_IsRSASSA_PSS_Signature(const unsigned char* message, uint32_t length) {
    return api::guarded(__func__, false,
                        [&] { return CPKCS7::isRSASSA_PSS_Signature(view(message, length)); });
}

int PKCS7_Verify(const unsigned char* message, uint32_t length) {
    return api::guarded(__func__, CPKCS7::notVerified, [&] { return CPKCS7::Verify(view(message, length)); });
}

int PKCS7_isPkcs7mFile(const char* path) {
    constexpr int noContent = -22;
    return api::guarded("PKCS7_isPkcs7mFile", api::notReadable, [&] {
        const auto message = platform::readFile(api::textOf(path));
        if (!message) return api::notReadable;
        return CPKCS7::isEnveloped(*message) ? 0 : noContent;
    });
}

int PKCS7_isTimestampFile(const char* path) {
    return api::guarded("PKCS7_isTimestampFile", -1, [&] {
        const auto message = platform::readFile(api::textOf(path));
        return message && CPKCS7::IsTimestamp(*message) ? 0 : -1;
    });
}

const unsigned char* GetHashFromPKCS1Signature(const unsigned char* signature, uint32_t signatureLength,
                                               const unsigned char* certificate, uint32_t certificateLength,
                                               uint32_t* hashLength, int* hashAlgorithm) {
    return keepHash(__func__, hashLength, [&] {
        auto recovered = CPKCS7::GetHashFromPKCS1Signature(view(signature, signatureLength),
                                                           view(certificate, certificateLength));
        if (!recovered || !hashAlgorithm) return Bytes();
        *hashAlgorithm = recovered->algorithm;
        return std::move(recovered->hash);
    });
}
