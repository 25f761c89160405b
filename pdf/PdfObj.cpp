#include "pdf/PdfObj.h"

#include <algorithm>

#include "pdf/Numbers.h"
#include "pdf/PdfHelper.h"

namespace {
constexpr std::string_view LineEnds = "\r\n";

// Where the stream data of an object begin: behind ">>", "stream" and its line end. npos without stream.
size_t streamData(std::string_view text) {
    if (text.find("stream") == text.npos) return text.npos;
    const size_t end = CPdfObj::GetDictionaryEnd(text);
    if (end == text.npos) return text.npos;
    std::string_view rest = text.substr(end);
    numbers::skipSpace(rest);
    if (!rest.starts_with("stream")) return text.npos;
    rest.remove_prefix(6);
    return std::min(text.find_first_not_of(LineEnds, text.size() - rest.size()), text.size());
}

std::string_view withoutStream(std::string_view text) {
    return text.substr(0, streamData(text));
}
}

void CPdfObj::CopyFrom(const CPdfObj& other) {
    SetContent(std::string(other.GetContent()));
    m_objNum = other.m_objNum;
    m_genNumber = other.m_genNumber;
    m_fromPos = other.m_fromPos;
    m_toPos = other.m_toPos;
    m_type = other.m_type;
    m_inUse = other.m_inUse;
}

std::string_view CPdfObj::GetContent() const {
    return std::visit([](const auto& text) { return std::string_view(text); }, m_text);
}

std::string_view CPdfObj::GetBody() const {
    const std::string_view text = GetContent();
    const size_t header = text.find("obj"), end = text.rfind("endobj");
    if (header == text.npos || end == text.npos || end < header + 3) return {};
    return CPdfHelper::Trim(text.substr(header + 3, end - header - 3));
}

std::string_view CPdfObj::GetHead() const {
    const std::string_view head = withoutStream(GetContent());
    if (m_budget) m_budget->SpendLook(head.size());
    return head;
}

std::string_view CPdfObj::GetStreamData() const {
    const std::string_view text = GetContent();
    return text.substr(std::min(streamData(text), text.size()));
}

std::string CPdfObj::get_dictionary_type() const {
    const auto entry = ReadDictionaryEntry2(GetHead(), "/Type");
    return entry ? entry->value : std::string();
}

std::string CPdfObj::get_dictionary_subtype() const {
    const auto entry = ReadDictionaryEntry2(GetHead(), "/Subtype");
    return entry ? entry->value : std::string();
}

std::optional<CPdfDictEntry> CPdfObj::ReadDictionaryEntry(std::string_view key, Depth depth,
                                                          bool names) const {
    const std::string_view text = GetHead();
    auto found = ReadDictionaryEntry2(text, key, {.depth = depth, .names = names});
    if (!found) return found;
    auto later = ReadDictionaryEntry2(text, key,
                                      {.depth = depth,
                                       .names = names,
                                       .minPos = found->keyPos + key.size(),
                                       .maxLen = found->value.size() + 100});
    return later ? later : found;
}

bool CPdfObj::AddDictionaryEntry(std::string_view entry) {
    std::string text(GetContent());
    size_t end = GetDictionaryEnd(text);
    if (end == text.npos) return false;
    end -= 2;
    text.insert(end, entry);
    if (!entry.empty() && LineEnds.find(entry.back()) == LineEnds.npos)
        text.insert(end + entry.size(), LineEnds);
    SetContent(std::move(text));
    return true;
}

bool CPdfObj::AddDictionaryEntry(std::string_view key, std::string_view value) {
    return AddDictionaryEntry(std::string(key).append(" ").append(value).append(LineEnds));
}

bool CPdfObj::DeleteDictionaryEntry(std::string_view key, bool names) {
    const auto entry = ReadDictionaryEntry(key, TopLevel, names);
    if (!entry) return false;
    SetContent(std::string(GetContent()).erase(entry->keyPos, entry->valueEnd - entry->keyPos));
    return true;
}

bool CPdfObj::ReplaceDictionaryEntry(std::string_view key, std::string_view value) {
    auto entry = ReadDictionaryEntry(key, TopLevel);
    if (!entry) entry = ReadDictionaryEntry(key, AnyDepth);
    if (!entry) return false;
    const std::string replacement = std::string(key).append(" ").append(value);
    SetContent(
        std::string(GetContent()).replace(entry->keyPos, entry->valueEnd - entry->keyPos, replacement));
    return true;
}

void CPdfObj::AddStream(std::string_view data) {
    std::string text(GetContent().substr(0, GetContent().find("endobj")));
    text.append("stream\n").append(data).append("\nendstream\nendobj\n\n");
    SetContent(std::move(text));
}

void CPdfObj::ReplaceStream(std::string_view data) {
    DeleteDictionaryEntry("/Filter");
    DeleteDictionaryEntry("/DecodeParms");
    const std::string_view head = GetHead();
    const size_t end = head.rfind(">>");
    if (end == head.npos) return;
    SetContent(std::string(head.substr(0, end)).append(">>\r\n"));
    AddStream(data);
    const std::string length = std::to_string(data.size());
    if (!ReplaceDictionaryEntry("/Length", length)) AddDictionaryEntry("/Length", length);
}

void CPdfObj::UpdateLengthTag() {
    const std::string_view text = GetContent();
    const size_t begin = streamData(text);
    if (begin == text.npos) return;
    const size_t end = text.find("endstream", begin);
    if (end == text.npos) return;
    // One line end byte stands before "endstream".
    const size_t length = end > begin ? end - begin - 1 : 0;
    ReplaceDictionaryEntry("/Length", std::to_string(length));
}

std::optional<std::string> CPdfObj::GetArrayContent() const {
    const std::string_view text = GetContent();
    const size_t open = text.find('[');
    const size_t close = text.find(']');
    if (open == text.npos || close == text.npos || close < open) return std::nullopt;
    return std::string(text.substr(open, close - open + 1));
}

void CPdfObj::GetIdFromReference(std::string_view text) {
    auto objNum = numbers::take(text);
    if (!objNum) {
        // A key may stand in front.
        numbers::skipSpace(text);
        text.remove_prefix(std::min(text.find_first_of(numbers::Space), text.size()));
        objNum = numbers::take(text);
    }
    const auto genNumber = numbers::take(text);
    if (!objNum || !genNumber) return;
    m_objNum = *objNum;
    m_genNumber = *genNumber;
}

bool CPdfObj::GetIdFromReferenceArray(std::string_view text, int index) {
    const auto references = numbers::references(text);
    if (index < 0 || static_cast<size_t>(index) >= references.size()) return false;
    m_objNum = references[index].objNum;
    m_genNumber = references[index].genNumber;
    return true;
}

int CPdfObj::GetNumberOfIDs(std::string_view text) {
    return static_cast<int>(numbers::references(text).size());
}

CPdfObj::ContentType CPdfObj::check_object_type(std::string_view text) {
    const size_t header = text.find("obj");
    const bool holdsArray = numbers::objectHeader(text) && text.find('[', header + 4) != text.npos;
    return holdsArray ? Array : Unknown;
}
