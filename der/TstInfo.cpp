/*
 * Reads the two nested structures of a time-stamp token with a cursor that takes the fields in
 * their encoded order. A required field with another tag ends the reading through fail().
 */
#include "der/TstInfo.h"

bool CAsn1_MessageImprint::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::Sequence)) return false;
    c.into();
    if (c.tag() != CASN1::Sequence) return fail();
    m_hashAlgorithm.emplace(c.element());
    c.next();
    if (c.tag() != CASN1::OctetString) return fail();
    m_hashedMessage.emplace(c.element());
    return true;
}

bool CAsn1_TSTInfo::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::Sequence)) return false;
    c.into();
    for (const int tag : {CASN1::Integer, CASN1::ObjectIdentifier}) {  // version, policy
        if (c.tag() != tag) return fail();
        c.next();
    }
    if (c.tag() != CASN1::Sequence) return fail();
    m_messageImprint.emplace(c.element());
    c.next();
    if (c.tag() != CASN1::Integer) return fail();  // serial number
    c.next();
    if (c.tag() != CASN1::GeneralizedTime) return fail();
    // The time is kept before the loop moves on. The serial number, an INTEGER too, is already
    // passed by then and can't be taken for the nonce.
    m_genTime.emplace(c.element());

    // Of the optional fields behind it (accuracy, ordering, nonce …) only the nonce is an INTEGER.
    while (c.next())
        if (c.tag() == CASN1::Integer) m_nonce.assign(c.content().begin(), c.content().end());
    return true;
}
