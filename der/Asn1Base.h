#pragma once

#include "der/Asn1.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// A DER element as an object that owns its encoding: built from octets it decodes them, built from values it
// encodes them, so getData() is ready to be copied into a parent at any time.
class CAsn1Base {
public:
    static constexpr int Broken = -22;

    virtual ~CAsn1Base() = default;

    int getError() const { return m_status; }  // 0 or Broken
    int getTag() const { return m_tag; }
    int getElementLength() const { return m_elementLength; }  // of the decoded element
    const uint8_t* getData() const { return m_data.empty() ? nullptr : m_data.data(); }
    int getLength() const { return static_cast<int>(m_data.size()); }
    std::span<const uint8_t> getEncoding() const { return m_data; }

    // Builds the members from the encoding, or the encoding from the members. Kinds that are only ever read
    // or only ever written keep the default.
    virtual bool decode() { return true; }
    virtual bool encode() { return true; }

protected:
    CAsn1Base() = default;
    explicit CAsn1Base(int tag) : m_tag(tag) {}
    CAsn1Base(const CAsn1Base&) = default;
    CAsn1Base& operator=(const CAsn1Base&) = default;

    // For the constructors from octets: copies and decodes them. Call it in the constructor of the class
    // whose decode() is meant.
    void load(std::span<const uint8_t> encoding);
    // On the object's own element. Members are built from cursor.element() and copy it.
    CASN1::Cursor cursor() const { return CASN1::Cursor(m_data); }
    // Puts the cursor on the object's element and notes its length; another tag than the expected one makes
    // the object broken.
    bool begin(CASN1::Cursor& cursor, int tag);
    bool fail();  // marks the object as broken, returns false

    // An object for each element of a list.
    template <class Object>
    static void readList(CASN1::Cursor list, std::vector<Object>& objects) {
        const uint8_t* const limit = list.end();
        for (list.into(); list.before(limit); list.next()) objects.emplace_back(list.element());
    }

    std::vector<uint8_t> m_data;
    int m_tag = 0;
    int m_elementLength = 0;
    int m_status = 0;
};

// Blanks and colons between the digits are skipped; a pair that is no hex number gives 00.
std::vector<uint8_t> hexTextToOctets(std::string_view hex);

class CAsn1_BitString : public CAsn1Base {
public:
    explicit CAsn1_BitString(std::span<const uint8_t> encoding) { load(encoding); }
    bool decode() override;

    std::string getHexText() const { return CASN1::toHex(getValue()); }
    std::span<const uint8_t> getValue() const;  // without the octet of unused bits
};

class CAsn1_OctetString : public CAsn1Base {
public:
    CAsn1_OctetString() : CAsn1_OctetString(std::string_view("00")) {}
    explicit CAsn1_OctetString(std::span<const uint8_t> encoding) { load(encoding); }
    explicit CAsn1_OctetString(std::string_view hex) : CAsn1_OctetString(of(hexTextToOctets(hex))) {}
    static CAsn1_OctetString of(std::span<const uint8_t> value);
    bool decode() override;

    std::string getHexText() const { return CASN1::toHex(getValue()); }
    std::span<const uint8_t> getValue() const { return cursor().content(); }
    int getValueLength() const { return static_cast<int>(getValue().size()); }
};

class CAsn1_Int : public CAsn1Base {
public:
    explicit CAsn1_Int(std::span<const uint8_t> encoding) : CAsn1Base(CASN1::Integer) { load(encoding); }
    explicit CAsn1_Int(int32_t value);
    bool decode() override;
    bool encode() override;

    std::string getHexText() const { return CASN1::contentToHex(cursor()); }
    int32_t getValue() const { return m_value; }

private:
    int32_t m_value = 0;
};

class CAsn1_NullTag : public CAsn1Base {
public:
    CAsn1_NullTag() : CAsn1Base(CASN1::Null) { m_data = {0x05, 0x00}; }
};

class CAsn1_Oid : public CAsn1Base {
public:
    CAsn1_Oid() : CAsn1Base(CASN1::ObjectIdentifier) {}
    explicit CAsn1_Oid(std::span<const uint8_t> encoding) : CAsn1_Oid() { load(encoding); }
    // A text that is no OID leaves the object without an encoding.
    explicit CAsn1_Oid(std::string dotted, std::string name = {});
    bool decode() override;
    bool encode() override;

    const std::string& getText() const { return m_text; }  // dotted
    const std::string& getName() const { return m_name; }  // empty for an unknown one

private:
    std::string m_text;
    std::string m_name;
};

class CAsn1_UtcTime : public CAsn1Base {
public:
    explicit CAsn1_UtcTime(int64_t secondsSince1970 = 0);
    explicit CAsn1_UtcTime(std::span<const uint8_t> encoding) : CAsn1Base(CASN1::UtcTime) { load(encoding); }
    // yymmddhhmm[ss]Z as a date and time of the local zone
    static CAsn1_UtcTime fromLocalText(std::string_view text);
    bool decode() override;
    bool encode() override;

    int64_t getTime() const { return m_time; }

private:
    int64_t m_time = 0;
};

class CAsn1_GeneralizedTime : public CAsn1Base {
public:
    CAsn1_GeneralizedTime() = default;
    explicit CAsn1_GeneralizedTime(std::span<const uint8_t> encoding) { load(encoding); }
    bool decode() override;

    const std::string& getTimeText() const { return m_text; }  // yyyymmddhhmmss

private:
    std::string m_text;
};

class CAsn1_IA5String : public CAsn1Base {
public:
    CAsn1_IA5String() = default;
    explicit CAsn1_IA5String(std::span<const uint8_t> encoding) { load(encoding); }
    bool decode() override;

    const std::string& getText() const { return m_text; }

private:
    std::string m_text;
};

class CAsn1_BmpString : public CAsn1Base {
public:
    CAsn1_BmpString() = default;
    explicit CAsn1_BmpString(std::span<const uint8_t> encoding) { load(encoding); }
    bool decode() override;

    const std::string& getText() const { return m_text; }  // in Windows-1252

private:
    std::string m_text;
};

// Any element, kept as it is.
class CAsn1_Universal : public CAsn1Base {
public:
    CAsn1_Universal() = default;
    explicit CAsn1_Universal(std::span<const uint8_t> encoding) { load(encoding); }
};
