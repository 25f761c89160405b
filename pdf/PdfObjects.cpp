#include <algorithm>
#include <array>
#include <set>

#include "der/TokHelp.h"
#include "pdf/Concat.h"
#include "pdf/Flate.h"
#include "pdf/Numbers.h"
#include "pdf/Pdf.h"
#include "pdf/PdfHelper.h"
#include "platform/Log.h"

// The texts of the objects: parts of the file, or unpacked from object streams.

namespace {
const platform::Logger logger("CordelPDF.CPdf");

constexpr size_t npos = std::string_view::npos;

// Headers may stand a few bytes behind the offset that a table gives.
std::string_view near(std::string_view text, size_t pos) {
    return text.substr(std::min(pos, text.size()), 100);
}

// Where the "12 0 obj" or "12 0 R" begins whose last word stands at the offset; npos when something else
// does.
size_t numbersBefore(std::string_view text, size_t pos) {
    for (const std::string_view part :
         {numbers::Space, std::string_view("0123456789"), numbers::Space, std::string_view("0123456789")}) {
        const size_t end = text.substr(0, pos).find_last_not_of(part);
        const size_t begin = end == npos ? 0 : end + 1;
        if (begin == pos) return npos;
        pos = begin;
    }
    return pos;
}
}

bool CPdf::IsFlateDecode(std::string_view filter) {
    const size_t open = std::min(filter.find_first_not_of('['), filter.size());
    filter = filter.substr(open, filter.find_last_not_of(']') + 1 - open);
    return CPdfHelper::StripBrackets(filter) == "/FlateDecode";
}

std::optional<size_t> CPdf::ReadLength(const CPdfObj& obj) const {
    const auto entry = obj.ReadDictionaryEntry("/Length");
    if (!entry) return std::nullopt;
    std::string_view value = entry->value;
    if (const CPdfObj* referenced = GetReferencedObj(value)) {
        // Its text may not be loaded yet.
        value = referenced->GetContent();
        if (value.empty()) value = near(m_content, referenced->GetFromPos());
        value = near(value, 0);
        if (!numbers::objectHeader(value)) return std::nullopt;
        value.remove_prefix(value.find("obj") + 3);
    }
    const auto length = numbers::first(value);
    return length && *length >= 0 ? std::optional<size_t>(*length) : std::nullopt;
}

std::optional<std::string> CPdf::ReadStream(const CPdfObj& obj) const {
    const std::string_view data = obj.GetStreamData();
    const auto filter = obj.ReadDictionaryEntry("/Filter");
    const bool isCompressed = filter && IsFlateDecode(filter->value);
    const auto unpack = [this](std::string_view packed) {
        size_t room = m_budget.Room();
        auto text = flate::decode(packed, room);
        Spend(m_budget.Room() - room);
        return text;
    };
    // Compressed data mostly know their own end, which is more reliable than /Length.
    if (auto text = isCompressed ? unpack(data) : std::nullopt) return text;
    const auto length = ReadLength(obj);
    if (isCompressed) return length ? unpack(data.substr(0, *length)) : std::nullopt;
    if (!length || *length > data.size()) return std::nullopt;
    Spend(*length);
    return std::string(data.substr(0, *length));
}

// The characters that the search for an object's end looks at: nearly all others are passed over.
constexpr auto mayMatter = [] {
    std::array<bool, 256> result{};
    for (const uint8_t c : {'e', 'o', 's', '(', '%'}) result[c] = true;
    return result;
}();

