/*
 * Decodes one directory field and fetches its values. The constructor splits off tag, type and
 * count, while the last 4 bytes stay raw until a method needs them as value or offset.
 * AppendPayload makes that choice by size, and GetNumbers builds on it.
 */
#include "tiff/DirectoryEntry.h"

#include <algorithm>

CDirectoryEntry::CDirectoryEntry(std::shared_ptr<const CFileReader> file, const Data& data)
    : m_file(std::move(file)),
      m_data(data),
      m_tag(m_file->GetConverter().ReadUInt16(&m_data[0])),
      m_type(m_file->GetConverter().ReadUInt16(&m_data[2])),
      m_count(m_file->GetConverter().ReadUInt32(&m_data[4])) {}

std::array<uint8_t, 4> CDirectoryEntry::GetPaddedPayload() const {
    std::array<uint8_t, 4> padded{};
    std::copy_n(&m_data[8], std::min<uint64_t>(GetPayloadSizeInBytes(), padded.size()), padded.begin());
    return padded;
}

void CDirectoryEntry::AppendPayload(CPieces& pieces) const {
    // Three SHORTs take 6 bytes, so bytes 8 to 11 are an offset; two take 4 and stand there
    // themselves.
    if (DataIsExternal())
        pieces.append(m_file, m_file->GetConverter().ReadUInt32(&m_data[8]), GetPayloadSizeInBytes());
    else
        pieces.append(platform::ByteView(m_data).subspan(8, GetPayloadSizeInBytes()));
}

std::vector<uint32_t> CDirectoryEntry::GetNumbers() const {
    const bool isShort = m_type.GetType() == CDirectoryEntryDatatype::Short;
    if (!isShort && m_type.GetType() != CDirectoryEntryDatatype::Long)
        throw std::runtime_error("entry has an unsupported data-type");
    const CConverter& converter = m_file->GetConverter();
    CPieces pieces;
    // Comes before the reserve below, so a count that claims more than the file holds throws here
    // instead of asking for memory.
    AppendPayload(pieces);
    const platform::Bytes payload = pieces.joined();
    std::vector<uint32_t> numbers;
    numbers.reserve(m_count);
    for (size_t i = 0; i < m_count; i++)
        numbers.push_back(isShort ? converter.ReadUInt16(&payload[2 * i])
                                  : converter.ReadUInt32(&payload[4 * i]));
    return numbers;
}
