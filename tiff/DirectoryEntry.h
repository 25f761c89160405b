#pragma once

#include "tiff/FileReader.h"

// One field of a page: 12 bytes in its directory and, when the value is longer than 4 bytes, a payload
// elsewhere in the file.
class CDirectoryEntry {
public:
    enum Type : uint16_t { Ascii = 2, Short = 3, Long = 4, Undefined = 7 };

    CDirectoryEntry(const CFileReader& reader, uint64_t offset);

    uint16_t GetTag() const { return m_tag; }
    uint16_t GetDataType() const { return m_type; }  // as stored; fields of an unknown type have no payload
    uint32_t GetPayloadCount() const { return m_count; }
    bool DataIsExternal() const { return m_size > 4; }

    platform::ByteView GetDescriptionData() const { return m_reader->Read(m_offset, 8); }  // tag, type, count
    platform::ByteView GetPayload() const;
    std::vector<uint32_t> GetNumbers() const;  // of a SHORT or LONG field; throws for others

private:
    const CFileReader* m_reader;
    uint64_t m_offset;
    uint16_t m_tag;
    uint16_t m_type;
    uint32_t m_count;
    uint64_t m_size;
};
