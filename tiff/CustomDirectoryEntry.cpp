/*
 * Builds a directory entry around a payload that is only in memory, by giving a copy of it a
 * reader of its own.
 */
#include "tiff/CustomDirectoryEntry.h"

namespace {

// The payload is a file of its own, in which it stands at the beginning.
CDirectoryEntry::Data laidOut(const CConverter& converter, uint16_t tag, size_t length) {
    // Bytes 8 to 11 stay zero, which is the payload's offset. With 4 bytes or fewer they would be
    // taken for the value itself.
    CDirectoryEntry::Data entry{};
    converter.WriteUInt16(&entry[0], tag);
    converter.WriteUInt16(&entry[2], CCustomDirectoryEntry::DATATYPE);
    converter.WriteUInt32(&entry[4], static_cast<uint32_t>(length));
    return entry;
}

std::shared_ptr<const CFileReader> fileOf(const CConverter& converter, platform::ByteView payload) {
    auto file = std::make_shared<CFileReader>(platform::Bytes(payload.begin(), payload.end()));
    // Needed before the base constructor runs, which decodes the entry with this converter.
    file->SetConverter(converter);
    return file;
}

}

CCustomDirectoryEntry::CCustomDirectoryEntry(const CConverter& converter, uint16_t tag,
                                             platform::ByteView payload)
    : CDirectoryEntry(fileOf(converter, payload), laidOut(converter, tag, payload.size())) {}
