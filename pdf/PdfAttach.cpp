/*
 * Packs one file into a stream object, describes it in a file specification and enters that under
 * /EmbeddedFiles in the name tree of an existing PDF. The inputs are checked before the document
 * is opened, and the changes are then gathered in one CPdfUpdate over the open CPdf. newPdf is put
 * together from the CPdf after the update is written, so it is left alone on every error return.
 */
#include "pdf/PdfAttach.h"

#include <algorithm>
#include <stdexcept>

#include "der/TokHelp.h"
#include "pdf/Concat.h"
#include "pdf/Flate.h"
#include "pdf/MediaTypes.h"
#include "pdf/PdfError.h"
#include "pdf/PdfHelper.h"
#include "pdf/PdfUpdate.h"
#include "platform/Files.h"

namespace {
// Puts the element at the end of an array that stands in the entry, in an object of its own, or nowhere yet.
void append(CPdf& pdf, CPdfUpdate& update, CPdfObj& parent, std::string_view key, std::string_view element) {
    const auto entry = parent.ReadDictionaryEntry(key);
    // An array in an object of its own is edited there, and only that object is registered as
    // changed; the parent keeps its reference.
    CPdfObj* const holder = entry ? pdf.GetReferencedObj(entry->value) : nullptr;
    std::string text(holder ? holder->GetContent() : pdf.ReadValue(&parent, key, CPdf::AnyGeneration));
    if (!holder && !text.starts_with('[')) text = "[]";
    // The last bracket closes the outermost array, so [1 0 R] and 2 0 R give [1 0 R 2 0 R].
    // Without a bracket the minimum puts the element at the end, where insert would throw for
    // npos.
    text.insert(std::min(text.rfind(']'), text.size()), concat(" ", element));
    if (holder) {
        holder->SetContent(std::move(text));
        update.Change(*holder);
    } else {
        update.SetEntry(parent, key, text);
        update.Change(parent);
    }
}

void addToNameTree(CPdf& pdf, CPdfUpdate& update, CPdfObj& tree, const std::string& name, int objNum) {
    const std::string pair = concat(name, " ", objNum, " 0 R");
    // The root of a name tree has either /Kids or /Names. Beside existing kids the pair gets a
    // leaf of its own, whose two /Limits are the same name because it holds just one.
    if (tree.ReadDictionaryEntry("/Kids")) {
        const CPdfObj& leaf =
            update.AddObject(concat("<<\r\n/Limits [", name, " ", name, "]\r\n/Names [", pair, "]\r\n>>"));
        append(pdf, update, tree, "/Kids", concat(leaf.GetObjNum(), " 0 R"));
    } else {
        append(pdf, update, tree, "/Names", pair);
    }
}
}

PdfFileName::PdfFileName(const std::string& path) {
    const size_t separator = platform::lastSeparator(path);
    std::string_view name(path);
    name.remove_prefix(separator == path.npos ? 0 : separator + 1);
    int replaced = 0;
    latin1 = concat("(", CPdfHelper::CreateLiteralEscapeSeq(CTokHelp::utf8ToLatin1(name, &replaced)), ")");
    unicode = latin1;
    if (replaced == 0) return;
    std::string bytes = "\xFE\xFF";
    const auto add = [&](int unit) { bytes.append({static_cast<char>(unit >> 8), static_cast<char>(unit)}); };
    while (!name.empty()) {
        const int codePoint = CTokHelp::nextUtf8CodePoint(name);
        // Beyond 0xFFFF a letter takes two units. 0x1F600 gives 0xD7C0 + 0x7D = 0xD83D, then
        // 0xDC00 | 0x200 = 0xDE00.
        if (codePoint >= 0x10000) add(0xD7C0 + (codePoint >> 10));
        add(codePoint < 0x10000 ? codePoint : 0xDC00 | (codePoint & 0x3FF));
    }
    unicode = concat("<", CTokHelp::binToHex(platform::bytesOf(bytes)), ">");
}

int CPdfAttach::AttachFileToPDF(const std::string& pdfPath, const std::string& filePath,
                                std::string& newPdf) {
    if (pdfPath.size() > 256 || filePath.size() > 256) return PdfError::tooLong;
    const auto file = platform::readFile(filePath);
    const auto facts = platform::fileFacts(filePath);
    if (!file || !facts) return PdfError::unreadableFile;
    if (file->empty()) return PdfError::emptyFile;
    const std::string_view type = mediaType(filePath.substr(std::min(filePath.rfind('.'), filePath.size())));
    if (type.empty()) return PdfError::unknownKindOfFile;

    CPdf pdf;
    if (const int error = pdf.Open(pdfPath)) return error;
    CPdfUpdate update(pdf);
    CPdfObj& names = update.OpenDictionary(update.Catalog(), "/Names");
    CPdfObj& tree = update.OpenDictionary(names, "/EmbeddedFiles");
    // Reserved here and filled in further down, once the number of the stream is known.
    const int specification = update.TakeObjNum();
    const PdfFileName name(filePath);
    const std::string data = flate::encode(platform::textOf(*file));
    // /Length counts the packed bytes, /DL and /Size the original ones. The slash of a media type
    // is written as #2F, since a bare one would begin a new name.
    const int stream =
        update
            .AddObject(concat("<<\r\n/Subtype /", CTokHelp::replaceAll(type, "/", "#2F"), "\r\n/Length ",
                              data.size(), "\r\n/Filter /FlateDecode\r\n/DL ", file->size(),
                              "\r\n/Params\r\n<<\r\n/CreationDate (",
                              CPdfHelper::Time2AdobeDateString(facts->created), ")\r\n/ModDate (",
                              CPdfHelper::Time2AdobeDateString(facts->modified), ")\r\n/Size ", file->size(),
                              "\r\n>>\r\n>>\r\nstream\r\n", data, "\r\nendstream"))
            .GetObjNum();
    update.AddObject(specification, concat("<<\r\n/UF ", name.unicode, "\r\n/EF <</F ", stream,
                                           " 0 R>>\r\n/Desc ", name.latin1, "\r\n/Type /Filespec\r\n>>"));
    addToNameTree(pdf, update, tree, name.unicode, specification);
    try {
        update.Write(true);
    } catch (const std::length_error&) {
        return PdfError::tooLarge;
    }
    newPdf = concat(pdf.GetContent(), pdf.GetByteStream());
    return 0;
}
