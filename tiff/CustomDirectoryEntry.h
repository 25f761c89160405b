#pragma once

#include "tiff/DirectoryEntry.h"

// A field that no file has yet, with its payload, which has to be longer than 4 bytes.
class CCustomDirectoryEntry : public CDirectoryEntry {
public:
    static constexpr uint16_t DATATYPE = CDirectoryEntryDatatype::Undefined;

    CCustomDirectoryEntry(const CConverter& converter, uint16_t tag, platform::ByteView payload);
};
