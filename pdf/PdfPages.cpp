/*
 * Walks from the trailer's /Root over the catalog to the page tree and reads page boxes, rotation
 * and content streams, and on the other side writes new numbered objects as PDF text. The lookups
 * need a loaded object map and m_lastTrailer, as they resolve references through both. Page
 * indexes and page numbers rest on the same flattened list of the tree. New objects are numbered
 * on from m_objNum, which CreateObject advances, and CreateRoot builds the catalog on top of it.
 */
#include <algorithm>
#include <set>

#include "pdf/Numbers.h"
#include "pdf/Pdf.h"
#include "pdf/PdfError.h"
#include "pdf/PdfHelper.h"
#include "platform/Log.h"

// Catalog, page tree, and the objects of a file that is built.

namespace {
const platform::Logger logger("CordelPDF.CPdf");
}

// All pages below a /Pages object, in their order.
std::vector<CPdfObj*> CPdf::GetPages(const CPdfObj* pages) const {
    std::vector<CPdfObj*> result;
    std::vector<numbers::Reference> open;
    // Each object is looked at once, so a tree that contains itself still ends. A page met again
    // is found here and listed again, while an inner node met again adds nothing.
    std::unordered_map<int, CPdfObj*> seen;  // null: no page
    const auto openKids = [&](const CPdfObj& node) {
        const auto kids = numbers::references(ReadValue(&node, "/Kids"));
        // Pushed in reverse, because the stack is emptied from its end: kids 4, 5, 6 come off as
        // 4, 5, 6, and the kids of 4 come before 5.
        open.insert(open.end(), kids.rbegin(), kids.rend());
    };
    if (pages) {
        seen.emplace(pages->GetObjNum(), nullptr);
        openKids(*pages);
    }
    while (!open.empty()) {
        const int objNum = open.back().objNum;
        open.pop_back();
        const auto [place, isNew] = seen.emplace(objNum, nullptr);
        CPdfObj* node = isNew ? get_pdf_obj_from_map(objNum) : nullptr;
        // /Kids decides before /Type, so an inner node with a wrong type is still descended into.
        if (node && node->ReadDictionaryEntry("/Kids")) {
            openKids(*node);
        } else if (node && Resolve(node->get_dictionary_type()) == "/Page") {
            place->second = node;
        }
        if (place->second) result.push_back(place->second);  // a page may be listed twice
    }
    return result;
}

// False, and nothing changed, without four numbers. Each of them may be an object of its own.
bool CPdf::ReadBox(const CPdfObj& obj, std::string_view key, std::array<int, 4>& box) const {
    const std::string array = ReadValue(&obj, key);
    std::string_view rest = array;
    rest.remove_prefix(std::min(rest.find('[') + 1, rest.size()));
    // The length is given because the set contains a zero byte, at which a plain literal would
    // end.
    constexpr std::string_view Ends{" \t\n\v\f\r\0%]", 9};
    std::array<int, 4> found{};
    for (int& number : found) {
        numbers::skipSpace(rest);
        const CPdfObj* object = GetReferencedObj(rest);
        // In "[0 0 12 0 R 842]" the third number is taken from the body of object 12. The
        // reference is then skipped as a whole, a plain number up to the next delimiter.
        if (numbers::array(object ? object->GetBody() : rest, {&number, 1}) == 0) return false;
        if (!numbers::takeReference(rest))
            rest.remove_prefix(std::min(rest.find_first_of(Ends), rest.size()));
    }
    box = found;
    return true;
}

