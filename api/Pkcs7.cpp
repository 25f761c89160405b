#define FLAVOUR(Name) Name
#include "flat/Pkcs7Fields.inc"

#include "platform/Files.h"

int PKCS7_GetCipherCertNum(const unsigned char* message, uint32_t length) {
    return CPKCS7::GetNum(view(message, length), CPKCS7::Recipient);
}

int PKCS7_GetCipherCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                        uint32_t* itemLength) {
    return deliver(CPKCS7::GetItem(view(message, length), CPKCS7::Recipient, index), item, itemLength,
                   cordelapi_room::recipient);
}

int64_t PKCS7_GetSigningTime(const unsigned char* message, uint32_t length) {
    return CPKCS7::GetSigningTime(view(message, length));
}

int PKCS7_GetTimestampBlob(const unsigned char* message, uint32_t length, unsigned char** item,
                           uint32_t* itemLength) {
    Bytes tstInfo;
    if (!item || !itemLength) return -1;
    const int result = CPKCS7::GetTimestampBlob(view(message, length), tstInfo);
    if (!tstInfo.empty() && deliver(tstInfo, item, itemLength, length) != 0) return -1;
    return result;
}

int64_t PKCS7_GetTimestampDateTime(const unsigned char* tstInfo, uint32_t length) {
    return CPKCS7::GetTimestampDateTime(view(tstInfo, length));
}

const unsigned char* PKCS7_GetTimestampHashValue(const unsigned char* tstInfo, uint32_t length,
                                                 uint32_t* hashLength) {
    thread_local Bytes hash;
    if (!hashLength) return nullptr;
    hash = CPKCS7::GetTimestampHash(view(tstInfo, length));
    *hashLength = static_cast<uint32_t>(hash.size());
    return hash.empty() ? nullptr : hash.data();
}

bool PKCS7_IsRSASSA_PSS_Signature(const unsigned char* message, uint32_t length) {
    return CPKCS7::isRSASSA_PSS_Signature(view(message, length));
}

int PKCS7_Verify(const unsigned char* message, uint32_t length) {
    return CPKCS7::Verify(view(message, length));
}

int PKCS7_isPkcs7mFile(const char* path) {
    constexpr int noContent = -22;
    if (!platform::isReadable(api::textOf(path))) return api::notReadable;
    return CPKCS7::isEnveloped(platform::MappedFile(api::textOf(path)).view()) ? 0 : noContent;
}

int PKCS7_isTimestampFile(const char* path) {
    return CPKCS7::IsTimestamp(platform::MappedFile(api::textOf(path)).view()) ? 0 : -1;
}

const unsigned char* GetHashFromPKCS1Signature(const unsigned char* signature, uint32_t signatureLength,
                                               const unsigned char* certificate, uint32_t certificateLength,
                                               uint32_t* hashLength, int* hashAlgorithm) {
    thread_local Bytes hash;
    auto recovered = CPKCS7::GetHashFromPKCS1Signature(view(signature, signatureLength),
                                                       view(certificate, certificateLength));
    if (!recovered || !hashLength || !hashAlgorithm) return nullptr;
    hash = std::move(recovered->hash);
    *hashLength = static_cast<uint32_t>(hash.size());
    *hashAlgorithm = recovered->algorithm;
    return hash.data();
}
