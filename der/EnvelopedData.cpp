#include "der/EnvelopedData.h"

bool CAsn1_OriginatorInfo::decode() {
    CASN1::Cursor c = cursor();
    const uint8_t* const limit = c.end();
    if (!c.isContext(0)) return fail();
    m_elementLength = static_cast<int>(c.length());
    c.into();
    if (c.identifier() == 0xA0) {
        readList(c, m_certificates);
        c.next();
    }
    if (c.identifier() == 0xA1 && c.before(limit)) readList(c, m_crls);
    return true;
}

bool CAsn1_RecipientInfo::decode() {
    CASN1::Cursor c = cursor();
    m_elementLength = static_cast<int>(c.length());
    if (c.identifier() == 0xA1) {
        m_kind = KeyAgreement;
    } else if (c.identifier() == 0xA2) {
        m_kind = KeyEncryptionKey;
    } else if (c.tag() == CASN1::Sequence) {
        m_kind = KeyTransport;
        c.into();
        m_version = CASN1::getIntValue(c);
    }
    return m_kind != Unknown || fail();
}

bool CAsn1_Pkcs7_Ed::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::Sequence)) return false;
    const uint8_t* const limit = c.end();
    c.into();
    if (c.tag() != CASN1::Integer) return fail();
    m_version = CASN1::getIntValue(c);
    c.next();
    if (c.identifier() == 0xA0) {
        m_originator.emplace(c.element());
        c.next();
    }
    if (c.tag() != CASN1::Set) return fail();
    readList(c, m_recipients);
    c.next();
    if (c.tag() != CASN1::Sequence) return fail();
    m_content.emplace(c.element());
    c.next();
    if (c.identifier() == 0xA1 && c.before(limit)) m_attributes.emplace(c.element());
    return true;
}
