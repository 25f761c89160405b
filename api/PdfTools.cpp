// Operations on PDF documents beside signing.

#include "der/TextEncoding.h"
#include "flat/Border.h"
#include "pdf/Flate.h"
#include "pdf/Pdf.h"
#include "pdf/PdfAttach.h"
#include "pdf/PdfCollection.h"
#include "pdf/PdfConverter.h"
#include "pdf/PdfDss.h"
#include "pdf/PdfError.h"
#include "pdf/PdfFormField.h"
#include "pdf/PdfTestObj.h"
#include "pdf/PdfTextSearch.h"
#include "platform/Files.h"

#include <unistd.h>

#include <algorithm>
#include <span>
#include <vector>

using api::guarded;
using api::textOf;

namespace {

/// Replaces the document, but not one that is write-protected.
int writeBack(const char* path, const std::string& document) {
    constexpr int notWritten = -1026;
    return access(path, W_OK) == 0 && platform::writeFile(path, platform::bytesOf(document)) ? 0 : notWritten;
}

template <size_t Size>
std::u16string_view wideText(const char16_t (&text)[Size]) {
    return std::u16string_view(text, Size).substr(0, std::u16string_view(text, Size).find(u'\0'));
}

}

int Image2Pdf(const char* inputPath, const char* outputPath) {
    return guarded("Image2Pdf", PdfError::unreadable,
                   [&] { return convert_image_to_pdf(textOf(inputPath), textOf(outputPath)); });
}
API_ALIAS(Image2Pdf);

int PDFAppendDSS(const char* inputPath, const char* outputPath, const pdf_dss_struct* entries, int count,
                 bool overwrite) {
    constexpr int noEntries = -1402;
    constexpr int notAppended = -1405;
    if (!entries) return noEntries;
    return guarded("PDFAppendDSS", notAppended, [&] {
        const std::span given(entries, static_cast<size_t>(std::max(count, 0)));
        return c_pdf_dss::append_dss(textOf(inputPath), textOf(outputPath), given, overwrite);
    });
}

void M_Deflate(const unsigned char* data, uint32_t length, unsigned char* output, uint32_t* outputLength) {
    if (!outputLength) return;
    const bool done = guarded("M_Deflate", false, [&] {
        size_t room = *outputLength;
        const auto inflated = flate::decode(platform::textOf(api::view(data, length)), room);
        return inflated && api::copyBytes(platform::bytesOf(*inflated), output, outputLength, *outputLength);
    });
    if (!done) *outputLength = 0;
}

int AddFormFields(const char* path, const FormfieldInfo_tag* fields, int count, int anchor, int x, int y, int,
                  int) {
    if (!path || (!fields && count > 0)) return PdfError::badArgument;
    return guarded("AddFormFields", PdfError::unreadable, [&] {
        const std::span given(fields, static_cast<size_t>(std::max(count, 0)));
        std::string document;
        const int result = CPdfFormField::AddFormFields(path, given, {anchor != 0, x, y}, document);
        return result ? result : writeBack(path, document);
    });
}

int AddFormFieldsA(const char* path, const WideFormfieldInfo* fields, int count, int anchor, int x, int y,
                   int width, int height) {
    if (!fields && count > 0) return PdfError::badArgument;
    return guarded("AddFormFieldsA", PdfError::unreadable, [&] {
        std::vector<FormfieldInfo_tag> converted;
        for (int i = 0; i < count; ++i) {
            const auto& wide = fields[i];
            FormfieldInfo_tag field{};
            field.kind = wide.kind;
            const auto value = wideText(wide.value);
            const bool isPath = wide.kind == 1;
            api::copyText(utf16ToWindows1252(wideText(wide.name)), field.name, sizeof field.name);
            api::copyText(isPath ? utf16ToUtf8(value) : utf16ToWindows1252(value), field.value,
                          sizeof field.value);
            field.page = wide.page;
            field.positionCode = wide.position;
            field.x = wide.x;
            field.y = wide.y;
            field.width = wide.width;
            field.height = wide.height;
            converted.push_back(field);
        }
        return AddFormFields(path, converted.data(), count, anchor, x, y, width, height);
    });
}

int AttachFileToPDF(const char* pdfPath, const char* filePath, int) {
    if (!pdfPath || !filePath) return PdfError::badArgument;
    return guarded("AttachFileToPDF", PdfError::unreadable, [&] {
        std::string document;
        const int result = CPdfAttach::AttachFileToPDF(pdfPath, filePath, document);
        return result ? result : writeBack(pdfPath, document);
    });
}
API_ALIAS(AttachFileToPDF);

int CreatePdfCollection(const char* outputPath, const char* coverPath, const char* documentPath,
                        const char* signaturePath, const char* xmlPath, const char* secondPdfPath,
                        const char* xmlTimestampPath, const char* secondPdfTimestampPath, int,
                        bool coverActive) {
    return guarded("CreatePdfCollection", PdfError::noCollection, [&] {
        using Item = CPdfCollectionListItem;
        std::vector<Item> items;
        const auto add = [&](const char* path, Item::Kind kind, bool isActive, const char* description) {
            items.push_back({textOf(path), kind, isActive, description});
        };
        if (coverPath) add(coverPath, Item::CoverPage, coverActive || signaturePath, " coverpage");
        if (signaturePath) {
            add(documentPath, Item::OtherFile, false, "  binary document ");
            add(signaturePath, Item::ExternalSignature, false, "   external signature");
        } else {
            if (!coverPath) add(documentPath, Item::CoverPage, false, " coverpage");
            add(documentPath, Item::Document, !coverActive, "  pdf1");
        }
        if (xmlPath) add(xmlPath, Item::OtherFile, false, "   xml");
        if (secondPdfPath) add(secondPdfPath, Item::Document, false, "    pdf2");
        if (xmlTimestampPath) add(xmlTimestampPath, Item::OtherFile, false, "     xml timestamp");
        if (secondPdfTimestampPath)
            add(secondPdfTimestampPath, Item::Document, false, "      pdf2 timestamp");
        return CPdfCollection::CreateCollection(textOf(outputPath), items);
    });
}

int SearchSigPos_PDFDocument(const char* path, int* count, SigPosStruct* hits, const char* text) {
    if (!path || !count || !text) return PdfError::badArgument;
    return guarded("SearchSigPos_PDFDocument", PdfError::unreadable, [&] {
        CPdf pdf;
        if (const int error = pdf.Open(path)) return error;
        std::vector<SigPosStruct> found;
        const size_t room = hits ? static_cast<size_t>(std::max(*count, 0)) : 0;
        const int result = SearchSigPos_PDFFile(pdf, text, room, found);
        std::ranges::copy(found, hits);
        *count = static_cast<int>(found.size());
        return result;
    });
}

int PdfTest() {
    return guarded("PdfTest", PdfError::unreadable, [] { return CPdfTestObj::TestIt(); });
}

int DeleteSignature(const char*, const char*, int) {
    return 0;
}
API_ALIAS(DeleteSignature);