// The index counts from 0. Starting at the page and going up by /Parent, the nearest node that has
// a value decides; the set of seen nodes ends a loop among the parents.
std::optional<CPdf::Page> CPdf::GetPdfPageObject(const CPdfObj* pages, int index) const {
    const auto all = GetPages(pages);
    if (index < 0 || static_cast<size_t>(index) >= all.size()) {
        logger.debug("no page with index ", index, " among ", all.size());
        return std::nullopt;
    }
    Page page{.obj = all[index]};

    // Box and rotation may be inherited.
    bool hasBox = false;
    bool hasCropBox = false;
    bool hasRotation = false;
    std::set<const CPdfObj*> seen;
    for (const CPdfObj* node = page.obj;
         node && seen.insert(node).second && !(hasBox && hasCropBox && hasRotation);) {
        if (!hasBox) hasBox = ReadBox(*node, "/MediaBox", page.mediaBox);
        if (!hasCropBox) hasCropBox = ReadBox(*node, "/CropBox", page.cropBox);
        if (const auto rotation = node->ReadDictionaryEntry("/Rotate"); rotation && !hasRotation) {
            page.rotation = numbers::first(Resolve(rotation->value)).value_or(0) % 360;
            // The remainder keeps the sign in C++, so -90 stays -90 and becomes 270 here, while
            // 450 has already become 90.
            if (page.rotation < 0) page.rotation += 360;
            hasRotation = true;
        }
        node = GetEntryObj(node, "/Parent");
    }
    // These names refer into the media box, so the swaps change it in place. Both boxes need
    // ordered corners before they are intersected.
    auto& [left, bottom, right, top] = page.mediaBox;
    if (left > right) std::swap(left, right);
    if (bottom > top) std::swap(bottom, top);
    auto& crop = page.cropBox;
    if (crop[0] > crop[2]) std::swap(crop[0], crop[2]);
    if (crop[1] > crop[3]) std::swap(crop[1], crop[3]);
    // A crop box of -10 -10 600 400 in a media box of 0 0 595 842 becomes 0 0 595 400. Without an
    // overlap the media box takes its place.
    crop = {std::max(crop[0], left), std::max(crop[1], bottom), std::min(crop[2], right),
            std::min(crop[3], top)};
    if (!hasCropBox || crop[0] >= crop[2] || crop[1] >= crop[3]) crop = page.mediaBox;
    return page;
}

// A single object without stream data, such as an array, goes on to the loop. One unreadable part
// gives up the whole content, while a page without /Contents gives an empty text.
std::optional<std::string> CPdf::ReadPageContent(const CPdfObj& page) const {
    const CPdfObj* single = GetEntryObj(&page, "/Contents");
    if (single) Spend(single->GetContentLen());
    if (single && !single->GetStreamData().empty()) return ReadStream(*single);
    std::string content;
    for (const auto& id : numbers::references(ReadValue(&page, "/Contents"))) {
        const CPdfObj* part = get_pdf_obj_from_map(id.objNum);
        // Charged for every mention, since a page may list the same stream many times.
        if (part) Spend(part->GetContentLen());
        const auto data = part ? ReadStream(*part) : std::nullopt;
        if (!data) return std::nullopt;
        // The line break keeps the last token of one part from joining the first of the next, as
        // "1" and "2" would to "12".
        content.append(*data).append("\n");
    }
    return content;
}

// Page numbers count from 1, and 0 means that the object is no page or the generation isn't 0. The
// table is built at the first call and kept; a page listed twice has its last number.
int CPdf::GetPageNoFromObjRef(int objNum, int genNumber) {
    if (!m_lastTrailer.GetEncrypt().empty()) return PdfError::encrypted;
    const CPdfObj* tree = GetPageTree();
    if (!tree) return PdfError::badStructure;
    if (!m_pageNumbers) {
        m_pageNumbers.emplace();
        int number = 0;
        for (const CPdfObj* page : GetPages(tree)) (*m_pageNumbers)[page->GetObjNum()] = ++number;
    }
    const auto found = m_pageNumbers->find(objNum);
    return found == m_pageNumbers->end() || genNumber != 0 ? 0 : found->second;
}

CPdfObj* CPdf::GetCatalog() const {
    return GetReferencedObj(m_lastTrailer.GetRoot());
}

CPdfObj* CPdf::GetPageTree() const {
    return GetEntryObj(GetCatalog(), "/Pages");
}

