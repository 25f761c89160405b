#pragma once

#include "tiff/DirectoryEntry.h"

// One page of a TIFF file: its directory and what that leads to.
class CIFD {
public:
    static constexpr uint16_t signatureTag = 50571;
    static constexpr int noImageData = -10202;

    CIFD(const CFileReader& reader, uint32_t offset);

    uint32_t GetOffsetOfNextIFD() const;  // 0 after the last page
    uint32_t getIfdLength() const { return static_cast<uint32_t>(m_entries.size()) * 12 + 6; }
    const CDirectoryEntry* GetEntryByTag(uint16_t tag) const;  // the first one, or null

    // The signature that the file has on this page, or null.
    const CDirectoryEntry* GetSignatureEntry() const { return GetEntryByTag(signatureTag); }

    // What a signature of this page covers: everything but positions in the file and signatures, so it stays
    // the same when the file is written anew. Leads into the file. 0 or noImageData; throws for damaged
    // pages.
    int GetDataToSign(CPieces& data) const;

    // --- IFDWriter.cpp

    // For the next writing; replaces the page's signature.
    void addSignature(platform::Bytes signature) { m_newSignature = std::move(signature); }

    // Throws when the page can't move to another place in a file without damage.
    void CheckWritable() const;

    // A page as it is written: the directory and its payloads, then the image data.
    struct Block {
        platform::Bytes head;
        CPieces image;
        uint64_t size() const { return head.size() + image.size(); }
    };
    Block layOut(uint64_t start, bool last) const;

private:
    struct ImageData {
        const CDirectoryEntry* offsets;
        std::vector<platform::ByteView> strips;  // or tiles
    };
    bool HasImagePair() const;  // strips or tiles: where they are and how long
    ImageData GetImageData() const;
    std::vector<const CDirectoryEntry*> GetEntriesToWrite() const;  // null stands for the new signature

    const CFileReader* m_reader;
    uint32_t m_offset;
    std::vector<CDirectoryEntry> m_entries;
    platform::Bytes m_newSignature;
};
