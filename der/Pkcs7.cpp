#include "der/Pkcs7.h"

#include "der/SigningCertificate.h"

#include <array>

bool CAsn1_Pkcs7::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::Sequence)) return false;
    c.into();
    if (c.tag() != CASN1::ObjectIdentifier) return fail();
    m_contentType.emplace(c.element());
    c.next();
    const Kind kind = getContentKind();
    if (kind != Signed && kind != Enveloped) return true;
    if (c.identifier() != 0xA0) return fail();
    c.into();
    if (kind == Enveloped) {
        m_envelopedData.emplace(c.element());
        return m_envelopedData->getError() == 0 || fail();
    }
    m_signedData.emplace(c.element());
    return m_signedData->getError() == 0 || fail();
}

bool CAsn1_Pkcs7::encode() {
    if (!m_signedData && !m_envelopedData) return false;
    const auto data = m_signedData ? m_signedData->getEncoding() : m_envelopedData->getEncoding();
    const auto content = CASN1::encodeElement(0xA0, {data}, CASN1::Lengths::Steps128);
    m_data = CASN1::encodeElement(CASN1::Sequence, {m_contentType->getEncoding(), content},
                                  CASN1::Lengths::Steps128);
    return true;
}

CAsn1_Pkcs7::Kind CAsn1_Pkcs7::getContentKind() const {
    constexpr std::string_view family = "1.2.840.113549.1.7.";
    if (!m_contentType) return Unknown;
    const std::string& type = m_contentType->getText();
    if (!type.starts_with(family) || type.size() != family.size() + 1) return Unknown;
    const int number = type.back() - '0';
    return number >= Data && number <= Encrypted ? static_cast<Kind>(number) : Unknown;
}

const CAsn1_SignerInfo* CAsn1_Pkcs7::getSigner(size_t index) const {
    return m_signedData ? m_signedData->getSignerInfo(index) : nullptr;
}

const CAsn1_AuthAttributes* CAsn1_Pkcs7::getSignedAttributes(size_t signer) const {
    const CAsn1_SignerInfo* info = getSigner(signer);
    return info ? info->getSignedAttributes() : nullptr;
}

namespace {

// Signature algorithms in the order of platform::HashAlg; null: there is none.
constexpr std::array<const char*, 6> ecdsaWith = {"1.2.840.10045.4.1",
                                                  "1.2.840.10045.4.3.2",
                                                  "1.2.840.10045.4.3.3",
                                                  "1.2.840.10045.4.3.4",
                                                  nullptr,
                                                  nullptr};

CAsn1_AuthAttributes signedAttributes(const CAsn1_SignatureInput& input, const CAsn1_Cert& certificate) {
    // This order is also that of a sorted SET.
    CAsn1_AuthAttributes attributes;
    const auto add = [&](const char* type, const CAsn1Base& value) {
        attributes.addAttribute(CAsn1_Attribute(CAsn1_Oid(type), value));
    };
    add("1.2.840.113549.1.9.3", CAsn1_Oid("1.2.840.113549.1.7.1"));  // contentType: data
    if (input.cadesLevel != 1) add("1.2.840.113549.1.9.5", CAsn1_UtcTime(input.signingTime));
    add("1.2.840.113549.1.9.4", CAsn1_OctetString::of(input.digest));  // messageDigest
    if (input.cadesLevel != 5) add("1.2.840.113549.1.9.16.2.47", CAsn1_EssCertIdV2(certificate));
    return attributes;
}

std::optional<CAsn1_AlgoIdent> signatureAlgorithm(const CAsn1_SignatureInput& input,
                                                  const CAsn1_PublicKey& key) {
    if (key.isEC()) {  // whatever scheme was asked for, there is only one
        const char* const ecdsa = ecdsaWith[static_cast<size_t>(input.hash)];
        if (!ecdsa) return {};
        return CAsn1_AlgoIdent(CAsn1_Oid(ecdsa));
    }
    if (!key.isRSA() || input.scheme == CASN1::SA_ECDSA) return {};
    if (input.scheme == CASN1::SA_RSA) return CAsn1_AlgoIdent(CAsn1_Oid("1.2.840.113549.1.1.1"));
    const CAsn1_Oid hash(platform::hashOid(input.hash));
    const CAsn1_Int saltLength(static_cast<int32_t>(platform::digestSize(input.hash)));
    return CAsn1_AlgoIdent(
        CAsn1_Oid(platform::rsaPssOid),
        std::make_unique<CAsn1_AlgoIdent_Params>(hash, CAsn1_Oid("1.2.840.113549.1.1.8"), hash, saltLength));
}

// As long as the longest signature value of this key.
CAsn1_OctetString placeholder(const CAsn1_PublicKey& key) {
    constexpr int largestCurve = 521;
    const int bits = key.getKeySize();
    if (!key.isEC()) return CAsn1_OctetString::of(std::vector<uint8_t>(static_cast<size_t>(bits / 8)));
    const std::vector<uint8_t> zeros(static_cast<size_t>((bits ? bits : largestCurve) / 8 + 1));
    const auto number = CASN1::encodeElement(CASN1::Integer, {zeros});
    return CAsn1_OctetString::of(
        CASN1::encodeElement(CASN1::Sequence, {number, number}, CASN1::Lengths::Steps128));
}

// Messages carry an ECDSA value as a SEQUENCE of its two numbers.
std::vector<uint8_t> ecdsaSequence(std::span<const uint8_t> plain) {
    const auto number = [](std::span<const uint8_t> octets) {
        while (octets.size() > 1 && octets[0] == 0) octets = octets.subspan(1);
        constexpr uint8_t positive[] = {0};
        const size_t sign = !octets.empty() && octets[0] & 0x80 ? 1 : 0;
        return CASN1::encodeElement(CASN1::Integer, {std::span(positive).first(sign), octets});
    };
    const size_t half = plain.size() / 2;
    return CASN1::encodeElement(CASN1::Sequence, {number(plain.first(half)), number(plain.subspan(half))});
}

}  // namespace

