#pragma once

#include "tiff/Pieces.h"

#include <array>
#include <vector>

// What kind of values a field has.
class CDirectoryEntryDatatype {
public:
    enum Type : uint16_t {
        Unknown,
        Byte,
        Ascii,
        Short,
        Long,
        Rational,
        SByte,
        Undefined,
        SShort,
        SLong,
        SRational,
        Float,
        Double
    };

    explicit CDirectoryEntryDatatype(uint16_t code) : m_code(code) {}

    uint16_t GetTypeCode() const { return m_code; }  // as stored
    Type GetType() const { return m_code <= Double ? static_cast<Type>(m_code) : Unknown; }
    uint32_t GetSizeInBytes() const {  // of one value
        static constexpr uint8_t sizes[]{0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8};
        return sizes[GetType()];
    }

private:
    uint16_t m_code;
};

// One field of a page: 12 bytes in its directory and, when the value is longer than 4 bytes, a payload
// elsewhere in the file.
class CDirectoryEntry {
public:
    using Data = std::array<uint8_t, 12>;
    CDirectoryEntry(std::shared_ptr<const CFileReader> file, const Data& data);

    uint16_t GetTag() const { return m_tag; }
    CDirectoryEntryDatatype GetDataType() const { return m_type; }
    uint32_t GetPayloadCount() const { return m_count; }
    // 0 for an unknown type
    uint64_t GetPayloadSizeInBytes() const { return uint64_t(m_count) * m_type.GetSizeInBytes(); }
    bool DataIsExternal() const { return GetPayloadSizeInBytes() > 4; }

    const Data& GetData() const { return m_data; }
    platform::ByteView GetDescriptionData() const { return platform::ByteView(m_data).first(8); }
    std::array<uint8_t, 4> GetPaddedPayload() const;  // one that is not external, and zeros behind it
    void AppendPayload(CPieces& pieces) const;        // throws when the file doesn't have it
    std::vector<uint32_t> GetNumbers() const;         // of a SHORT or LONG field; throws for others

private:
    std::shared_ptr<const CFileReader> m_file;
    Data m_data;
    uint16_t m_tag;
    CDirectoryEntryDatatype m_type;
    uint32_t m_count;
};
