// What CMS (PKCS#7) messages hold.

#include "crypto/PKCS7.h"
#include "api/Settings.h"
#include "crypto/TimeConvert.h"
#include "der/Asn1.h"
#include "platform/Cms.h"
#include "platform/Files.h"

using api::view;
using CordelCrypto::CPKCS7;
using platform::Bytes;
using platform::ByteView;
using platform::CmsMessage;

namespace {

template <class List>
int count(const unsigned char* message, uint32_t length, List CmsMessage::*list) {
    auto cms = platform::readCms(view(message, length));
    return cms ? static_cast<int>(((*cms).*list).size()) : -1;
}

int deliver(ByteView bytes, unsigned char** item, uint32_t* itemLength, size_t room) {
    return item && api::copyBytes(bytes, *item, itemLength, room) ? 0 : -1;
}

template <class List>
int deliver(const unsigned char* message, uint32_t length, List CmsMessage::*list, int index,
            unsigned char** item, uint32_t* itemLength) {
    auto cms = platform::readCms(view(message, length));
    if (!cms || index < 0 || index >= std::ssize((*cms).*list)) return -1;
    return deliver(((*cms).*list)[static_cast<size_t>(index)], item, itemLength, length);
}

// Signers and recipients are named by their certificate's issuer and serial number.
Bytes entry(const platform::CmsIssuerSerial& id) {
    auto serial = CASN1::encodeElement(CASN1::Integer, {id.serial});
    return CASN1::encodeElement(0x30, {id.issuer, serial});
}

std::vector<ByteView> signedAttributes(const CmsMessage& cms, std::string_view oid) {
    std::vector<ByteView> values;
    if (cms.signers.empty()) return values;
    for (const auto& attribute : cms.signers[0].signedAttributes)
        if (attribute.oid == oid && !attribute.values.empty()) values.push_back(attribute.values[0]);
    return values;
}
constexpr std::string_view attributeCertificateOid = "2.5.4.58";
constexpr std::string_view signingTimeOid = "1.2.840.113549.1.9.5";

}

uint32_t PKCS7_GetVersion(const unsigned char* message, uint32_t length) {
    auto cms = platform::readCms(view(message, length));
    return cms ? static_cast<uint32_t>(cms->version) : 0xFFFFFFFF;
}

int PKCS7_GetCertNum(const unsigned char* message, uint32_t length) {
    return count(message, length, &CmsMessage::certificates);
}

int PKCS7_GetCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                  uint32_t* itemLength) {
    return deliver(message, length, &CmsMessage::certificates, index, item, itemLength);
}

int PKCS7_GetAttrCertNum(const unsigned char* message, uint32_t length) {
    return count(message, length, &CmsMessage::attributeCertificates);
}

int PKCS7_GetAttrCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                      uint32_t* itemLength) {
    return deliver(message, length, &CmsMessage::attributeCertificates, index, item, itemLength);
}

int PKCS7_GetCRLNum(const unsigned char* message, uint32_t length) {
    return count(message, length, &CmsMessage::crls);
}

int PKCS7_GetCRL(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                 uint32_t* itemLength) {
    return deliver(message, length, &CmsMessage::crls, index, item, itemLength);
}

int PKCS7_GetSignerCertNum(const unsigned char* message, uint32_t length) {
    return count(message, length, &CmsMessage::signers);
}

int PKCS7_GetSignerCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                        uint32_t* itemLength) {
    auto cms = platform::readCms(view(message, length));
    if (!cms || index < 0 || index >= std::ssize(cms->signers)) return -1;
    return deliver(entry(cms->signers[static_cast<size_t>(index)].id), item, itemLength, length);
}

int PKCS7_GetCipherCertNum(const unsigned char* message, uint32_t length) {
    return count(message, length, &CmsMessage::recipients);
}

int PKCS7_GetCipherCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                        uint32_t* itemLength) {
    auto cms = platform::readCms(view(message, length));
    if (!cms || index < 0 || index >= std::ssize(cms->recipients)) return -1;
    return deliver(entry(cms->recipients[static_cast<size_t>(index)]), item, itemLength,
                   cordelapi_room::recipient);
}

int PKCS7_GetSignedAttrCertNum(const unsigned char* message, uint32_t length) {
    auto cms = platform::readCms(view(message, length));
    return cms ? static_cast<int>(signedAttributes(*cms, attributeCertificateOid).size()) : 0;
}

int PKCS7_GetSignedAttrCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                            uint32_t* itemLength) {
    auto cms = platform::readCms(view(message, length));
    if (!cms) return -1;
    auto values = signedAttributes(*cms, attributeCertificateOid);
    if (index < 0 || index >= std::ssize(values)) return -1;
    return deliver(values[static_cast<size_t>(index)], item, itemLength, length);
}

int PKCS7_GetData(const unsigned char* message, uint32_t length, unsigned char* data, uint32_t* dataLength) {
    if (!dataLength) return -1;
    auto cms = platform::readCms(view(message, length));
    *dataLength = cms && cms->content ? static_cast<uint32_t>(cms->content->size()) : 0;
    if (!cms) return -1;
    if (data && cms->content) api::copyBytes(*cms->content, data, dataLength, *dataLength);
    return 0;
}

const char* PKCS7_GetHashAlgo(const unsigned char* message, uint32_t length, int signer,
                              uint32_t* textLength) {
    thread_local std::string oid;
    auto cms = platform::readCms(view(message, length));
    if (!cms || !textLength) return nullptr;
    const bool found = signer >= 0 && signer < std::ssize(cms->signers);
    oid = found ? cms->signers[static_cast<size_t>(signer)].digestOid : "";
    *textLength = found ? static_cast<uint32_t>(oid.size() + 1) : 0;
    return oid.c_str();
}

const unsigned char* PKCS7_GetHashValue(const unsigned char* message, uint32_t length, uint32_t* hashLength) {
    thread_local Bytes hash;
    if (!hashLength) return nullptr;
    hash = CPKCS7::GetHash(view(message, length));
    *hashLength = static_cast<uint32_t>(hash.size());
    return hash.empty() ? nullptr : hash.data();
}

int64_t PKCS7_GetSigningTime(const unsigned char* message, uint32_t length) {
    auto cms = platform::readCms(view(message, length));
    if (!cms) return 0;
    auto times = signedAttributes(*cms, signingTimeOid);
    if (times.empty()) return 0;
    return CordelCrypto::CTimeConvert(CASN1::getDateTimeText(CASN1::Cursor(times.back()))).getTime();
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
    constexpr int notReadable = -1012;
    constexpr int noContent = -22;
    auto file = platform::readFile(api::textOf(path));
    if (!file) return notReadable;
    auto cms = platform::readCms(*file);
    return cms && cms->content && !cms->content->empty() ? 0 : noContent;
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
