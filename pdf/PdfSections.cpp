/*
 * Reads the cross-reference sections of a PDF and registers the objects they list, with their
 * places in the file. ExtractTrailer chooses by the kind of section: ExtractTable parses lines of
 * text, ExtractXRefStream decodes binary rows. Both hand their entries to SetPdfObjArrayData,
 * except that free entries of a table go into the caller's freeItems. As the first registration of
 * a number counts, newer sections have to be read before older ones.
 */
#include <array>

#include "pdf/Numbers.h"
#include "pdf/Pdf.h"
#include "pdf/PdfHelper.h"

// Cross-reference tables and streams: which objects there are and where they lie.

namespace {
constexpr int64_t MaxObjNum = 8'388'607;  // what readers must support
constexpr int64_t MaxGenNumber = 65'535;
}

// The first registration of a number counts.
void CPdf::SetPdfObjArrayData(const XRefItem& item) {
    // Checked before m_listed grows, so a wild number can't make it larger than MaxObjNum + 1
    // entries.
    if (item.objNum < 0 || item.objNum > MaxObjNum) return;
    const auto number = static_cast<size_t>(item.objNum);
    if (number >= m_listed.size()) m_listed.resize(number + 1);
    if (m_listed[number]) return;
    // Set for free and unusable entries too, so an older section can't bring back an object that a
    // newer one gave up.
    m_listed[number] = true;
    if (item.inUse && item.offset < 0) m_lost.insert(static_cast<int>(item.objNum));
    if (!item.inUse || item.genNumber < 0 || item.genNumber > MaxGenNumber || item.offset < 0 ||
        item.offset >= static_cast<int64_t>(m_content.size()))
        return;
    // Charged before the object is made, so that a huge table meets the budget first.
    Spend(2 * sizeof(CPdfObj));
    const int objNum = static_cast<int>(item.objNum), genNumber = static_cast<int>(item.genNumber);
    auto obj = std::make_unique<CPdfObj>(objNum, genNumber, static_cast<int>(item.offset), -1);
    obj->ChargeTo(m_budget);
    obj->SetInUse(true);
    obj->SetIsCompressed(item.compressed);
    obj->SetCompressStreamObjNr(item.streamObjNum);
    (genNumber == 0 ? m_objects : m_reused).emplace(objNum, std::move(obj));
}

// False when the section can't be read, though it is there.
bool CPdf::ExtractTrailer(const CPdfTrailer& trailer, std::vector<XRefItem>& freeItems) {
    // An empty trailer only marks the document as incomplete; true lets the reading go on.
    if (trailer.GetContentLen() == 0) {
        m_isIncomplete = true;
        return true;
    }
    if (trailer.GetIsXRefStream()) return ExtractXRefStream(trailer);
    ExtractTable(trailer, freeItems);
    return true;
}

void CPdf::ExtractTable(const CPdfTrailer& trailer, std::vector<XRefItem>& freeItems) {
    // The table lies between the word "xref", four characters long, and the trailer.
    std::string_view text = std::string_view(m_content).substr(0, trailer.GetFromPos());
    text.remove_prefix(trailer.GetStartXRef() + 4);
    int64_t objNum = 0;
    bool firstEntry = true;
    while (!text.empty()) {
        // Either character ends a line, so "\r\n" leaves an empty line behind, which is skipped
        // below.
        const size_t end = std::min(text.find_first_of("\r\n"), text.size());
        std::string_view line = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));

        numbers::skipSpace(line);
        if (line.empty()) continue;
        const auto first = numbers::takeLong(line);
        const auto second = numbers::takeLong(line);
        numbers::skipSpace(line);
        // Two numbers alone, as in "0 6", open a subsection. Its count isn't used; entries are
        // numbered as they come.
        if (first && second && line.empty()) {
            // One above the limit is enough for SetPdfObjArrayData to refuse the entries that
            // follow, and counting on from there can't overflow.
            objNum = std::min(*first, MaxObjNum + 1);
            continue;
        }
        // An entry that can't be read leads nowhere.
        XRefItem item{.objNum = objNum, .offset = -1};
        // The line can't be empty here, since two numbers alone were handled above. Any letter but
        // "f" means in use.
        if (first && second) item = {objNum, *first, *second, line[0] != 'f'};
        // Some writers give the first subsection the number 1 though it begins with the head of the free
        // list.
        if (firstEntry && item.genNumber == 65535) item.objNum = 0;
        firstEntry = false;
        // After "1 5" and a first entry with generation 65535, that entry is object 0 and the next
        // one is still 1.
        if (item.objNum == objNum) ++objNum;
        if (item.inUse) {
            SetPdfObjArrayData(item);
        } else {
            // Not registered here, since that would shut out every later entry for the same
            // number.
            freeItems.push_back(item);
        }
    }
}

