/*
 * Holds the bytes of a PDF update behind a movable write position, and groups the entries for its
 * objects into cross-reference subsections.
 */
#include "pdf/ByteStream.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

void CByteStream::init(size_t oldContentSize) {
    m_bytes.clear();
    m_pos = 0;
    m_oldContentSize = oldContentSize;
}

void CByteStream::append(std::string_view bytes) {
    // replace() puts what goes beyond the end behind it.
    m_bytes.replace(m_pos, bytes.size(), bytes);
    m_pos += bytes.size();
}

void CByteStream::setseek(size_t pos) {
    // A place beyond the end becomes the end, since replace() in append would throw there.
    m_pos = std::min(pos, m_bytes.size());
}

int fileOffset(size_t offset) {
    if (offset > std::numeric_limits<int>::max()) throw std::length_error("the PDF would exceed 2 GB");
    return static_cast<int>(offset);
}

void CPdfXRefEntry::SetInUse(int offset) {
    m_free = false;
    m_offset = offset;
    m_genNumber = 0;
}

CPdfXRefContainer::CPdfXRefContainer() {
    CPdfXRefEntry head;
    head.SetFreeFlag(true);
    head.SetGenNumber(65535);
    m_xrefs.emplace_back(0).AddEntry(head);
}

void CPdfXRefContainer::AddObject(int objNum, int offset) {
    const CPdfXRef& last = m_xrefs.back();
    // The head of the free list starts at 0 and stays alone, so object 1 opens a new subsection
    // although 0 + 1 would match. After 10 and 11, object 12 joins them and 14 does not.
    if (last.GetStartObjNum() == 0 || last.GetStartObjNum() + last.GetCount() != objNum) {
        m_xrefs.emplace_back(objNum);
    }
    CPdfXRefEntry entry;
    entry.SetInUse(offset);
    m_xrefs.back().AddEntry(entry);
}

void CPdfXRefContainer::SortByObjNum() {
    std::ranges::stable_sort(m_xrefs, {}, &CPdfXRef::GetStartObjNum);
}
