/*
 * Builds a portfolio as a new PDF: the items are checked, all but the cover are packed and
 * embedded, and the cover's first page is copied with whatever it refers to. check() leaves the
 * cover open for that copying. PageCopier hands out numbers before the objects exist, counting on
 * from the target's last one, so nothing else may be created in the target between its
 * construction and the end of CopyObjects(). The page tree and the catalog follow, because they
 * name numbers that are settled only then.
 */
#include "pdf/PdfCollection.h"

#include <algorithm>
#include <map>
#include <stdexcept>

#include "der/TokHelp.h"
#include "pdf/Concat.h"
#include "pdf/Flate.h"
#include "pdf/Pdf.h"
#include "pdf/PdfAttach.h"
#include "pdf/PdfError.h"
#include "pdf/PdfHelper.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace {
const platform::Logger logger("CordelPDF.CPdfCollection");

using Item = CPdfCollectionListItem;

// Copies a page with all that it needs to a document that is built. Objects get the document's next numbers,
// in the order in which references to them are met.
class PageCopier {
public:
    PageCopier(const CPdf& source, CPdf& target)
        : m_source(source), m_target(target), m_lastObjNum(target.GetObjNum()) {}

    // The page's new number. The copy has no /Parent yet.
    int CopyPage(const CPdfObj& page) {
        // The changes go to this copy and leave the source as it is. It must be set before
        // NewNumber() runs, which knows the wanted page by the number of m_page and puts the copy
        // in its place.
        m_page = page;
        // What the old page tree says of all its pages.
        for (const std::string_view key : {"/Resources", "/MediaBox", "/CropBox", "/Rotate"}) {
            // The nodes above the page are not copied, so a /MediaBox that stands only there would
            // be lost without this.
            if (const auto value = Inherited(page, key)) m_page.AddDictionaryEntry(key, *value);
        }
        // The old parent would be renumbered to null. CreateCollection adds the new one when the
        // page tree has its number.
        m_page.DeleteDictionaryEntry("/Parent");
        return NewNumber(&page);
    }

    // A value with the new numbers. What it refers to will be copied.
    std::string Renumber(std::string_view text);

    // Creates the objects that were referred to, and those that these refer to.
    void CopyObjects() {
        // Body() can lengthen m_copied while this runs, so the loop goes by index and asks for the
        // size each time; it ends when no object brings a new reference. Creating them in the
        // order of the list gives each one the number it was promised.
        for (size_t i = 0; i < m_copied.size(); ++i) {
            m_target.CreateObject("", Body(*m_copied[i]), CPdfObj::Plain);
        }
    }

private:
    std::optional<std::string> Inherited(const CPdfObj& page, std::string_view key) const;
    std::string Body(const CPdfObj& obj);
    int NewNumber(const CPdfObj* obj);

    const CPdf& m_source;
    CPdf& m_target;
    // The object at index i of m_copied becomes m_lastObjNum + i + 1: after 10 objects, the first
    // copy is number 11.
    const int m_lastObjNum;
    CPdfObj m_page;
    // Remembers every answer of NewNumber(), also 0. An object that is met twice, or that refers
    // back to itself, is therefore copied once.
    std::map<const CPdfObj*, int> m_numbers;
    std::vector<const CPdfObj*> m_copied;
};

// Nothing when the page has the entry itself.
std::optional<std::string> PageCopier::Inherited(const CPdfObj& page, std::string_view key) const {
    // Ends the walk where /Parent entries run in a circle.
    constexpr int MaxDepth = 200;
    const CPdfObj* node = &page;
    for (int depth = 0; node && depth < MaxDepth; ++depth) {
        if (const auto entry = node->ReadDictionaryEntry(key)) {
            return node == &page ? std::nullopt : std::optional(entry->value);
        }
        node = m_source.GetEntryObj(node, "/Parent");
    }
    return std::nullopt;
}

// 0 for what the new document does not have: missing objects, other pages, the old page tree and catalog.
int PageCopier::NewNumber(const CPdfObj* obj) {
    if (const auto known = m_numbers.find(obj); known != m_numbers.end()) return known->second;
    // A missing object passes for a catalog, so that the test below gives it 0 like the other
    // things that stay behind.
    const std::string type = obj ? obj->get_dictionary_type() : "/Catalog";
    const bool isPage = obj && obj->GetObjNum() == m_page.GetObjNum();
    int& number = m_numbers[obj];
    if (type != "/Catalog" && type != "/Pages" && (type != "/Page" || isPage)) {
        m_copied.push_back(isPage ? &m_page : obj);
        number = m_lastObjNum + static_cast<int>(m_copied.size());
    }
    return number;
}

