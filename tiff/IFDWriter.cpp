/*
 * Writes a page again in one of two ways, with a new signature if there is one. writeTo lays the
 * page out afresh as directory, payloads and image data, and works out the offsets of payloads and
 * strips from start. GetNewDirectory keeps the old offsets and gives only a directory and the new
 * signature, for files whose bytes must stay put, which HasPointers detects. Both take their
 * fields from GetEntriesToWrite, so addSignature has to come before them to have an effect.
 */
#include "tiff/IFD.h"

#include <algorithm>

namespace {

// Fields whose values are, or may hold, positions in the file: SubIFDs and others for facsimiles, old-style
// JPEG, Exif, GPS, notes of camera makers, Interoperability, private data of raw pictures.
constexpr std::array<uint16_t, 11> pointers{330, 400, 513, 519, 520, 521, 34665, 34853, 37500, 40965, 50740};
constexpr uint16_t positionOfDirectory = 13;  // a data type

// Texts are followed by 1 to 4 zeros.
size_t getCharPaddingLength(const CDirectoryEntry& entry) {
    // 5 bytes get 3 zeros and 8 bytes get 4, so the padded length is a multiple of 4.
    const bool isText = entry.GetDataType().GetType() == CDirectoryEntryDatatype::Ascii;
    return isText ? 4 - entry.GetPayloadSizeInBytes() % 4 : 0;
}

}

void CIFD::addSignature(platform::ByteView signature) {
    m_newSignature.emplace(m_file->GetConverter(), signatureTag, signature);
}

void CIFD::CheckWritable() const {
    // Called for its exceptions. Only after it is the offsets entry sure to exist, so the next
    // line can use it unchecked. LONG is demanded because writeTo overwrites 4 bytes for each
    // strip.
    GetImageData();
    if (getImageOffsetsEntry()->GetDataType().GetType() != CDirectoryEntryDatatype::Long)
        throw std::runtime_error("offsets-entry has an illegal or not supported data-type");
}

bool CIFD::HasPointers() const {
    return std::ranges::any_of(m_entries, [](const CDirectoryEntry& entry) {
        // The stored code is compared because GetType gives Unknown for 13.
        return entry.GetDataType().GetTypeCode() == positionOfDirectory ||
               std::ranges::find(pointers, entry.GetTag()) != pointers.end();
    });
}

std::vector<const CDirectoryEntry*> CIFD::GetEntriesToWrite() const {
    std::vector<const CDirectoryEntry*> entries;
    for (const CDirectoryEntry& entry : m_entries) entries.push_back(&entry);
    if (!m_newSignature) return entries;
    if (const CDirectoryEntry* old = GetSignatureEntry()) {
        *std::ranges::find(entries, old) = &*m_newSignature;
    } else {
        // Keeps ascending tags ascending; when none is above, the entry goes to the end.
        const auto isAbove = [](const CDirectoryEntry* entry) { return entry->GetTag() > signatureTag; };
        entries.insert(std::ranges::find_if(entries, isAbove), &*m_newSignature);
    }
    if (entries.size() > UINT16_MAX) throw std::runtime_error("no room for another entry");
    return entries;
}

uint64_t CIFD::getSize() const {
    const auto entries = GetEntriesToWrite();
    // Has to agree with what writeTo puts out, since the link to the next page is computed from
    // it. The 6 are 2 bytes of count and 4 of link.
    uint64_t size = 12 * entries.size() + 6;
    for (const CDirectoryEntry* entry : entries)
        if (entry->DataIsExternal()) size += entry->GetPayloadSizeInBytes() + getCharPaddingLength(*entry);
    for (const Strip& strip : GetImageData()) size += strip.length;
    return size;
}

platform::Bytes CIFD::GetNewDirectory(uint64_t start, bool last) const {
    CheckWritable();
    const auto entries = GetEntriesToWrite();
    const CConverter& converter = m_file->GetConverter();
    platform::Bytes directory(2);
    converter.WriteUInt16(directory.data(), static_cast<uint32_t>(entries.size()));
    for (const CDirectoryEntry* entry : entries)
        directory.insert(directory.end(), entry->GetData().begin(), entry->GetData().end());
    const size_t next = directory.size();
    directory.resize(next + 4);
    if (m_newSignature) {
        const auto at = std::ranges::find(entries, &*m_newSignature) - entries.begin();
        // The directory now ends right behind the link, where the signature will go: with start
        // 1000 and 12 entries that is 1000 + 150.
        converter.WriteUInt32(&directory[size_t(2 + 12 * at + 8)],
                              static_cast<uint32_t>(start + directory.size()));
        CPieces signature;
        m_newSignature->AppendPayload(signature);
        signature.read([&](auto piece) { directory.insert(directory.end(), piece.begin(), piece.end()); });
    }
    directory.resize(directory.size() + directory.size() % 2);
    const uint64_t end = start + directory.size();
    if (end > UINT32_MAX) throw std::runtime_error("the file would be too large");
    if (!last) converter.WriteUInt32(&directory[next], static_cast<uint32_t>(end));
    return directory;
}

void CIFD::writeTo(platform::PendingFile& output, uint64_t start, bool last) const {
    CheckWritable();
    const uint64_t end = start + getSize();
    if (end > UINT32_MAX) throw std::runtime_error("the file would be too large");
    const auto entries = GetEntriesToWrite();
    const CConverter& converter = m_file->GetConverter();

    platform::Bytes head(12 * entries.size() + 6);  // the directory and its payloads
    converter.WriteUInt16(head.data(), static_cast<uint32_t>(entries.size()));
    size_t imageOffsets = 0;  // where they stand in the head
    size_t at = 2;
    for (const CDirectoryEntry* entry : entries) {
        std::ranges::copy(entry->GetDescriptionData(), &head[at]);
        size_t value = at + 8;
        if (entry->DataIsExternal()) {
            // The size before the insert is where the payload will begin: with start 8 and 10
            // entries, the first one lands at 8 + 126 = 134.
            converter.WriteUInt32(&head[value], static_cast<uint32_t>(start + head.size()));
            value = head.size();
            // Each entry gets its own pieces, since the new signature comes from another reader
            // than the page's fields.
            CPieces payload;
            entry->AppendPayload(payload);
            payload.read([&](auto piece) { head.insert(head.end(), piece.begin(), piece.end()); });
            head.resize(head.size() + getCharPaddingLength(*entry));
        } else {
            std::ranges::copy(entry->GetPaddedPayload(), &head[value]);
        }
        // An index and not a pointer, because head may still move as it grows. It leads into the
        // entry for a single strip and into the payload for several.
        if (entry == getImageOffsetsEntry()) imageOffsets = value;
        at += 12;
    }
    if (!last) converter.WriteUInt32(&head[at], static_cast<uint32_t>(end));

    CPieces image;
    for (const auto [offset, length] : GetImageData()) {
        // The head has its full length by now, which fixes where the image begins. With start 8, a
        // head of 200 bytes and strips of 100 and 50, the positions are 208 and 308.
        const uint64_t position = start + head.size() + image.size();
        converter.WriteUInt32(&head[imageOffsets], static_cast<uint32_t>(position));
        imageOffsets += 4;
        image.append(m_file, offset, length);
    }
    output.write(head);
    image.read([&](platform::ByteView piece) { output.write(piece); });
}
