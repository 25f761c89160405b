#include "der/Attributes.h"

#include <algorithm>
#include <utility>

CAsn1_Attribute::CAsn1_Attribute(const CAsn1_Oid& type, const CAsn1Base& value)
    : CAsn1Base(CASN1::Sequence), m_type(type) {
    if (type.getEncoding().empty() || value.getEncoding().empty()) {
        fail();
        return;
    }
    const auto values = CASN1::encodeElement(CASN1::Set, {value.getEncoding()});
    m_data = CASN1::encodeElement(CASN1::Sequence, {type.getEncoding(), values});
}

CAsn1_Attribute CAsn1_Attribute::fromText(std::string_view type, int valueKind, std::string_view text) {
    const CAsn1_Oid oid{std::string(type)};
    switch (valueKind) {
        case CASN1::OctetString:
            return CAsn1_Attribute(oid, CAsn1_OctetString(text));
        case CASN1::ObjectIdentifier:
            return CAsn1_Attribute(oid, CAsn1_Oid(std::string(text)));
        case CASN1::UtcTime:
            return CAsn1_Attribute(oid, CAsn1_UtcTime::fromLocalText(text));
        default:
            return CAsn1_Attribute(oid, CAsn1_Universal());
    }
}

bool CAsn1_Attribute::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::Sequence)) return false;
    c.into();
    if (c.tag() != CASN1::ObjectIdentifier) return fail();
    m_type = CAsn1_Oid(c.element());
    return getValue() || fail();
}

CASN1::Cursor CAsn1_Attribute::getValue() const {
    CASN1::Cursor c = cursor();
    c.into();
    c.next();
    if (c.tag() != CASN1::Set) return {};
    c.into();
    return c;
}

int CAsn1_Attribute::getValueKind() const {
    const int tag = getValue().tag();
    for (const int kind : {CASN1::OctetString, CASN1::ObjectIdentifier, CASN1::UtcTime, CASN1::BmpString})
        if (tag == kind) return kind;
    return OtherValue;
}

bool CAsn1_Attributes::decode() {
    CASN1::Cursor c = cursor();
    m_elementLength = static_cast<int>(c.length());
    const uint8_t* const limit = c.end();
    if (!c.into()) return fail();
    for (; c.before(limit) && c.tag() == CASN1::Sequence; c.next()) m_attributes.emplace_back(c.element());
    return true;
}

const CAsn1_Attribute* CAsn1_Attributes::find(std::string_view type) const {
    const auto found = std::find_if(m_attributes.begin(), m_attributes.end(),
                                    [&](const CAsn1_Attribute& each) { return each.getType() == type; });
    return found == m_attributes.end() ? nullptr : &*found;
}

void CAsn1_AuthAttributes::addAttribute(CAsn1_Attribute attribute) {
    m_attributes.push_back(std::move(attribute));
    encode();
}

// These octets are hashed, and who checks the signature encodes them anew: the lengths have to be minimal.
bool CAsn1_AuthAttributes::encode() {
    std::vector<uint8_t> content;
    for (const CAsn1_Attribute& attribute : m_attributes)
        content.insert(content.end(), attribute.getEncoding().begin(), attribute.getEncoding().end());
    m_data = CASN1::encodeElement(0xA0, {content});
    return true;
}

std::vector<uint8_t> CAsn1_AuthAttributes::getSignedForm() const {
    std::vector<uint8_t> form = m_data;
    if (!form.empty()) form[0] = 0x31;
    return form;
}
