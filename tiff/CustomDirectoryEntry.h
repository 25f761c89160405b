#pragma once

#include "tiff/DirectoryEntry.h"

// A field that no file has yet. It brings its bytes along, laid out as a file has them: the entry, then the
// payload, which has to be longer than 4 bytes.
class CCustomDirectoryEntry : public CDirectoryEntry {
public:
    static constexpr uint16_t DATATYPE = CDirectoryEntryDatatype::Undefined;

    CCustomDirectoryEntry(const CConverter& converter, uint16_t tag, platform::ByteView payload);
    CCustomDirectoryEntry(const CCustomDirectoryEntry&) = delete;
    CCustomDirectoryEntry& operator=(const CCustomDirectoryEntry&) = delete;

private:
    CCustomDirectoryEntry(const CConverter& converter, platform::Bytes bytes)
        : CDirectoryEntry(CFileReader(bytes, converter), 0), m_bytes(std::move(bytes)) {}

    platform::Bytes m_bytes;  // moved, they stay where the base class reads them
};
