#include <algorithm>
#include <cstdlib>
#include <map>

#include "crypto/CertInfo.h"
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

constexpr std::string_view contentType = "1.2.840.113549.1.9.3";
constexpr std::string_view messageDigest = "1.2.840.113549.1.9.4";

// Identifiers name the digest as well, or the key alone: what the key can do says the rest.
platform::Pad padOf(const CmsSigner& signer, const platform::PublicKey& key) {
    if (signer.signatureOid.starts_with("0.4.0.127.0.7.1.1.4.1.")) return platform::Pad::ecdsa;
    if (!key.isRsa()) return platform::Pad::ecdsaDer;
    return signer.signatureOid == platform::rsaPssOid ? platform::Pad::pss : platform::Pad::pkcs1;
}

bool hasSigned(const CmsSigner& signer, const platform::PublicKey& key, platform::HashAlg hash,
               ByteView digest) {
    return key.verify(padOf(signer, key), hash, digest, signer.signature,
                      platform::hashAlgByOid(signer.maskDigestOid));
}

// An element with definite lengths, which a message may do without. All of it counts, or attributes could be
// hidden from who reads them.
Bytes withLengths(const CASN1::Cursor& element, int depth = 0) {
    constexpr int deepest = 40;
    const ByteView whole = element.element(), content = element.content();
    const bool isOpen = content.data() + content.size() != whole.data() + whole.size();
    Bytes parts;
    size_t size = 0;
    if (element.identifier() & 0x20 && depth < deepest) {
        for (CASN1::Cursor part(content); part && part.data() == content.data() + size; part.next()) {
            size += part.length();
            const Bytes written = withLengths(part, depth + 1);
            parts.insert(parts.end(), written.begin(), written.end());
        }
    }
    if (size < content.size()) parts.assign(content.begin(), content.end());
    if (element && !isOpen && std::ranges::equal(parts, content)) return {whole.begin(), whole.end()};
    return CASN1::encodeElement(element.identifier(), {parts});
}

// A signer who says nothing about the type has signed plain data: whoever got a document signed could name it
// something else afterwards.
bool isTypeSigned(const platform::CmsMessage& message, const CmsSigner& signer) {
    constexpr std::string_view data = "1.2.840.113549.1.7.1";
    const ByteView type = signer.signedValue(contentType);
    return message.contentType == (type.empty() ? data : CASN1::oidToText(CASN1::Cursor(type)));
}

// Twice the same could say two things, and others read the second one.
bool isUnambiguous(const CmsSigner& signer) {
    return std::ranges::all_of(std::initializer_list{contentType, messageDigest}, [&](std::string_view oid) {
        size_t values = 0;
        for (const auto& attribute : signer.signedAttributes)
            if (attribute.oid == oid) values += attribute.values.size();
        return values <= 1;
    });
}

// Signers may say which certificate is theirs. Another one for the same key could promise more, or last
// longer.
bool isNamedCertificate(const CmsSigner& signer, ByteView certificate) {
    const std::pair<std::string_view, platform::HashAlg> attributes[] = {
        {"1.2.840.113549.1.9.16.2.12", platform::HashAlg::sha1},
        {"1.2.840.113549.1.9.16.2.47", platform::HashAlg::sha256}};  // unless it names another one
    return std::ranges::all_of(attributes, [&](const auto& attribute) {
        const ByteView value = signer.signedValue(attribute.first);
        if (value.empty()) return true;
        const CASN1::Cursor certificates(CASN1::Cursor(value).content()), first(certificates.content());
        CASN1::Cursor field(first.content());
        std::optional<platform::HashAlg> hash = attribute.second;
        if (field.tag() == CASN1::Sequence) {
            hash = platform::hashAlgByOid(CASN1::oidToText(CASN1::Cursor(field.content())));
            field.next();
        }
        return hash && std::ranges::equal(field.content(), platform::digest(*hash, certificate));
    });
}

// Checked to the last octet: with a small public exponent anything looser can be forged.
std::optional<CPKCS7::SignedHash> readBlock(ByteView block) {
    const auto digestInfo = CASN1::findPkcs1DigestInfo(block);
    if (!digestInfo) return {};
    CASN1::Cursor c(*digestInfo);
    if (c.tag() != CASN1::Sequence || c.length() != digestInfo->size()) return {};
    c.into();
    auto oid = c;
    oid.into();
    constexpr uint8_t noParameters[] = {0x05, 0x00};
    if (const ByteView parameters(oid.end(), c.end());
        !parameters.empty() && !std::ranges::equal(parameters, noParameters))
        return {};
    CPKCS7::SignedHash result{.hash = {}, .algorithm = CHash::getHashAlgo(CASN1::oidToText(oid))};
    if (!c.next() || c.tag() != CASN1::OctetString || c.end() != digestInfo->data() + digestInfo->size())
        return {};
    auto hash = c.content();
    result.hash.assign(hash.begin(), hash.end());
    if (!result.algorithm || result.hash.size() != CHash::calculateHashBin({}, result.algorithm).size())
        return {};
    return result;
}

// Other kinds of block show the digest alone, and nothing in them can be checked. So they count only for
// exponents that leave no room for choosing a signature that opens to the wanted block.
Bytes readLooseBlock(ByteView block, size_t digestSize, ByteView certificate) {
    constexpr unsigned long safeExponent = 65537;
    if (block.size() < digestSize + 3 ||
        std::strtoul(CCertInfo::getPkExp(certificate).c_str(), nullptr, 16) < safeExponent)
        return {};
    if (const bool trailer = (block[0] == 0x60 || block[0] == 0x6A) && block.back() == 0xBC; trailer)
        block = block.first(block.size() - 1);  // ISO 9796-2
    else if (block[0] != 0 || block[1] != 2)
        return {};
    block = block.last(digestSize);
    return {block.begin(), block.end()};
}

