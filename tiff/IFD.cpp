#include "tiff/IFD.h"

#include <algorithm>

namespace {

enum ImageTag : uint16_t {
    StripOffsets = 273,
    StripByteCounts = 279,
    TileOffsets = 324,
    TileByteCounts = 325
};

bool EntryIsImgDescr(const CDirectoryEntry& entry) {
    const uint16_t tag = entry.GetTag();
    return tag == StripOffsets || tag == StripByteCounts || tag == TileOffsets || tag == TileByteCounts;
}

// The signature and two tags that are kept free for its company.
bool EntryIsToBeIgnored(const CDirectoryEntry& entry) {
    return entry.GetTag() >= CIFD::signatureTag && entry.GetTag() <= CIFD::signatureTag + 2;
}

}

CIFD::CIFD(const CFileReader& reader, uint32_t offset) : m_reader(reader), m_offset(offset) {
    const uint64_t count = reader.ReadUInt16(offset);
    reader.Read(offset, count * 12 + 6);
    m_entries.reserve(count);
    for (uint64_t i = 0; i < count; i++) m_entries.emplace_back(reader, uint64_t(offset) + 2 + 12 * i);
}

uint32_t CIFD::GetOffsetOfNextIFD() const {
    return m_reader.ReadUInt32(uint64_t(m_offset) + getIfdLength() - 4);
}

const CDirectoryEntry* CIFD::GetEntry(size_t index) const {
    return index < m_entries.size() ? &m_entries[index] : nullptr;
}

const CDirectoryEntry* CIFD::GetEntryByTag(uint16_t tag) const {
    return GetEntry(
        static_cast<size_t>(std::ranges::find(m_entries, tag, &CDirectoryEntry::GetTag) - m_entries.begin()));
}

const CDirectoryEntry* CIFD::getImageOffsetsEntry() const {
    const CDirectoryEntry* strips = GetEntryByTag(StripOffsets);
    return strips ? strips : GetEntryByTag(TileOffsets);
}

const CDirectoryEntry* CIFD::getImageByteCountsEntry() const {
    const CDirectoryEntry* strips = GetEntryByTag(StripByteCounts);
    return strips ? strips : GetEntryByTag(TileByteCounts);
}

bool CIFD::HasImagePair() const {
    return std::ranges::count_if(m_entries, EntryIsImgDescr) == 2;
}

std::vector<platform::ByteView> CIFD::GetImageData() const {
    const CDirectoryEntry *offsets = getImageOffsetsEntry(), *byteCounts = getImageByteCountsEntry();
    if (!HasImagePair() || !offsets || !byteCounts ||
        (offsets->GetTag() == StripOffsets) != (byteCounts->GetTag() == StripByteCounts))
        throw std::runtime_error("Invalid image data detected!");
    if (offsets->GetPayloadCount() != byteCounts->GetPayloadCount())
        throw std::runtime_error("image offsets and length-arrays differ in size!");

    const auto positions = offsets->GetNumbers(), lengths = byteCounts->GetNumbers();
    std::vector<platform::ByteView> strips;
    strips.reserve(positions.size());
    for (size_t i = 0; i < positions.size(); i++) strips.push_back(m_reader.Read(positions[i], lengths[i]));
    return strips;
}

int CIFD::GetDataToSign(CPieces& data) const {
    if (!HasImagePair()) return noImageData;
    static constexpr std::array<uint8_t, 4> padding{};
    std::vector<platform::ByteView> payloads;
    for (const CDirectoryEntry& entry : m_entries) {
        if (EntryIsImgDescr(entry) || EntryIsToBeIgnored(entry)) continue;
        data.append(entry.GetDescriptionData());
        const platform::ByteView payload = entry.GetPayload();
        if (entry.DataIsExternal()) {
            payloads.push_back(payload);
        } else {
            data.append(payload);
            data.append(platform::ByteView(padding).subspan(payload.size()));
        }
    }
    for (platform::ByteView payload : payloads) data.append(payload);
    for (platform::ByteView strip : GetImageData()) data.append(strip);
    // Many fields that share their bytes make terabytes out of a small file.
    if (data.size() > UINT32_MAX) throw std::runtime_error("the page is larger than a file can be");
    return 0;
}
