#pragma once

#include "platform/Files.h"
#include "tiff/CustomDirectoryEntry.h"

#include <optional>

// One page of a TIFF file: its directory and what that leads to.
class CIFD {
public:
    static constexpr uint16_t signatureTag = 50571;
    static constexpr int noImageData = -10202;

    CIFD(std::shared_ptr<const CFileReader> file, uint32_t offset);

    uint32_t GetOffsetOfNextIFD() const { return m_next; }  // 0 after the last page
    uint32_t getIfdLength() const { return countEntries() * 12 + 6; }
    uint32_t countEntries() const { return static_cast<uint32_t>(m_entries.size()); }

    // Each of these gives null when there is none; by tag, the first one.
    const CDirectoryEntry* GetEntry(size_t index) const;
    const CDirectoryEntry* GetEntryByTag(uint16_t tag) const;
    const CDirectoryEntry* getImageOffsetsEntry() const;     // where strips or tiles are
    const CDirectoryEntry* getImageByteCountsEntry() const;  // and how long
    const CDirectoryEntry* GetSignatureEntry() const { return GetEntryByTag(signatureTag); }

    // Of all that the page leads to. What several fields share counts for each.
    uint64_t getDataLength() const;

    // What a signature of this page covers: everything but positions in the file and signatures, so it stays
    // the same when the file is written anew. Leads into the file. 0 or noImageData; throws for damaged
    // pages.
    int GetDataToSign(CPieces& data) const;

    // --- IFDWriter.cpp

    // For the next writing; replaces the page's signature. It has more than 4 bytes.
    void addSignature(platform::ByteView signature);

    // Throws when the page can't be written.
    void CheckWritable() const;

    // Whether it leads to what is found by its position in the file. Such values are signed, so they can't
    // follow what they point to, and the file has to keep its bytes where they are.
    bool HasPointers() const;
    // In place of the old one, at the end of such a file, with the new signature behind it.
    platform::Bytes GetNewDirectory(uint64_t start, bool last) const;

    uint64_t getSize() const;  // as written: the directory, its payloads and the image data
    void writeTo(platform::PendingFile& output, uint64_t start, bool last) const;

private:
    bool HasImagePair() const;  // strips or tiles, not both
    struct Strip {
        uint32_t offset, length;
    };
    std::vector<Strip> GetImageData() const;
    std::vector<const CDirectoryEntry*> GetEntriesToWrite() const;

    std::shared_ptr<const CFileReader> m_file;
    uint32_t m_next = 0;
    std::vector<CDirectoryEntry> m_entries;
    std::optional<CCustomDirectoryEntry> m_newSignature;
};