Bytes openSignature(const CmsSigner& signer, ByteView certificate, const platform::PublicKey& key) {
    if (signer.signatureOid == platform::rsaPssOid) return {};  // its blocks are salted
    const auto block = key.openRsa(signer.signature);
    if (!block) return {};
    if (auto checked = readBlock(*block)) return std::move(checked->hash);
    const auto hash = CHash::toHashAlg(signer.digestOid);
    return hash ? readLooseBlock(*block, platform::digestSize(*hash), certificate) : Bytes();
}

// The digest of the content that a signer signed; empty when there is none.
Bytes signedDigest(const CmsSigner& signer, ByteView certificate, const platform::PublicKey& key) {
    if (const ByteView digest = signer.signedValue(messageDigest); !digest.empty()) {
        const ByteView value = CASN1::Cursor(digest).content();
        return {value.begin(), value.end()};
    }
    return signer.signedAttributesElement.empty() ? openSignature(signer, certificate, key) : Bytes();
}

// Whether a check holds for every signer. Each gets his certificate and its key, which many may share.
bool allSigners(const platform::CmsMessage& message,
                const std::function<bool(const CmsSigner&, ByteView, const platform::PublicKey&)>& check) {
    constexpr size_t mostSlowSigners = 1'000;  // beyond that it is made to hold us up
    size_t slowSigners = 0;
    const auto certificates = platform::signerCertificates(message);
    std::map<const uint8_t*, platform::PublicKey> keys;
    for (size_t i = 0; i < message.signers.size(); ++i) {
        const auto key = keys.try_emplace(certificates[i].data(), certificates[i]).first;
        if (key->second.isSlow() && ++slowSigners > mostSlowSigners) return false;
        if (!check(message.signers[i], certificates[i], key->second)) return false;
    }
    return !message.signers.empty();
}

}

int CPKCS7::Verify(ByteView message) {
    const auto read = platform::readCms(message);
    return read ? Verify(*read) : notVerified;
}

int CPKCS7::Verify(const platform::CmsMessage& message) {
    const bool all = allSigners(message, [](const CmsSigner& signer, ByteView, const auto& key) {
        if (signer.signedAttributesElement.empty()) return true;  // nothing to check without the content
        Bytes attributes = withLengths(CASN1::Cursor(signer.signedAttributesElement));
        attributes[0] = 0x31;  // signed as a plain SET, stored with a tag of its own
        const auto hash = CHash::toHashAlg(signer.digestOid);
        return hash && hasSigned(signer, key, *hash, platform::digest(*hash, attributes));
    });
    return all ? 0 : notVerified;
}

bool CPKCS7::FitsContent(const platform::CmsMessage& message, const Digests& digestOf) {
    std::map<platform::HashAlg, Bytes> digests;
    return allSigners(message, [&](const CmsSigner& signer, ByteView certificate, const auto& key) {
        if (!isUnambiguous(signer) || !isTypeSigned(message, signer) ||
            !isNamedCertificate(signer, certificate))
            return false;
        const auto hash = CHash::toHashAlg(signer.digestOid);
        if (!hash) return false;
        const auto [at, isNew] = digests.try_emplace(*hash);
        if (isNew) at->second = digestOf(*hash);
        const Bytes& digest = at->second;
        return !digest.empty() &&
               (signedDigest(signer, certificate, key) == digest ||
                (signer.signedAttributesElement.empty() && hasSigned(signer, key, *hash, digest)));
    });
}

bool CPKCS7::FitsContent(const platform::CmsMessage& message, ByteView content) {
    return FitsContent(message, [&](platform::HashAlg hash) { return platform::digest(hash, content); });
}

bool CPKCS7::VerifyContent(const platform::CmsMessage& message, const Digests& digestOf) {
    return Verify(message) == 0 && FitsContent(message, digestOf);
}

bool CPKCS7::isRSASSA_PSS_Signature(ByteView message) {
    const auto read = platform::readCms(message);
    return read && !read->signers.empty() && read->signers[0].signatureOid == platform::rsaPssOid;
}

Bytes CPKCS7::GetHash(ByteView message) {
    const auto read = platform::readCms(message);
    return read ? GetHash(*read) : Bytes();
}

Bytes CPKCS7::GetHash(const platform::CmsMessage& message) {
    if (message.signers.empty()) return {};
    const ByteView certificate = platform::signerCertificate(message, 0);
    return signedDigest(message.signers[0], certificate, platform::PublicKey(certificate));
}

Bytes CPKCS7::GetHashFromSignature(ByteView message, int signer) {
    const auto read = platform::readCms(message);
    if (!read || signer < 0 || signer >= std::ssize(read->signers)) return {};
    const auto index = static_cast<size_t>(signer);
    const ByteView certificate = platform::signerCertificate(*read, index);
    return openSignature(read->signers[index], certificate, platform::PublicKey(certificate));
}

int CPKCS7::GetHashAlgoPkcs1(ByteView block) {
    const auto read = readBlock(block);
    return read ? read->algorithm : 0;
}

std::optional<CPKCS7::SignedHash> CPKCS7::GetHashFromPKCS1Signature(ByteView signature,
                                                                    ByteView certificate) {
    const auto block = platform::PublicKey(certificate).openRsa(signature);
    return block ? readBlock(*block) : std::nullopt;
}

}
