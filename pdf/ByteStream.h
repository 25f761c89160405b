#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "platform/LargePages.h"

// The bytes of an update while it is written. Normally they follow the old file, whose length is the old
// content size, so that a file offset is getoldcontentsize() + tell(). When the old file was put into the
// stream first, tell() alone is the offset.
class CByteStream {
public:
    void init(size_t oldContentSize);
    // Writes at the write position, over what stands there.
    void append(std::string_view bytes);
    void reserve(size_t size) {
        m_bytes.reserve(size);
        platform::wishLargePages(m_bytes.data(), size);
    }
    // Everything up to the write position; valid until the next append.
    std::string_view data() const { return std::string_view(m_bytes).substr(0, m_pos); }
    size_t tell() const { return m_pos; }
    // To overwrite a placeholder: save tell(), go there, append, go back to the saved position.
    void setseek(size_t pos);
    size_t getoldcontentsize() const { return m_oldContentSize; }
    void setoldcontentsize(size_t size) { m_oldContentSize = size; }

private:
    std::string m_bytes;
    size_t m_pos = 0;
    size_t m_oldContentSize = 0;
};

// A place in a file that is written. Throws std::length_error when a table could not name it.
int fileOffset(size_t offset);

// Where one object of an update lies in the file.
class CPdfXRefEntry {
public:
    int GetOffset() const { return m_offset; }
    void SetOffset(int offset) { m_offset = offset; }
    int GetGenNumber() const { return m_genNumber; }
    void SetGenNumber(int n) { m_genNumber = n; }
    bool GetFreeFlag() const { return m_free; }
    void SetFreeFlag(bool isFree) { m_free = isFree; }
    // In use at this offset, generation 0.
    void SetInUse(int offset);

private:
    int m_offset = 0;
    int m_genNumber = 0;
    bool m_free = false;
};

// A subsection: entries for consecutive object numbers.
class CPdfXRef {
public:
    explicit CPdfXRef(int startObjNum = 0) : m_startObjNum(startObjNum) {}
    void AddEntry(const CPdfXRefEntry& entry) { m_entries.push_back(entry); }
    const std::vector<CPdfXRefEntry>& GetEntries() const { return m_entries; }
    int GetCount() const { return static_cast<int>(m_entries.size()); }
    int GetStartObjNum() const { return m_startObjNum; }
    void SetStartObjNum(int n) { m_startObjNum = n; }

private:
    std::vector<CPdfXRefEntry> m_entries;
    int m_startObjNum;
};

// The subsections that one update writes; the first one is the head of the free list.
class CPdfXRefContainer {
public:
    CPdfXRefContainer();
    // An object in use at this file offset; objects with consecutive numbers share a subsection.
    void AddObject(int objNum, int offset);
    const std::vector<CPdfXRef>& GetXRefs() const { return m_xrefs; }
    int GetCount() const { return static_cast<int>(m_xrefs.size()); }
    void SortByObjNum();

private:
    std::vector<CPdfXRef> m_xrefs;
};