// Behind the "endobj" of the object that begins at the offset, or where the next object begins when there is
// none. npos when the file ends first.
size_t CPdf::FindObjectEnd(size_t begin) const {
    const std::string_view text = m_content;
    const auto stands = [&](size_t pos, std::string_view word) { return text.substr(pos).starts_with(word); };
    bool inStream = false;
    // Words in strings and comments don't count, unless a string is damaged: it reaches into the next object.
    bool isSound = true;
    const auto next = std::ranges::upper_bound(m_places, begin);
    const size_t limit = next == m_places.end() ? text.size() : *next;
    std::string_view dictionary;
    std::optional<size_t> length;
    for (size_t pos = text.find("obj", begin) + 3; pos < text.size(); ++pos) {
        const char c = text[pos];
        if (!mayMatter[static_cast<uint8_t>(c)]) continue;
        if (c == 'e') {
            if (stands(pos, "endobj")) return pos + 6;
            if (stands(pos, "endstream")) inStream = false;
        } else if (c == 'o' && !inStream && stands(pos, "obj")) {
            const size_t next = numbersBefore(text, pos);
            if (next != npos && next > begin && CTokHelp::isLineEnd(text[next - 1])) return next;
        } else if (c == 's' && !inStream && stands(pos, "stream")) {
            const std::string_view before = CPdfHelper::Trim(text.substr(begin, pos - begin));
            if (!before.ends_with(">>")) continue;
            inStream = true;
            if (dictionary.empty()) {
                dictionary = before;
                CPdfObj obj;
                obj.SetContentView(dictionary);
                length = ReadLength(obj);
            }
            // Any byte may stand in the data, so they are passed over when their length is right.
            const size_t data = text.find_first_not_of("\r\n", pos + 6);
            if (data == npos || !length || *length > text.size() - data) continue;
            const std::string_view rest = near(text, data + *length);
            if (CPdfHelper::Trim(rest).starts_with("endstream")) pos = data + *length - 1;
        } else if (c == '(' && !inStream && isSound) {
            const auto string = CPdfHelper::ReadString(text.substr(pos, std::max(limit, pos) - pos));
            isSound = string.has_value();
            if (string) pos += string->size() - 1;
        } else if (c == '%' && !inStream && isSound) {
            pos = std::min(text.find_first_of("\r\n", pos), text.size());
        }
    }
    return npos;
}

bool CPdf::RetrieveObjects() {
    const std::string_view text = m_content;
    std::set<int> streams;
    for (const ObjectMap* objects : {&m_objects, &m_reused})
        for (const auto& [objNum, obj] : *objects) m_places.push_back(obj->GetFromPos());
    std::ranges::sort(m_places);
    for (const auto& [objNum, obj] : m_objects) {
        if (!obj->IsInUse() || objNum <= 0) continue;
        if (obj->GetIsCompressed()) {
            streams.insert(obj->GetCompressStreamObjNr());
            continue;
        }
        const size_t begin = obj->GetFromPos();
        if (begin == 0) continue;
        const auto header = numbers::objectHeader(near(text, begin));
        if (!header) {
            logger.debug("no object header at ", begin, " for object ", objNum);
            continue;
        }
        // Another generation does no harm.
        if (header->objNum != objNum) {
            logger.debug("at ", begin, " lies object ", header->objNum, " instead of ", objNum);
            m_lost.insert(objNum);
            continue;
        }
        const size_t endobj = FindObjectEnd(begin);
        if (endobj == npos) {
            logger.warn("object ", objNum, " does not end");
            return false;
        }
        const size_t end = std::min(text.find_first_not_of(" \t\n\f\r", endobj), text.size());
        Spend(end - begin);  // objects may share a text
        obj->SetToPos(static_cast<int>(end));
        const std::string_view whole = text.substr(begin, end - begin);
        if (text.substr(0, endobj).ends_with("endobj")) {
            obj->SetContentView(whole);
        } else {
            obj->SetContent(concat(whole, "endobj\r\n"));
        }
    }
    for (const int objNum : streams) {
        const CPdfObj* stream = get_pdf_obj_from_map(objNum);
        if (!stream || stream->GetIsCompressed()) continue;
        if (!stream->GetBody().starts_with("<<") || stream->get_dictionary_type() != "/ObjStm" ||
            !UnpackObjectStream(*stream)) {
            logger.warn("object stream ", objNum, " cannot be unpacked");
            return false;
        }
    }
    DebugShowObjectInfo();
    m_isIncomplete = m_isIncomplete && HoldsUnlistedObjects();
    // Viewers that look for a lost object rebuild the table and show the document, but not what we would make
    // of it. Some programs leave entries behind that nobody looks for.
    return (m_lost.empty() && !m_isIncomplete) || !NeedsLostObjects();
}

// Programs that write a document anew may leave the old /Prev in it, and references to what they left out.
bool CPdf::HoldsUnlistedObjects() const {
    const std::string_view text = m_content;
    for (size_t pos = text.find("obj"); pos != npos; pos = text.find("obj", pos + 3)) {
        const size_t begin = numbersBefore(text, pos);
        const auto header = begin == npos ? std::nullopt : numbers::objectHeader(text.substr(begin));
        if (header && !IsListed(header->objNum)) return true;
    }
    return false;
}

