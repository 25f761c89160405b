/*
 * Reads and writes the identifiers that name an algorithm, and builds the nested parameters of
 * RSASSA-PSS. Decoding walks over the element with a cursor and keeps the OID and the kind of
 * parameters; encoding puts the stored parts together into the data of the base class. The
 * constructors that take parts encode at once, so the encoding is ready without a further call.
 */
#include "der/AlgorithmIdentifier.h"

#include "platform/Certificates.h"

#include <utility>

CAsn1_AlgoIdent::CAsn1_AlgoIdent(CAsn1_Oid oid, std::unique_ptr<CAsn1Base> parameters)
    : CAsn1Base(CASN1::Sequence), m_oid(std::move(oid)), m_parameters(std::move(parameters)) {
    if (!m_parameters) m_parameters = std::make_unique<CAsn1_NullTag>();
    encode();
}

bool CAsn1_AlgoIdent::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::Sequence)) return false;
    // Has to be noted before the cursor enters the element: next() does not stop at the end of a
    // SEQUENCE and would otherwise take whatever follows it for parameters.
    const uint8_t* limit = c.end();
    c.into();
    if (c.tag() != CASN1::ObjectIdentifier) return fail();
    m_oid.emplace(c.element());
    c.next();
    if (!c.before(limit))
        m_parameters = std::make_unique<CAsn1_NullTag>();
    else if (c.tag() == CASN1::ObjectIdentifier)
        m_parameters = std::make_unique<CAsn1_Oid>(c.element());
    else if (c.tag() != CASN1::Null)
        m_parameters = std::make_unique<CAsn1_Universal>(c.element());
    return true;
}

bool CAsn1_AlgoIdent::encode() {
    if (!m_oid) return false;
    const std::span<const uint8_t> parameters =
        m_parameters ? m_parameters->getEncoding() : std::span<const uint8_t>();
    // An empty span adds no octets, so without parameters the SEQUENCE holds the OID alone.
    // Steps128 may spend more length octets than DER does; see CASN1::encodeHeader.
    m_data =
        CASN1::encodeElement(CASN1::Sequence, {m_oid->getEncoding(), parameters}, CASN1::Lengths::Steps128);
    return true;
}

int CAsn1_AlgoIdent::getDigestLength() const {
    const auto hash = platform::hashAlgByOid(getAlgorithmOID());
    return static_cast<int>(platform::digestSize(hash.value_or(platform::HashAlg::sha256)));
}

CAsn1_AlgoIdent_Params::CAsn1_AlgoIdent_Params(CAsn1_Oid hash, CAsn1_Oid maskGeneration, CAsn1_Oid maskHash,
                                               CAsn1_Int saltLength)
    : CAsn1Base(CASN1::Sequence),
      m_hashAlgorithm(std::move(hash)),
      m_maskGenAlgorithm(std::move(maskGeneration)),
      m_maskGenHash(std::move(maskHash)),
      m_saltLength(std::move(saltLength)) {
    encode();
}

bool CAsn1_AlgoIdent_Params::encode() {
    // An OID without an encoding would leave a malformed structure, so nothing is written then and
    // the data stays as it was.
    for (const CAsn1_Oid* oid : {&m_hashAlgorithm, &m_maskGenAlgorithm, &m_maskGenHash})
        if (oid->getEncoding().empty()) return false;

    const auto element = [](uint8_t identifier, std::initializer_list<std::span<const uint8_t>> parts) {
        return CASN1::encodeElement(identifier, parts, CASN1::Lengths::Steps128);
    };
    const auto hash = element(CASN1::Sequence, {m_hashAlgorithm.getEncoding()});
    const auto maskHash = element(CASN1::Sequence, {m_maskGenHash.getEncoding()});
    // The mask generation function takes its own digest as a parameter, so that identifier is
    // nested inside this one.
    const auto maskGeneration = element(CASN1::Sequence, {m_maskGenAlgorithm.getEncoding(), maskHash});
    // The tags 0, 1 and 2 are explicit, so each wraps a complete element. An OID of 11 octets
    // becomes a SEQUENCE of 13 and, with its tag, 15 octets.
    m_data = element(CASN1::Sequence, {element(0xA0, {hash}), element(0xA1, {maskGeneration}),
                                       element(0xA2, {m_saltLength.getEncoding()})});
    return true;
}
