// What CMS (PKCS#7) messages hold.

#include "crypto/PKCS7.h"

#include <algorithm>

#include "flat/Border.h"
#include "platform/Files.h"

using api::view;
using CordelCrypto::CPKCS7;
using platform::Bytes;

namespace {

int deliver(const std::optional<Bytes>& bytes, unsigned char** item, uint32_t* itemLength, size_t room) {
    return bytes && item && api::copyBytes(*bytes, *item, itemLength, room) ? 0 : -1;
}

}

uint32_t PKCS7_GetVersion(const unsigned char* message, uint32_t length) {
    return static_cast<uint32_t>(CPKCS7::GetVersion(view(message, length)));
}

int PKCS7_GetCertNum(const unsigned char* message, uint32_t length) {
    return CPKCS7::GetNum(view(message, length), CPKCS7::Certificate);
}

int PKCS7_GetCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                  uint32_t* itemLength) {
    return deliver(CPKCS7::GetItem(view(message, length), CPKCS7::Certificate, index), item, itemLength,
                   length);
}

int PKCS7_GetAttrCertNum(const unsigned char* message, uint32_t length) {
    return CPKCS7::GetNum(view(message, length), CPKCS7::AttributeCertificate);
}

int PKCS7_GetAttrCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                      uint32_t* itemLength) {
    return deliver(CPKCS7::GetItem(view(message, length), CPKCS7::AttributeCertificate, index), item,
                   itemLength, length);
}

int PKCS7_GetCRLNum(const unsigned char* message, uint32_t length) {
    return CPKCS7::GetNum(view(message, length), CPKCS7::Crl);
}

int PKCS7_GetCRL(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                 uint32_t* itemLength) {
    return deliver(CPKCS7::GetItem(view(message, length), CPKCS7::Crl, index), item, itemLength, length);
}

int PKCS7_GetSignerCertNum(const unsigned char* message, uint32_t length) {
    return CPKCS7::GetNum(view(message, length), CPKCS7::Signer);
}

int PKCS7_GetSignerCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                        uint32_t* itemLength) {
    return deliver(CPKCS7::GetItem(view(message, length), CPKCS7::Signer, index), item, itemLength, length);
}

int PKCS7_GetCipherCertNum(const unsigned char* message, uint32_t length) {
    return CPKCS7::GetNum(view(message, length), CPKCS7::Recipient);
}

int PKCS7_GetCipherCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                        uint32_t* itemLength) {
    return deliver(CPKCS7::GetItem(view(message, length), CPKCS7::Recipient, index), item, itemLength,
                   cordelapi_room::recipient);
}

int PKCS7_GetSignedAttrCertNum(const unsigned char* message, uint32_t length) {
    return std::max(0, CPKCS7::GetNum(view(message, length), CPKCS7::SignedAttributeCertificate));
}

int PKCS7_GetSignedAttrCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                            uint32_t* itemLength) {
    return deliver(CPKCS7::GetItem(view(message, length), CPKCS7::SignedAttributeCertificate, index), item,
                   itemLength, length);
}

int PKCS7_GetData(const unsigned char* message, uint32_t length, unsigned char* data, uint32_t* dataLength) {
    if (!dataLength) return -1;
    const auto content = CPKCS7::GetData(view(message, length));
    *dataLength = content ? static_cast<uint32_t>(content->size()) : 0;
    if (!content) return -1;
    if (data) api::copyBytes(*content, data, dataLength, content->size());
    return 0;
}

const char* PKCS7_GetHashAlgo(const unsigned char* message, uint32_t length, int signer,
                              uint32_t* textLength) {
    thread_local std::string text;
    auto oid = CPKCS7::GetHashAlgo(view(message, length), signer);
    if (!oid || !textLength) return nullptr;
    text = std::move(*oid);
    *textLength = text.empty() ? 0 : static_cast<uint32_t>(text.size() + 1);
    return text.c_str();
}

const unsigned char* PKCS7_GetHashValue(const unsigned char* message, uint32_t length, uint32_t* hashLength) {
    thread_local Bytes hash;
    if (!hashLength) return nullptr;
    hash = CPKCS7::GetHash(view(message, length));
    *hashLength = static_cast<uint32_t>(hash.size());
    return hash.empty() ? nullptr : hash.data();
}

int64_t PKCS7_GetSigningTime(const unsigned char* message, uint32_t length) {
    return CPKCS7::GetSigningTime(view(message, length));
}

bool PKCS7_IsTimestamp(const unsigned char* message, uint32_t length) {
    return CPKCS7::IsTimestamp(view(message, length));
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
    auto file = platform::readFile(api::textOf(path));
    if (!file) return api::notReadable;
    return CPKCS7::isEnveloped(*file) ? 0 : noContent;
}

int PKCS7_isTimestampFile(const char* path) {
    auto file = platform::readFile(api::textOf(path));
    return file && CPKCS7::IsTimestamp(*file) ? 0 : -1;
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
