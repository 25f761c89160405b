#pragma once

#include "der/Asn1Base.h"

#include <string_view>
#include <vector>

// One attribute of a signer: a type and a value. Of several values only the first is seen.
class CAsn1_Attribute : public CAsn1Base {
public:
    static constexpr int OtherValue = 255;

    explicit CAsn1_Attribute(std::span<const uint8_t> encoding) : CAsn1Base(CASN1::Sequence) {
        load(encoding);
    }
    // Broken without a type or a value.
    CAsn1_Attribute(const CAsn1_Oid& type, const CAsn1Base& value);
    // The text is hex for an OCTET STRING, dotted for an OID, and a local time for a UTCTime. Other kinds
    // have no text.
    static CAsn1_Attribute fromText(std::string_view type, int valueKind, std::string_view text);
    bool decode() override;

    const std::string& getType() const { return m_type.getText(); }
    CASN1::Cursor getValue() const;
    // The tag of an OCTET STRING, OID, UTCTime or BMPString; OtherValue for the rest.
    int getValueKind() const;

private:
    CAsn1_Oid m_type;
};

// A list of attributes in the order of its encoding, whatever the tag around it.
class CAsn1_Attributes : public CAsn1Base {
public:
    bool decode() override;

    size_t getAttributeCount() const { return m_attributes.size(); }
    const CAsn1_Attribute* getAttribute(size_t index) const {
        return index < m_attributes.size() ? &m_attributes[index] : nullptr;
    }
    const CAsn1_Attribute* find(std::string_view type) const;

protected:
    CAsn1_Attributes() : CAsn1Base(CASN1::Set) {}

    std::vector<CAsn1_Attribute> m_attributes;
};

// The attributes that are signed. The encoding carries the tag [0] that it has inside a message; what is
// hashed begins with that of a SET instead.
class CAsn1_AuthAttributes : public CAsn1_Attributes {
public:
    CAsn1_AuthAttributes() { encode(); }
    explicit CAsn1_AuthAttributes(std::span<const uint8_t> encoding) { load(encoding); }
    void addAttribute(CAsn1_Attribute attribute);
    bool encode() override;

    std::vector<uint8_t> getSignedForm() const;
};

// The attributes that are added after signing.
class CAsn1_UnauthAttributes : public CAsn1_Attributes {
public:
    explicit CAsn1_UnauthAttributes(std::span<const uint8_t> encoding) { load(encoding); }
};
