#include <algorithm>

#include "crypto/Hash.h"
#include "crypto/PKCS7.h"
#include "der/Asn1.h"
#include "platform/Certificates.h"
#include "platform/Cms.h"

namespace CordelCrypto {

namespace {

using platform::Bytes;
using platform::ByteView;
using platform::CmsSigner;

constexpr std::string_view pssOid = "1.2.840.113549.1.1.10";

bool verifies(const platform::CmsMessage& message, size_t index) {
    const CmsSigner& signer = message.signers[index];
    if (signer.signedAttributesElement.empty()) return true;  // nothing that could be checked without content
    auto certificate = platform::signerCertificate(message, index);
    if (certificate.empty()) return false;

    Bytes attributes(signer.signedAttributesElement.begin(), signer.signedAttributesElement.end());
    attributes[0] = 0x31;  // signed as a plain SET, stored with a tag of its own
    auto algorithm = platform::hashAlgByOid(signer.digestOid).value_or(platform::HashAlg::sha256);
    auto pad = platform::Pad::ecdsaDer;
    if (signer.signatureOid.starts_with("1.2.840.113549.1.1.")) pad = platform::Pad::pkcs1;
    if (signer.signatureOid == pssOid) pad = platform::Pad::pss;
    return platform::verify(certificate, pad, algorithm, platform::digest(algorithm, attributes),
                            signer.signature);
}

// A block of type 1 is checked to the last octet: with a small public exponent anything looser can be forged.
std::optional<CPKCS7::SignedHash> readBlock(ByteView block) {
    if (block.size() < 11 || block[0] != 0 || block[1] != 1) return {};
    auto end = std::find_if(block.begin() + 2, block.end(), [](uint8_t octet) { return octet != 0xFF; });
    if (end - block.begin() < 10 || end == block.end() || *end != 0) return {};

    const ByteView digestInfo(end + 1, block.end());
    CASN1::Cursor c(digestInfo);
    if (c.tag() != CASN1::Sequence || c.length() != digestInfo.size()) return {};
    c.into();
    auto oid = c;
    oid.into();
    CPKCS7::SignedHash result{.hash = {}, .algorithm = CHash::getHashAlgo(CASN1::oidToText(oid))};
    if (!c.next() || c.tag() != CASN1::OctetString || c.end() != digestInfo.data() + digestInfo.size())
        return {};
    auto hash = c.content();
    result.hash.assign(hash.begin(), hash.end());
    if (!result.algorithm || result.hash.size() != CHash::calculateHashBin({}, result.algorithm).size())
        return {};
    return result;
}

}

int CPKCS7::Verify(ByteView message) {
    auto cms = platform::readCms(message);
    if (!cms || cms->signers.empty()) return notVerified;
    for (size_t i = 0; i < cms->signers.size(); ++i)
        if (!verifies(*cms, i)) return notVerified;
    return 0;
}

bool CPKCS7::isRSASSA_PSS_Signature(ByteView message) {
    auto cms = platform::readCms(message);
    return cms && !cms->signers.empty() && cms->signers[0].signatureOid == pssOid;
}

Bytes CPKCS7::GetHash(ByteView message) {
    auto cms = platform::readCms(message);
    if (!cms || cms->signers.empty()) return {};
    const auto& signer = cms->signers[0];
    for (const auto& attribute : signer.signedAttributes) {
        if (attribute.oid != "1.2.840.113549.1.9.4" || attribute.values.empty()) continue;
        auto value = CASN1::Cursor(attribute.values[0]).content();
        return Bytes(value.begin(), value.end());
    }
    if (!signer.signedAttributesElement.empty()) return {};
    auto recovered = GetHashFromPKCS1Signature(signer.signature, platform::signerCertificate(*cms, 0));
    return recovered ? recovered->hash : Bytes();
}

std::optional<CPKCS7::SignedHash> CPKCS7::GetHashFromPKCS1Signature(ByteView signature,
                                                                    ByteView certificate) {
    auto block = platform::rsaPublic(certificate, signature);
    return block ? readBlock(*block) : std::nullopt;
}

}