bool CAsn1_Pkcs7::createSignedData(const CAsn1_SignatureInput& input) {
    std::vector<CAsn1_Cert> certificates{CAsn1_Cert(input.certificate)};
    for (const auto& more : input.chain) certificates.emplace_back(more);
    const CAsn1_Cert& certificate = certificates.front();
    const CAsn1_PublicKey key = certificate.getPublicKey();
    auto algorithm = signatureAlgorithm(input, key);
    if (!algorithm) return fail();

    const CAsn1_Oid digest(platform::hashOid(input.hash));
    CAsn1_SignerInfo signer(CAsn1_IssuerAndSerial(certificate), CAsn1_AlgoIdent(digest),
                            signedAttributes(input, certificate), std::move(*algorithm), placeholder(key));
    m_contentType.emplace("1.2.840.113549.1.7.2", "signedData");
    m_signedData.emplace(CAsn1_AlgoIdent(digest), CAsn1_ContentInfo::detached(), std::move(certificates),
                         std::move(signer));
    return encode();
}

void CAsn1_Pkcs7::setSignature(size_t signer, std::span<const uint8_t> value) {
    const CAsn1_SignerInfo* info = getSigner(signer);
    if (!info) return;
    m_signedData->setSignerSignature(
        signer, info->isECDSA() ? CAsn1_OctetString::of(ecdsaSequence(value)) : CAsn1_OctetString::of(value));
    encode();
}

CAsn1_Pkcs7::Enclosure CAsn1_Pkcs7::enclose(std::span<const uint8_t> message, uint64_t contentLength) {
    CASN1::Cursor c(message);
    c.into();
    const auto messageType = c.element();
    c.next();
    c.into();
    const uint8_t* const end = c.end();
    c.into();  // version
    const uint8_t* const begin = c.data();
    c.next();  // digest algorithms
    c.next();
    CASN1::Cursor contentType = c;
    contentType.into();

    // From the inside out: each header counts all that stands within it.
    Enclosure around{.before = {}, .after = {c.end(), end}};
    auto& before = around.before;
    const auto put = [&](std::span<const uint8_t> part) {
        before.insert(before.begin(), part.begin(), part.end());
    };
    const auto wrap = [&](uint8_t identifier, size_t behind = 0) {
        put(CASN1::encodeHeader(identifier, before.size() + contentLength + behind,
                                CASN1::Lengths::Steps128));
    };
    wrap(CASN1::OctetString);
    wrap(0xA0);
    put(contentType.element());
    wrap(CASN1::Sequence);
    put({begin, c.data()});
    for (const uint8_t identifier : {uint8_t(CASN1::Sequence), uint8_t(0xA0)})
        wrap(identifier, around.after.size());
    put(messageType);
    wrap(CASN1::Sequence, around.after.size());
    return around;
}