// Whether one of them can be reached from the trailer.
bool CPdf::NeedsLostObjects() const {
    std::set<int> seen;
    std::vector<const CPdfObj*> open{&m_lastTrailer};
    while (!open.empty()) {
        const std::string_view text = open.back()->GetHead();
        open.pop_back();
        for (const auto& id : numbers::allReferences(text)) {
            if (!seen.insert(id.objNum).second) continue;
            if (m_lost.contains(id.objNum) || (m_isIncomplete && !IsListed(id.objNum))) {
                logger.warn("the table doesn't lead to object ", id.objNum);
                return true;
            }
            if (const CPdfObj* obj = get_pdf_obj_from_map(id.objNum)) open.push_back(obj);
        }
    }
    return false;
}

// Updates do without them, so what is wrong with one refuses no document.
void CPdf::RetrieveReusedObjects() {
    const std::string_view text = m_content;
    for (const auto& [objNum, obj] : m_reused) {
        const size_t begin = obj->GetFromPos();
        if (numbers::objectHeader(near(text, begin)) != numbers::Reference{objNum, obj->GetGenNumber()})
            continue;
        const size_t end = FindObjectEnd(begin);
        Spend(std::min(end, text.size()) - begin);
        if (end == npos) continue;
        obj->SetToPos(static_cast<int>(end));
        obj->SetContentView(text.substr(begin, end - begin));
    }
}

// Gives the objects of the stream texts as if they stood in the file.
bool CPdf::UnpackObjectStream(const CPdfObj& stream) {
    const auto data = ReadStream(stream);
    if (!data) return false;
    const auto number = [&](std::string_view key) {
        return std::max(numbers::first(ReadValue(&stream, key)).value_or(0), 0);
    };
    const size_t count = number("/N");
    const size_t first = std::min<size_t>(number("/First"), data->size());

    struct Item {
        int objNum;
        size_t offset;
    };
    constexpr size_t headerRoom = 32;
    std::vector<Item> items;
    std::string_view header = std::string_view(*data).substr(0, first);
    while (items.size() < count) {
        const auto objNum = numbers::take(header);
        const auto offset = numbers::take(header);
        if (!objNum || !offset || *offset < 0) return false;
        Spend(sizeof(Item) + headerRoom);
        items.push_back({*objNum, first + *offset});
    }

    // Room for all, so that the texts stay where they are.
    auto texts = std::make_unique<std::string>();
    texts->reserve(data->size() + items.size() * headerRoom);
    for (size_t i = 0; i < items.size(); ++i) {
        CPdfObj* obj = get_pdf_obj_from_map(items[i].objNum);
        if (!obj || !obj->GetIsCompressed() || obj->GetCompressStreamObjNr() != stream.GetObjNum()) continue;
        const size_t end = i + 1 < items.size() ? items[i + 1].offset : data->size();
        if (end < items[i].offset || end > data->size()) continue;
        const size_t begin = texts->size();
        const size_t length = end - items[i].offset;
        // Only overlapping objects can need more than the stream holds.
        if (begin + length + headerRoom > texts->capacity()) return false;
        texts->append(std::to_string(items[i].objNum)).append(" 0 obj\r\n");
        texts->append(*data, items[i].offset, length).append("endobj\r\n");
        obj->SetContentView(std::string_view(*texts).substr(begin));
    }
    m_unpacked.push_back(std::move(texts));
    return true;
}

void CPdf::DebugShowObjectInfo() const {
    if (!logger.enabled(platform::LogLevel::trace)) return;
    logger.trace("number | generation | from | to | compressed | in use | text");
    for (const auto& [objNum, obj] : m_objects) {
        std::string text(obj->GetContent().substr(0, 150));
        std::ranges::replace_if(
            text, [](char c) { return c == '\r' || c == '\n'; }, ' ');
        logger.trace(objNum, " | ", obj->GetGenNumber(), " | ", obj->GetFromPos(), " | ", obj->GetToPos(),
                     " | ", obj->GetIsCompressed() ? 'C' : '-', " | ", obj->IsInUse() ? 'n' : 'f', " | ",
                     text);
    }
}
