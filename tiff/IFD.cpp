/*
 * Loads one page's directory and answers questions about it. The constructor reads the entries in
 * one go, and the lookups then work on that list in memory. GetImageData pairs image positions
 * with lengths and is the common base for measuring, signing and writing; it checks the ranges
 * against the file but reads no image bytes. GetDataToSign collects what a signature covers as
 * pieces, to be read later.
 */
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

CIFD::CIFD(std::shared_ptr<const CFileReader> file, uint32_t offset) : m_file(std::move(file)) {
    const CConverter& converter = m_file->GetConverter();
    const size_t count = converter.ReadUInt16(m_file->Read(offset, 2).data());
    // Entries and the 4-byte link to the next page together: 2 entries make 28 bytes, with the
    // link at byte 24. The sum is made in 64 bits, so an offset near the 32-bit limit can't wrap
    // round to the file's start.
    const platform::Bytes directory = m_file->Read(uint64_t(offset) + 2, count * 12 + 4);
    m_entries.reserve(count);
    for (size_t i = 0; i < count; i++) {
        CDirectoryEntry::Data data;
        std::copy_n(&directory[12 * i], data.size(), data.begin());
        m_entries.emplace_back(m_file, data);
    }
    m_next = converter.ReadUInt32(&directory[12 * count]);
}

const CDirectoryEntry* CIFD::GetEntry(size_t index) const {
    return index < m_entries.size() ? &m_entries[index] : nullptr;
}

const CDirectoryEntry* CIFD::GetEntryByTag(uint16_t tag) const {
    // For a missing tag, find gives the end, whose index equals the size, and GetEntry turns that
    // into null.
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

std::vector<CIFD::Strip> CIFD::GetImageData() const {
    const CDirectoryEntry *offsets = getImageOffsetsEntry(), *byteCounts = getImageByteCountsEntry();
    // A count of two also fits strip offsets with tile lengths, or one tag twice; the null and tag
    // comparisons rule these out.
    if (!HasImagePair() || !offsets || !byteCounts ||
        (offsets->GetTag() == StripOffsets) != (byteCounts->GetTag() == StripByteCounts))
        throw std::runtime_error("Invalid image data detected!");
    if (offsets->GetPayloadCount() != byteCounts->GetPayloadCount())
        throw std::runtime_error("image offsets and length-arrays differ in size!");

    const auto positions = offsets->GetNumbers(), lengths = byteCounts->GetNumbers();
    std::vector<Strip> strips;
    strips.reserve(positions.size());
    for (size_t i = 0; i < positions.size(); i++) {
        m_file->Check(positions[i], lengths[i]);
        strips.push_back({positions[i], lengths[i]});
    }
    return strips;
}

uint64_t CIFD::getDataLength() const {
    uint64_t length = 0;
    // A payload larger than the whole file can't be there, so its claimed size is left out.
    for (const CDirectoryEntry& entry : m_entries)
        if (entry.GetPayloadSizeInBytes() <= m_file->GetSize()) length += entry.GetPayloadSizeInBytes();
    try {
        for (const Strip& strip : GetImageData()) length += strip.length;
    } catch (const std::exception&) {  // nobody reads a damaged picture
    }
    return length;
}

int CIFD::GetDataToSign(CPieces& data) const {
    if (!HasImagePair()) return noImageData;
    std::vector<const CDirectoryEntry*> external;
    for (const CDirectoryEntry& entry : m_entries) {
        if (EntryIsImgDescr(entry) || EntryIsToBeIgnored(entry)) continue;
        // Tag, type and count only. An offset would change when the file is written anew, so
        // external payloads follow after all the fields: one SHORT adds 8 + 4 bytes here, three
        // add 8 here and 6 later.
        data.append(entry.GetDescriptionData());
        if (entry.DataIsExternal())
            external.push_back(&entry);
        else
            data.append(entry.GetPaddedPayload());
    }
    for (const CDirectoryEntry* entry : external) entry->AppendPayload(data);
    for (const auto [offset, length] : GetImageData()) data.append(m_file, offset, length);
    return 0;
}