// Viewers that can't read a section rebuild the table, and our update would come out empty there.
bool CPdf::ExtractXRefStream(const CPdfTrailer& trailer) {
    if (trailer.get_dictionary_type() != "/XRef") {
        m_isIncomplete = true;
        return true;
    }
    std::array<int, 3> widths{};
    if (const auto w = trailer.ReadDictionaryEntry("/W")) numbers::array(w->value, widths);
    if (trailer.GetSize() < 1) return false;
    // More than 8 bytes would not fit the 64-bit value that takeField builds.
    for (const int width : widths) {
        if (width < 0 || width > 8) return false;
    }
    const size_t rowLength = widths[0] + widths[1] + widths[2];
    auto data = ReadStream(trailer);
    if (!data || rowLength == 0) return false;

    if (const auto parms = trailer.ReadDictionaryEntry("/DecodeParms")) {
        const auto number = [&](std::string_view key, int missing) {
            const auto entry = CPdfObj::ReadDictionaryEntry2(parms->value, key);
            return entry ? numbers::first(entry->value).value_or(missing) : missing;
        };
        // The numbers from 10 to 15 all say that each row names its own filter.
        const int predictor = number("/Predictor", 1);
        data =
            CPdfHelper::TransformxRef(std::move(*data), predictor >= 10 && predictor <= 15 ? 12 : predictor,
                                      std::max(number("/Columns", 1), 0));
        if (!data) return false;
    }

    auto ranges = trailer.GetIndex();
    // Without /Index the rows number the objects from 0 up to the size.
    if (ranges.empty()) ranges.push_back({0, trailer.GetSize()});
    std::string_view rows = *data;
    // Reads high byte first: 01 2C gives 300. A field of width 0 takes no bytes and yields the
    // default.
    const auto takeField = [&](size_t width, int64_t missing) {
        int64_t value = width == 0 ? missing : 0;
        for (size_t i = 0; i < width; ++i) value = value << 8 | static_cast<uint8_t>(rows[i]);
        rows.remove_prefix(width);
        return value;
    };
    for (const auto& range : ranges) {
        for (int i = 0; i < range.count; ++i) {
            if (rows.size() < rowLength) return false;
            XRefItem item{.objNum = int64_t{range.first} + i};
            // With the widths 1 2 1, the row 01 01 2C 00 is an object in use at offset 300,
            // generation 0.
            const int64_t type = takeField(widths[0], 1);
            const int64_t second = takeField(widths[1], 0);
            const int64_t third = takeField(widths[2], 0);
            if (type == 2) {
                item.compressed = true;
                // For a compressed object the second field is the number of the object stream that
                // holds it, not an offset.
                item.streamObjNum = static_cast<int>(second);
            } else if (type == 0 || type == 1) {
                item.inUse = type == 1;
                item.offset = second;
                item.genNumber = third;
            } else {
                return false;
            }
            // Unlike those of a table, free rows are registered at once.
            SetPdfObjArrayData(item);
        }
    }
    return true;
}
