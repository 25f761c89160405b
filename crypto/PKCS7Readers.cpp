/*
 * Answers single questions about a PKCS#7 message. Given raw octets, a call parses them anew and
 * keeps nothing, so calls may come in any order. Certificates, signers, recipients and the like
 * all pass through items(), from which GetNum takes its count and GetCert its element, so an index
 * below the count fits the same list. Results are copies or plain values, since the parsed message
 * ends with the call.
 */
#include <algorithm>

#include "crypto/PKCS7.h"
#include "crypto/TimeConvert.h"
#include "der/Pkcs7.h"
#include "platform/Cms.h"

namespace CordelCrypto {

namespace {

using platform::Bytes;
using platform::ByteView;
using platform::CmsMessage;

// Callers have room for attribute certificates of this size among the signed attributes; longer ones are left
// out.
constexpr size_t longestSignedCertificate = 20'000;

// Writes each issuer and serial number as one SEQUENCE, in the order given. The issuer goes in as
// it is and so must be a whole element already, while the serial number is bare content that gets
// its INTEGER header here: an octet 05 becomes 02 01 05.
std::vector<Bytes> entries(const std::vector<platform::CmsIssuerSerial>& parties) {
    std::vector<Bytes> result;
    for (const auto& party : parties)
        result.push_back(CASN1::encodeElement(
            CASN1::Sequence, {party.issuer, CASN1::encodeElement(CASN1::Integer, {party.serial})}));
    return result;
}

// Takes the first value of every attribute with this OID, in stored order. An attribute without
// values is passed over, so values[0] exists. Repeated attributes give several entries, among
// which the caller chooses.
std::vector<ByteView> signedAttributes(const platform::CmsSigner& signer, std::string_view oid) {
    std::vector<ByteView> values;
    for (const auto& attribute : signer.signedAttributes)
        if (attribute.oid == oid && !attribute.values.empty()) values.push_back(attribute.values[0]);
    return values;
}

std::vector<Bytes> items(const CmsMessage& message, CPKCS7::Item item) {
    const auto copied = [](const std::vector<ByteView>& views) {
        std::vector<Bytes> result;
        for (ByteView view : views) result.emplace_back(view.begin(), view.end());
        return result;
    };
    switch (item) {
        case CPKCS7::Certificate:
            return copied(message.certificates);
        case CPKCS7::Crl:
            return copied(message.crls);
        case CPKCS7::Recipient:
            return entries(message.recipients);
        case CPKCS7::AttributeCertificate:
            return message.attributeCertificates;
        case CPKCS7::SignedAttributeCertificate: {
            if (message.signers.empty()) return {};
            auto values = signedAttributes(message.signers[0], "2.5.4.58");
            // Dropped before anything is counted or indexed, so GetNum and GetCert agree on what
            // is left. 19,999 octets stay, 20,000 go.
            std::erase_if(values, [](ByteView value) { return value.size() >= longestSignedCertificate; });
            return copied(values);
        }
        case CPKCS7::Signer:
            break;
    }
    std::vector<platform::CmsIssuerSerial> signers;
    for (const auto& signer : message.signers) signers.push_back(signer.id);
    return entries(signers);
}

}

int CPKCS7::GetNum(ByteView message, Item item) {
    const auto read = platform::readCms(message);
    return read ? static_cast<int>(items(*read, item).size()) : -1;
}

std::optional<Bytes> CPKCS7::GetCert(ByteView message, Item item, int index) {
    const auto read = platform::readCms(message);
    if (!read) return {};
    auto all = items(*read, item);
    if (index < 0 || index >= std::ssize(all)) return {};
    return std::move(all[static_cast<size_t>(index)]);
}

bool CPKCS7::CheckStruct(ByteView message) {
    return platform::readCms(message).has_value();
}

int CPKCS7::GetVersion(ByteView message) {
    const auto read = platform::readCms(message);
    return read ? read->version : -1;
}

std::optional<Bytes> CPKCS7::GetData(ByteView message) {
    const auto read = platform::readCms(message);
    if (!read) return {};
    return read->content ? Bytes(read->content->begin(), read->content->end()) : Bytes();
}

bool CPKCS7::isEnveloped(ByteView message) {
    const auto read = platform::readCms(message);
    return read && read->content && !read->content->empty();
}

std::optional<std::string> CPKCS7::GetHashAlgo(ByteView message, int signer) {
    const auto read = platform::readCms(message);
    if (!read) return {};
    const bool found = signer >= 0 && signer < std::ssize(read->signers);
    // An index without a signer gives an empty string, which keeps nullopt for an unreadable
    // message.
    return found ? read->signers[static_cast<size_t>(signer)].digestOid : "";
}

int64_t CPKCS7::GetSigningTime(ByteView message) {
    const auto read = platform::readCms(message);
    return read && !read->signers.empty() ? GetSigningTime(read->signers[0]) : 0;
}

int64_t CPKCS7::GetSigningTime(const platform::CmsSigner& signer) {
    const auto times = signedAttributes(signer, "1.2.840.113549.1.9.5");
    if (times.empty()) return 0;
    // If the attribute is there more than once, the last one counts.
    return CTimeConvert(CASN1::getDateTimeText(CASN1::Cursor(times.back()))).getTime();
}

std::optional<Bytes> CPKCS7::GetSignatureBlob(ByteView message, int signer, bool asStored) {
    const CAsn1_Pkcs7 read(message);
    const CAsn1_SignerInfo* info = signer < 0 ? nullptr : read.getSigner(static_cast<size_t>(signer));
    if (!info) return {};
    Bytes value = info->getPlainSignature();
    if (asStored) {
        const ByteView stored = info->getSignature();
        value.assign(stored.begin(), stored.end());
    }
    // No octets become nullopt, so a missing signer and a value without a plain form look the same
    // to callers.
    return value.empty() ? std::nullopt : std::optional(std::move(value));
}

}