std::string PageCopier::Renumber(std::string_view text) {
    // The length is given because the last delimiter is a zero byte, at which a plain literal
    // would end.
    constexpr std::string_view Delimiters{"()<>[]{}/% \t\n\v\f\r\0", 17};
    std::string result;
    while (!text.empty()) {
        // Names and numbers are taken whole.
        const bool isWord = text[0] == '/' || Delimiters.find(text[0]) == Delimiters.npos;
        size_t length = isWord ? std::min(text.find_first_of(Delimiters, 1), text.size()) : 1;
        if (text[0] == '(') {
            // Strings and comments are taken over whole, so that something like 1 0 R inside them
            // stays as it is. A string that does not end takes the rest of the text.
            length = CPdfHelper::ReadString(text).value_or(text).size();
        } else if (text[0] == '%') {
            length = std::min(text.find_first_of("\r\n"), text.size());
        } else if (CTokHelp::isDigit(text[0])) {
            // Only the start of a word gets here, so the digits in /F1 are never tried. If the
            // object behind 12 0 R gets the number 31, the result is 31 0 R; one that is not taken
            // along leaves null, which is valid wherever a value is.
            if (const auto reference = numbers::reference(text)) {
                const int number = NewNumber(m_source.FindObj(*reference));
                result += number == 0 ? "null" : concat(number, " 0 R");
                text.remove_prefix(text.find('R') + 1);
                continue;
            }
        }
        result += text.substr(0, length);
        text.remove_prefix(length);
    }
    return result;
}

std::string PageCopier::Body(const CPdfObj& obj) {
    std::string_view text = obj.GetContent();
    // Searched from the end, since the bytes of a stream may hold the same word.
    text = text.substr(0, text.rfind("endobj"));
    // Where the stream's data begins; without a stream this is the end of the text. What stands
    // before it is renumbered, while the data must be copied byte for byte, as packed bytes can
    // look like a reference by chance.
    const size_t data = std::min(obj.GetContentLen() - obj.GetStreamData().size(), text.size());
    const size_t begin = std::min(text.find("obj") + 3, data);
    return Renumber(text.substr(begin, data - begin)).append(text.substr(data));
}

// The codes of CreateCollection; a cover that may be used is open afterwards.
int check(const std::string& outputPath, std::span<const Item> items, CPdf& cover) {
    if (outputPath.empty()) return PdfError::noCollectionPath;
    if (items.empty()) return PdfError::noItems;
    // The kind is a plain int, so a caller can hand over values that the enumeration lacks.
    const auto hasKind = [](const Item& item) {
        return item.kind >= Item::CoverPage && item.kind <= Item::ExternalSignature;
    };
    if (!std::ranges::all_of(items, hasKind)) return PdfError::unknownKindOfItem;
    if (std::ranges::count(items, true, &Item::isActive) != 1) return PdfError::notOneActiveItem;
    for (const Item& item : items) {
        // Only the first cover is opened; the count after the loop refuses further ones, and a
        // list that has none.
        if (item.kind != Item::CoverPage || cover.GetPdfContentLen() > 0) continue;
        if (const int error = cover.Open(item.fileName)) return error;
        cover.IncludeReusedObjects();
        if (cover.get_IsLinearized()) return PdfError::linearizedCover;
        if (cover.GetPDFVersion() > 1.4F) return PdfError::noCollection;
    }
    if (std::ranges::count(items, Item::CoverPage, &Item::kind) != 1) return PdfError::notOneCover;
    if (std::ranges::any_of(items, &std::string::empty, &Item::fileName)) return PdfError::itemWithoutName;
    const auto isReadable = [](const Item& item) { return platform::isReadable(item.fileName); };
    return std::ranges::all_of(items, isReadable) ? 0 : PdfError::unreadableItem;
}