CPdfObj* CPdf::GetAcroFormObj() const {
    return GetEntryObj(GetCatalog(), "/AcroForm");
}

// A form written directly into the catalog has no object of its own, so its fields stand in the
// catalog's text.
CPdfObj* CPdf::GetObjWithFieldsEntry() const {
    CPdfObj* catalog = GetCatalog();
    const auto form = ReadDictionaryEntry(catalog, "/AcroForm");
    return form && !numbers::reference(form->value) ? catalog : GetAcroFormObj();
}

std::string CPdf::get_pdf_da_attribute() const {
    for (const auto& [objNum, obj] : m_objects) {
        if (auto entry = obj->ReadDictionaryEntry("/DA")) return std::move(entry->value);
    }
    return {};
}

// The map owns the object, the caller gets a plain pointer. With m_objNum at 7, a dictionary
// begins "8 0 obj" and "<<"; types other than dictionary and array get the content without
// brackets.
CPdfObj* CPdf::CreateObject(std::string_view comment, std::string_view content, CPdfObj::ContentType type) {
    const int objNum = m_objNum + 1;
    std::string text = std::to_string(objNum) + " 0 obj\r\n";
    if (type == CPdfObj::Dictionary) text += "<<\r\n";
    if (type == CPdfObj::Array) text += "[";
    // The line end closes the comment, which would otherwise take in the content.
    if (!comment.empty()) text.append("%").append(comment).append("\r\n");
    text += content;
    if (type == CPdfObj::Dictionary) text += "\r\n>>";
    if (type == CPdfObj::Array) text += "]";
    text += "\r\nendobj\r\n\r\n";

    // The offsets are -1 because the object has no place in the file that was read.
    auto obj = std::make_unique<CPdfObj>(objNum, 0, -1, -1);
    obj->SetContent(std::move(text));
    obj->SetObjectType(type);
    CPdfObj* created = obj.get();
    set_pdf_obj_to_map(m_objNum, std::move(obj));
    m_objNum = objNum;
    return created;
}

CPdfObj* CPdf::CreateRoot(const RootEntries& entries) {
    CPdfObj* root = CreateObject("", "", CPdfObj::Dictionary);
    m_rootObjNum = root->GetObjNum();
    root->AddDictionaryEntry("\t/Type", "/Catalog");
    root->AddDictionaryEntry("\t/OpenAction", entries.openAction);
    root->AddDictionaryEntry("\t/Names", entries.names);
    root->AddDictionaryEntry("\t/Lang", "(de-DE)");
    root->AddDictionaryEntry("\t/Pages", entries.pages);
    root->AddDictionaryEntry("\t/Collection", "<</View/T /Type/Collection " + entries.collection + ">>");
    if (!entries.metadata.empty()) root->AddDictionaryEntry("\t/Metadata", entries.metadata);
    if (!entries.pageLabels.empty()) root->AddDictionaryEntry("\t/PageLabels", entries.pageLabels);
    if (!entries.outputIntents.empty()) root->AddDictionaryEntry("\t/OutputIntents", entries.outputIntents);
    return root;
}

// Replaces the whole text of the object but keeps its number and generation. "/Fields [5 0 R"
// becomes "[5 0 R ]", and "5 0 R]" becomes "[ 5 0 R]".
void CPdf::CreateAcroFieldObj(CPdfObj& obj, std::string_view arrayText) {
    // The text may begin with the key, and a bracket may be missing.
    const size_t open = arrayText.find('[');
    std::string array = open == arrayText.npos ? "[ " : "";
    array += arrayText.substr(open == arrayText.npos ? 0 : open);
    const size_t close = array.find(']');
    if (close == array.npos) {
        array += " ]";
    } else {
        // What follows the first closing bracket is dropped.
        array.resize(close + 1);
    }
    obj.SetContent(std::to_string(obj.GetObjNum()) + " " + std::to_string(obj.GetGenNumber()) + " obj\r\n" +
                   array + "\r\nendobj\r\n");
}
