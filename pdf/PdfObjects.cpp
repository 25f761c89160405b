#include <algorithm>
#include <set>

#include "pdf/Flate.h"
#include "pdf/Numbers.h"
#include "pdf/Pdf.h"
#include "pdf/PdfHelper.h"
#include "platform/Log.h"

// The texts of the objects: parts of the file, or unpacked from object streams.

namespace {
const platform::Logger logger("CordelPDF.CPdf");

constexpr size_t MaxTextLength = 2'000'000'000;

// The offsets of a word, in ascending order.
std::vector<size_t> findAll(std::string_view text, std::string_view word) {
    std::vector<size_t> result;
    for (size_t pos = text.find(word); pos != text.npos; pos = text.find(word, pos + word.size())) {
        result.push_back(pos);
    }
    return result;
}
}

bool CPdf::IsFlateDecode(std::string_view filter) {
    const size_t open = std::min(filter.find_first_not_of('['), filter.size());
    filter = filter.substr(open, filter.find_last_not_of(']') + 1 - open);
    return CPdfHelper::StripBrackets(filter) == "/FlateDecode";
}

std::optional<std::string> CPdf::ReadStream(const CPdfObj& obj) const {
    const std::string_view data = obj.GetStreamData();
    const auto filter = obj.ReadDictionaryEntry("/Filter");
    // Compressed data know their own end, which is more reliable than /Length.
    if (filter && IsFlateDecode(filter->value)) return flate::decode(data);

    const auto entry = obj.ReadDictionaryEntry("/Length");
    std::optional<int> length;
    if (entry) {
        const CPdfObj* referenced = GetReferencedObj(entry->value);
        length =
            numbers::first(referenced ? CPdfHelper::GetObjectContent(referenced->GetContent()).value_or("")
                                      : std::string_view(entry->value));
    }
    if (!length || *length < 0 || static_cast<size_t>(*length) > data.size()) return std::nullopt;
    return std::string(data.substr(0, *length));
}

bool CPdf::RetrieveObjects() {
    const std::string_view text = m_content;
    // One pass over the file for all objects.
    const auto ends = findAll(text, "endobj");
    std::set<int> streams;
    // Entries that share an object, and streams made to grow, could ask for any amount of work and memory.
    size_t length = 0;
    for (const auto& [objNum, obj] : m_objects) {
        if (!obj->IsInUse() || objNum <= 0) continue;
        if (obj->GetIsCompressed()) {
            streams.insert(obj->GetCompressStreamObjNr());
            continue;
        }
        const size_t begin = obj->GetFromPos();
        if (begin == 0) continue;
        if (!numbers::objectHeader(text.substr(begin))) {
            logger.debug("no object header at ", begin, " for object ", objNum);
            continue;
        }
        const auto endobj = std::ranges::lower_bound(ends, begin);
        if (endobj == ends.end()) {
            logger.debug("object ", objNum, " does not end");
            return false;
        }
        const size_t end = std::min(text.find_first_not_of(" \t\n\f\r", *endobj + 6), text.size());
        obj->SetToPos(static_cast<int>(end));
        obj->SetContentView(text.substr(begin, end - begin));
        length += end - begin;
        if (length > MaxTextLength) return false;
    }
    for (const int objNum : streams) {
        const CPdfObj* stream = get_pdf_obj_from_map(objNum);
        if (!stream || stream->GetIsCompressed() || stream->get_dictionary_type() != "/ObjStm") continue;
        if (!UnpackObjectStream(*stream)) {
            logger.debug("object stream ", objNum, " cannot be unpacked");
            return false;
        }
        length += m_unpacked.back()->size();
        if (length > MaxTextLength) return false;
    }
    DebugShowObjectInfo();
    return true;
}

// Gives the objects of the stream texts as if they stood in the file.
bool CPdf::UnpackObjectStream(const CPdfObj& stream) {
    const auto data = ReadStream(stream);
    if (!data) return false;
    const auto number = [&](std::string_view key) {
        const auto entry = stream.ReadDictionaryEntry(key);
        return std::max(entry ? numbers::first(entry->value).value_or(0) : 0, 0);
    };
    const size_t count = number("/N");
    const size_t first = std::min<size_t>(number("/First"), data->size());

    struct Item {
        int objNum;
        size_t offset;
    };
    std::vector<Item> items;
    std::string_view header = std::string_view(*data).substr(0, first);
    while (items.size() < count) {
        const auto objNum = numbers::take(header);
        const auto offset = numbers::take(header);
        if (!objNum || !offset || *offset < 0) break;
        items.push_back({*objNum, first + *offset});
    }

    // Room for all, so that the texts stay where they are.
    auto texts = std::make_unique<std::string>();
    texts->reserve(data->size() + items.size() * 32);
    for (size_t i = 0; i < items.size(); ++i) {
        CPdfObj* obj = get_pdf_obj_from_map(items[i].objNum);
        if (!obj || !obj->GetIsCompressed() || obj->GetCompressStreamObjNr() != stream.GetObjNum()) continue;
        const size_t end = i + 1 < items.size() ? items[i + 1].offset : data->size();
        if (end < items[i].offset || end > data->size()) continue;
        const size_t begin = texts->size();
        const size_t length = end - items[i].offset;
        // Only overlapping objects can need more than the stream holds.
        if (begin + length + 32 > texts->capacity()) return false;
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
