/*
 * Reads and writes signed messages and the content info inside them. decode walks the DER in its
 * fixed order and fills the members, while encode builds m_data anew from those members. A change
 * to a member therefore reaches the encoding only through encode, which the building constructor
 * and setSignerSignature call last.
 */
#include "der/SignedData.h"

#include <utility>

namespace {

constexpr auto Steps128 = CASN1::Lengths::Steps128;

// Joins the encodings in the order of the vector under one identifier. An empty vector would still
// give an element, one without content, so encode leaves out empty optional lists itself.
template <class Object>
std::vector<uint8_t> writeList(uint8_t identifier, const std::vector<Object>& objects) {
    std::vector<uint8_t> content;
    for (const Object& object : objects)
        content.insert(content.end(), object.getEncoding().begin(), object.getEncoding().end());
    return CASN1::encodeElement(identifier, {content}, Steps128);
}

const CAsn1_Oid& dataType() {
    static const CAsn1_Oid oid("1.2.840.113549.1.7.1");
    return oid;
}

}  // namespace

// Writes the type alone. getContent then finds no second element and returns an empty span.
CAsn1_ContentInfo CAsn1_ContentInfo::detached() {
    return CAsn1_ContentInfo(std::span<const uint8_t>(
        CASN1::encodeElement(CASN1::Sequence, {dataType().getEncoding()}, Steps128)));
}

bool CAsn1_ContentInfo::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::Sequence)) return false;
    c.into();
    return c.tag() == CASN1::ObjectIdentifier || fail();
}

std::span<const uint8_t> CAsn1_ContentInfo::getContent() const {
    CASN1::Cursor c = cursor();
    c.into();
    if (!c.next() || c.identifier() != 0xA0) return {};
    c.into();
    // Content in pieces has the constructed identifier 0x24 instead of 0x04 and so gives an empty
    // span, just like missing content.
    return c.identifier() == CASN1::OctetString ? c.content() : std::span<const uint8_t>();
}

CAsn1_Pkcs7_Sd::CAsn1_Pkcs7_Sd(CAsn1_AlgoIdent digestAlgorithm, CAsn1_ContentInfo content,
                               std::vector<CAsn1_Cert> certificates, CAsn1_SignerInfo signer)
    : CAsn1Base(CASN1::Sequence), m_content(std::move(content)), m_certificates(std::move(certificates)) {
    m_digestAlgorithms.push_back(std::move(digestAlgorithm));
    m_signers.push_back(std::move(signer));
    encode();
}

bool CAsn1_Pkcs7_Sd::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::Sequence)) return false;
    c.into();
    if (c.tag() != CASN1::Integer) return fail();
    m_version = CASN1::getIntValue(c);
    c.next();
    if (c.tag() != CASN1::Set) return fail();
    readList(c, m_digestAlgorithms);
    c.next();
    if (c.tag() != CASN1::Sequence) return fail();
    m_content.emplace(c.element());
    c.next();
    // Certificates and CRLs are both optional. The cursor moves on only when one was there, so the
    // next test sees the right element either way.
    if (c.identifier() == 0xA0) {
        readList(c, m_certificates);
        c.next();
    }
    if (c.identifier() == 0xA1) {
        readList(c, m_crls);
        c.next();
    }
    if (c.tag() != CASN1::Set) return fail();
    readList(c, m_signers);
    return true;
}

bool CAsn1_Pkcs7_Sd::encode() {
    // Cleared before the check, so a failed encode leaves no outdated encoding behind.
    m_data.clear();
    if (m_digestAlgorithms.empty() || !m_content || m_signers.empty()) return false;
    // A list that is empty stays an empty vector here and adds nothing to the message.
    std::vector<uint8_t> certificates, crls;
    if (!m_certificates.empty()) certificates = writeList(0xA0, m_certificates);
    if (!m_crls.empty()) crls = writeList(0xA1, m_crls);
    m_data =
        CASN1::encodeElement(CASN1::Sequence,
                             {CAsn1_Int(m_version).getEncoding(), writeList(CASN1::Set, m_digestAlgorithms),
                              m_content->getEncoding(), certificates, crls, writeList(CASN1::Set, m_signers)},
                             Steps128);
    return true;
}

void CAsn1_Pkcs7_Sd::setSignerSignature(size_t index, CAsn1_OctetString signature) {
    // An index beyond the signers is ignored without notice.
    if (index >= m_signers.size()) return;
    m_signers[index].setSignature(std::move(signature));
    // The signer has renewed its own encoding, but m_data still holds the octets from before.
    encode();
}
