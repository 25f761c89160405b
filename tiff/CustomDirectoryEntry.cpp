#include "tiff/CustomDirectoryEntry.h"

namespace {

platform::Bytes laidOut(const CConverter& converter, uint16_t tag, platform::ByteView payload) {
    constexpr size_t entryLength = 12;
    platform::Bytes bytes(entryLength);
    converter.WriteUInt16(&bytes[0], tag);
    converter.WriteUInt16(&bytes[2], CCustomDirectoryEntry::DATATYPE);
    converter.WriteUInt32(&bytes[4], static_cast<uint32_t>(payload.size()));
    converter.WriteUInt32(&bytes[8], entryLength);
    bytes.insert(bytes.end(), payload.begin(), payload.end());
    return bytes;
}

}

CCustomDirectoryEntry::CCustomDirectoryEntry(const CConverter& converter, uint16_t tag,
                                             platform::ByteView payload)
    : CCustomDirectoryEntry(converter, laidOut(converter, tag, payload)) {}