// The number of its file specification; nothing when the file cannot be read.
std::optional<int> embed(CPdf& pdf, const Item& item, const std::string& key) {
    const auto file = platform::readFile(item.fileName);
    if (!file) return std::nullopt;
    const std::string data = flate::encode(platform::textOf(*file));
    const auto add = [&](std::string_view comment, std::string_view content, CPdfObj::ContentType type) {
        return pdf.CreateObject(comment, content, type)->GetObjNum();
    };
    // The size and the length get objects of their own, created first so that the stream's
    // dictionary can name their numbers.
    const int size = add("Obj Dateigroesse", concat("/Size ", file->size()), CPdfObj::Dictionary);
    const int length = add("Obj mit gepackter Streamgroesse", concat(data.size()), CPdfObj::Plain);
    const int stream = add("Obj embedded-file",
                           concat("/Type /EmbeddedFile\r\n/Params ", size, " 0 R\r\n/Length ", length,
                                  " 0 R\r\n/Filter /FlateDecode"),
                           CPdfObj::Dictionary);
    // Object numbers begin at 1, the positions asked for here at 0.
    pdf.get_pdf_obj_from_map(stream - 1)->AddStream(data);
    const PdfFileName name(item.fileName);
    const std::string description =
        CPdfHelper::CreateLiteralEscapeSeq(CTokHelp::utf8ToLatin1(item.description));
    return add("Obj filespec-Objekt",
               concat("/Type /Filespec\r\n/Name ( ", key, ")\r\n/Desc (", description, ")\r\n/EF <</F ",
                      stream, " 0 R/UF ", stream, " 0 R >>\r\n/UF ", name.unicode, "\r\n/F ", name.latin1),
               CPdfObj::Dictionary);
}
}

int CPdfCollection::CreateCollection(const std::string& outputPath, std::span<const Item> items) {
    platform::LogScope scope(logger, "CPdfCollection::CreateCollection");
    CPdf cover;
    if (const int error = check(outputPath, items, cover)) return scope.result(error);

    CPdf pdf;
    pdf.set_pdf_file_name(outputPath);
    pdf.SetHeader("%PDF-1.5\r\n%Created by collection-maker\r\n");
    std::string names;
    CPdf::RootEntries root;
    int count = 0;
    for (const Item& item : items) {
        if (item.kind == Item::CoverPage) continue;
        // Only embedded files are counted: with the cover as the second of three items, the others
        // become Datei 0 and Datei 1. The same key stands in the name tree and in /D, which is how
        // the active file is found, so the two must agree.
        const std::string key = concat("Datei ", count++);
        const auto specification = embed(pdf, item, key);
        if (!specification) return scope.result(PdfError::unreadableItem);
        names += concat("(", key, ") ", *specification, " 0 R ");
        if (item.isActive) root.collection = concat("/D (", key, ")");
    }
    root.names = concat(
        "<</EmbeddedFiles ",
        pdf.CreateObject("Names-Objekt", concat("/Names [ ", names, "]"), CPdfObj::Dictionary)->GetObjNum(),
        " 0 R>>");

    const CPdfObj& catalog = *cover.GetCatalog();
    const auto page = cover.GetPdfPageObject(cover.GetPageTree(), 0);
    if (!page) return scope.result(PdfError::badStructure);
    // Made only now, when the embedded files and their names have their numbers.
    PageCopier copier(cover, pdf);
    const int pageObjNum = copier.CopyPage(*page->obj);
    root.openAction = concat("[ ", pageObjNum, " 0 R /XYZ null null 0]");
    // The second halves are references, so the loop writes straight into root. It has to run
    // before CopyObjects(), because Renumber() puts what these entries refer to on the list of
    // objects to copy.
    const std::pair<std::string_view, std::string&> taken[] = {{"/Metadata", root.metadata},
                                                               {"/PageLabels", root.pageLabels},
                                                               {"/OutputIntents", root.outputIntents}};
    for (const auto& [key, value] : taken) {
        if (const auto entry = catalog.ReadDictionaryEntry(key)) value = copier.Renumber(entry->value);
    }
    copier.CopyObjects();
    const CPdfObj* pages =
        pdf.CreateObject("Pages-Objekt", concat("/Type /Pages\r\n/Count 1\r\n/Kids [ ", pageObjNum, " 0 R ]"),
                         CPdfObj::Dictionary);
    root.pages = concat(pages->GetObjNum(), " 0 R");
    // The copied page exists since CopyObjects(), and only now is there a page tree to point to.
    pdf.get_pdf_obj_from_map(pageObjNum - 1)->AddDictionaryEntry("/Parent", root.pages);
    pdf.CreateRoot(root);
    pdf.CreateIdent();
    try {
        return scope.result(pdf.WriteNewFile() ? 0 : PdfError::noCollection);
    } catch (const std::length_error&) {
        return scope.result(PdfError::tooLarge);
    }
}
