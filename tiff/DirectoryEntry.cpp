#include "tiff/DirectoryEntry.h"

namespace {

// Bytes of one value by field type: BYTE, ASCII, SHORT, LONG, RATIONAL, then the signed ones and the floats.
constexpr std::array<uint8_t, 13> valueSizes{0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8};

}

CDirectoryEntry::CDirectoryEntry(const CFileReader& reader, uint64_t offset)
    : m_reader(&reader),
      m_offset(offset),
      m_tag(reader.ReadUInt16(offset)),
      m_type(reader.ReadUInt16(offset + 2)),
      m_count(reader.ReadUInt32(offset + 4)),
      m_size(m_type < valueSizes.size() ? uint64_t(m_count) * valueSizes[m_type] : 0) {}

platform::ByteView CDirectoryEntry::GetPayload() const {
    const uint64_t value = m_offset + 8;
    return m_reader->Read(DataIsExternal() ? m_reader->ReadUInt32(value) : value, m_size);
}

std::vector<uint32_t> CDirectoryEntry::GetNumbers() const {
    if (m_type != Short && m_type != Long) throw std::runtime_error("entry has an unsupported data-type");
    const auto& converter = m_reader->GetConverter();
    const platform::ByteView payload = GetPayload();
    std::vector<uint32_t> numbers;
    numbers.reserve(m_count);
    for (size_t i = 0; i < m_count; i++)
        numbers.push_back(m_type == Short ? converter.ReadUInt16(&payload[2 * i])
                                          : converter.ReadUInt32(&payload[4 * i]));
    return numbers;
}
