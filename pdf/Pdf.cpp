/*
 * Finds the objects of a document by number or reference, resolves values that may stand in
 * another object, and adds or replaces objects. Storing an object drops the signatures and page
 * numbers counted so far, because they rest on the objects as they were. Content that is built
 * grows at its end, where the position of an object is noted.
 */
#include "pdf/Pdf.h"

#include <algorithm>

#include "pdf/Concat.h"
#include "pdf/Numbers.h"

CPdfObj* CPdf::get_pdf_obj_from_map(int objNum) const {
    const auto found = m_objects.find(objNum);
    return found == m_objects.end() ? nullptr : found->second.get();
}

CPdfObj* CPdf::GetReferencedObj(std::string_view reference) const {
    const auto id = numbers::reference(reference);
    CPdfObj* obj = id ? get_pdf_obj_from_map(id->objNum) : nullptr;
    return obj && std::max(obj->GetGenNumber(), 0) == id->genNumber ? obj : nullptr;  // -1: not set
}

const CPdfObj* CPdf::FindObj(const numbers::Reference& id) const {
    const auto reused = m_reused.find(id.objNum);
    const CPdfObj* obj = reused == m_reused.end() ? get_pdf_obj_from_map(id.objNum) : reused->second.get();
    // An object of generation 0 or without one answers to any reference with its number, even "12
    // 3 R"; one of generation 2 only to "12 2 R".
    if (!obj || obj->GetGenNumber() <= 0) return obj;  // some tables call every generation 0
    return obj->GetGenNumber() == id.genNumber ? obj : nullptr;
}

CPdfObj* CPdf::GetEntryObj(const CPdfObj* obj, std::string_view key) const {
    const auto entry = ReadDictionaryEntry(obj, key);
    return entry ? GetReferencedObj(entry->value) : nullptr;
}

std::string CPdf::Resolve(std::string value, Generation generation) const {
    const CPdfObj* holder = GetReferencedObj(value);
    if (const auto id = numbers::reference(value); id && generation == AnyGeneration) holder = FindObj(*id);
    // A reference that leads nowhere comes back as its own text, just like a plain value.
    if (!holder) return value;
    Spend(holder->GetContentLen());
    // Read as if it stood in the entry itself.
    auto entry = CPdfObj::ReadDictionaryEntry2(concat("<</V ", holder->GetBody(), ">>"), "/V");
    // One step only: if the object holds another reference, that is the result. Objects that name
    // each other therefore cause no endless loop.
    return entry ? std::move(entry->value) : std::string();
}

std::string CPdf::ReadValue(const CPdfObj* obj, std::string_view key, Generation generation) const {
    auto entry = ReadDictionaryEntry(obj, key);
    return entry ? Resolve(std::move(entry->value), generation) : std::string();
}

bool CPdf::set_pdf_obj_to_map(int objNum, std::unique_ptr<CPdfObj> obj) {
    m_signatures.reset();
    m_pageNumbers.reset();
    // If the number is taken, the object passed in is destroyed on return, so no pointer to it may
    // be kept.
    return m_objects.try_emplace(objNum, std::move(obj)).second;
}

bool CPdf::update_pdf_obj_to_map(int objNum, std::unique_ptr<CPdfObj> obj) {
    const auto found = m_objects.find(objNum);
    if (found == m_objects.end()) return false;
    // The signatures hold plain pointers to objects. The assignment below destroys the old object,
    // and pointers from earlier lookups end with it.
    m_signatures.reset();
    m_pageNumbers.reset();
    found->second = std::move(obj);
    return true;
}

int CPdf::get_max_obj_num_from_map() const {
    // The list is indexed by object number, so 10 places mean 9 as the highest. It also covers
    // deleted objects, whose numbers are thus not given out as new.
    int highest = m_listed.empty() ? 0 : static_cast<int>(m_listed.size()) - 1;
    for (const auto& [key, obj] : m_objects) highest = std::max(highest, obj->GetObjNum());
    return highest;
}

std::optional<CPdfDictEntry> CPdf::ReadDictionaryEntry(const CPdfObj* obj, std::string_view key) {
    return obj ? obj->ReadDictionaryEntry(key) : std::nullopt;
}

std::optional<CPdfDictEntry> CPdf::ReadDictionaryEntryWithInDict(const CPdfObj* obj, std::string_view key) {
    return obj ? obj->ReadDictionaryEntry(key, CPdfObj::AnyDepth) : std::nullopt;
}

void CPdf::AppendToContent(std::string_view bytes, CPdfObj* obj) {
    // Called for its check alone: it throws before the content outgrows the int that offsets are
    // kept in.
    fileOffset(m_content.size() + bytes.size());
    // The length before appending is where the object begins.
    if (obj) obj->SetFromPos(GetPdfContentLen());
    m_content.append(bytes);
}
