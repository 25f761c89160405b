#include "tiff/DirectoryEntry.h"

#include <algorithm>

CDirectoryEntry::CDirectoryEntry(const CFileReader& reader, uint64_t offset)
    : m_reader(reader),
      m_offset(offset),
      m_tag(reader.ReadUInt16(offset)),
      m_type(reader.ReadUInt16(offset + 2)),
      m_count(reader.ReadUInt32(offset + 4)) {}

platform::ByteView CDirectoryEntry::GetPayload() const {
    const uint64_t value = m_offset + 8;
    return m_reader.Read(DataIsExternal() ? m_reader.ReadUInt32(value) : value, GetPayloadSizeInBytes());
}

std::array<uint8_t, 4> CDirectoryEntry::GetPaddedPayload() const {
    const platform::ByteView payload = GetPayload();
    std::array<uint8_t, 4> padded{};
    std::ranges::copy(payload.first(std::min(payload.size(), padded.size())), padded.begin());
    return padded;
}

std::vector<uint32_t> CDirectoryEntry::GetNumbers() const {
    const bool isShort = m_type.GetType() == CDirectoryEntryDatatype::Short;
    if (!isShort && m_type.GetType() != CDirectoryEntryDatatype::Long)
        throw std::runtime_error("entry has an unsupported data-type");
    const CConverter& converter = m_reader.GetConverter();
    const platform::ByteView payload = GetPayload();
    std::vector<uint32_t> numbers;
    numbers.reserve(m_count);
    for (size_t i = 0; i < m_count; i++)
        numbers.push_back(isShort ? converter.ReadUInt16(&payload[2 * i])
                                  : converter.ReadUInt32(&payload[4 * i]));
    return numbers;
}
