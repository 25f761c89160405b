#include "platform/Log.h"
#include "tiff/IFD.h"

#include <algorithm>

namespace {

const platform::Logger logger("CordelTiff.IFD");

// Fields whose values are positions in the file. Values are signed, so they can't be changed to follow what
// they point to.
constexpr std::array<uint16_t, 5> pointsToPictures{330, 513, 519, 520, 521};  // SubIFDs, old-style JPEG
constexpr std::array<uint16_t, 2> pointsToRemarks{34665, 34853};              // Exif, GPS

bool oneOf(std::span<const uint16_t> tags, uint16_t tag) {
    return std::ranges::find(tags, tag) != tags.end();
}

}

void CIFD::CheckWritable() const {
    if (GetImageData().offsets->GetDataType() != CDirectoryEntry::Long)
        throw std::runtime_error("offsets-entry has an illegal or not supported data-type");
    for (const CDirectoryEntry& entry : m_entries)
        if (oneOf(pointsToPictures, entry.GetTag()))
            throw std::runtime_error("what entry " + std::to_string(entry.GetTag()) +
                                     " points to would be lost");
}

std::vector<const CDirectoryEntry*> CIFD::GetEntriesToWrite() const {
    std::vector<const CDirectoryEntry*> entries;
    for (const CDirectoryEntry& entry : m_entries) entries.push_back(&entry);
    if (m_newSignature.empty()) return entries;
    if (const CDirectoryEntry* old = GetSignatureEntry()) {
        entries[static_cast<size_t>(old - m_entries.data())] = nullptr;
    } else {
        const auto isAbove = [](const CDirectoryEntry* entry) { return entry->GetTag() > signatureTag; };
        entries.insert(std::ranges::find_if(entries, isAbove), nullptr);
    }
    if (entries.size() > UINT16_MAX) throw std::runtime_error("no room for another entry");
    return entries;
}

CIFD::Block CIFD::layOut(uint64_t start, bool last) const {
    CheckWritable();
    const ImageData image = GetImageData();
    const auto entries = GetEntriesToWrite();
    const CConverter& converter = m_reader->GetConverter();

    Block block;
    platform::Bytes& head = block.head;
    head.resize(12 * entries.size() + 6);
    converter.WriteUInt16(head.data(), static_cast<uint32_t>(entries.size()));
    size_t imageOffsets = 0;  // where they stand in the head
    size_t at = 2;
    for (const CDirectoryEntry* entry : entries) {
        const platform::ByteView payload = entry ? entry->GetPayload() : platform::ByteView(m_newSignature);
        if (entry) {
            std::ranges::copy(entry->GetDescriptionData(), &head[at]);
            if (oneOf(pointsToRemarks, entry->GetTag()))
                logger.warn("entry ", entry->GetTag(), " points to data that the new file does not have");
        } else {
            converter.WriteUInt16(&head[at], signatureTag);
            converter.WriteUInt16(&head[at + 2], CDirectoryEntry::Undefined);
            converter.WriteUInt32(&head[at + 4], static_cast<uint32_t>(payload.size()));
        }
        size_t value = at + 8;
        if (payload.size() > 4) {
            converter.WriteUInt32(&head[value], static_cast<uint32_t>(start + head.size()));
            value = head.size();
            head.insert(head.end(), payload.begin(), payload.end());
            if (entry && entry->GetDataType() == CDirectoryEntry::Ascii)
                head.resize(head.size() + 4 - payload.size() % 4);
        } else {
            std::ranges::copy(payload, &head[value]);
        }
        if (entry == image.offsets) imageOffsets = value;
        at += 12;
    }

    uint64_t position = start + head.size();
    for (platform::ByteView strip : image.strips) {
        converter.WriteUInt32(&head[imageOffsets], static_cast<uint32_t>(position));
        imageOffsets += 4;
        position += strip.size();
        block.image.append(strip);
    }
    // Then some position above did not fit its 32 bits.
    if (position > UINT32_MAX) throw std::runtime_error("the file would be too large");
    if (!last) converter.WriteUInt32(&head[at], static_cast<uint32_t>(position));
    return block;
}
