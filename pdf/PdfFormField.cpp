#include "pdf/PdfFormField.h"

#include <cstring>

#include "der/TokHelp.h"
#include "pdf/Concat.h"
#include "pdf/PdfError.h"
#include "pdf/PdfHelper.h"
#include "pdf/PdfUpdate.h"
#include "pdf/Picture.h"

namespace {
constexpr int TextField = 0;
constexpr int ImageField = 1;

std::string latin1(const char (&text)[256]) {
    return CTokHelp::utf8ToLatin1({text, strnlen(text, sizeof text)});
}

// The /Rect of a field; nothing when it leaves the page. A field without size is not shown.
std::optional<std::array<int, 4>> place(const FormfieldInfo_tag& field, const CPdf::Page& page,
                                        CPdfFormField::Origin origin) {
    if (field.width <= 0 || field.height <= 0) return std::array<int, 4>{};
    const auto corner = static_cast<CPdfHelper::Corner>(field.positionCode);
    if (corner == CPdfHelper::Corner::Percentages && origin.ignorePercentages) origin.x = origin.y = 0;
    return CPdfHelper::GetShownFieldPos(page.rotation, page.mediaBox, page.cropBox, corner, origin.x,
                                        origin.y, {field.x, field.y, field.width, field.height});
}

std::string appearance(const FormfieldInfo_tag& field, int rotation, std::string_view resources,
                       std::string_view content) {
    return concat("<<\r\n/Type /XObject\r\n/Subtype /Form\r\n/FormType 1\r\n/Matrix [",
                  CPdfHelper::TurnMatrix(rotation), "]\r\n/BBox [0 0 ", field.width, " ", field.height,
                  "]\r\n/Resources << ", resources, " >>\r\n/Length ", content.size(), "\r\n>>\r\nstream\r\n",
                  content, "\r\nendstream");
}

std::string textAppearance(const FormfieldInfo_tag& field, int rotation, std::string_view text) {
    return appearance(
        field, rotation,
        "/ProcSet [/PDF /Text] /Font << /F_Font1 << /Type /Font /BaseFont /Helvetica /Subtype /Type1 "
        "/Encoding /WinAnsiEncoding >> >>",
        CPdfHelper::DrawFieldText({0, 0, field.width, field.height}, "F_Font1", text));
}

std::string imageAppearance(const FormfieldInfo_tag& field, int rotation, int imageObjNum) {
    return appearance(
        field, rotation,
        concat("/ProcSet [/PDF /ImageB /ImageC] /XObject << /VorlIm01 ", imageObjNum, " 0 R >>"),
        concat("q ", field.width, " 0 0 ", field.height, " 0 0 cm\r\n/VorlIm01 Do\r\nQ"));
}

int addField(CPdfUpdate& update, const FormfieldInfo_tag& field, const CPdf::Page& page,
             CPdfFormField::Origin origin) {
    const auto rect = place(field, page, origin);
    if (!rect) return PdfError::fieldOutsidePage;

    const int widget = update.TakeObjNum();
    const int appearance = update.TakeObjNum();
    std::string entries;
    if (field.kind == TextField) {
        const std::string value = latin1(field.value);
        update.AddObject(appearance, textAppearance(field, page.rotation, value));
        entries = concat("/F 4\r\n/Ff 4096\r\n/V (", CPdfHelper::CreateLiteralEscapeSeq(value),
                         ")\r\n/DR << /Font << /F_Font0 << /Type /Font /BaseFont /Helvetica /Subtype /Type1 "
                         "/Encoding /WinAnsiEncoding >> >> >>\r\n/DA (/F_Font0 8 Tf 0 g )");
    } else {
        const std::string path(field.value, strnlen(field.value, sizeof field.value));
        const auto picture = Picture::Load(path, true);
        if (!picture) return PdfError::badPicture;
        const int image = update.AddObject(JpegImage(picture->header, picture->jpeg)).GetObjNum();
        update.AddObject(appearance, imageAppearance(field, page.rotation, image));
        // Printed, locked and read-only.
        entries = "/F 196\r\n/Ff 1";
    }
    const auto& [left, bottom, right, top] = *rect;
    update.AddObject(
        widget, concat("<<\r\n/Type /Annot\r\n/Subtype /Widget\r\n/FT /Tx\r\n/P ", page.obj->GetObjNum(),
                       " 0 R\r\n/T (", CPdfHelper::CreateLiteralEscapeSeq(latin1(field.name)),
                       ")\r\n/DV ()\r\n/Rect [ ", left, " ", bottom, " ", right, " ", top, " ]\r\n/AP << /N ",
                       appearance, " 0 R >>\r\n", entries, "\r\n>>"));
    if (const int error = update.AddField(widget)) return error;
    return update.AddAnnotation(*page.obj, widget, true);
}
}

int CPdfFormField::AddFormFields(const std::string& path, std::span<const FormfieldInfo_tag> fields,
                                 const Origin& origin, std::string& newFile) {
    if (path.size() > 256) return PdfError::tooLong;
    CPdf pdf;
    if (const int error = pdf.Open(path)) return error;

    CPdfUpdate update(pdf);
    const CPdfObj* tree = pdf.GetPageTree();
    const int count = static_cast<int>(pdf.GetPages(tree).size());
    const int wanted = fields.empty() ? -1 : fields[0].page;
    const auto page = pdf.GetPdfPageObject(tree, wanted >= 0 && wanted < count ? wanted : count - 1);
    if (!page) return PdfError::badStructure;

    const std::string now = CPdfHelper::NowPDF();
    update.SetInfoDate(now);
    if (const int error = update.RenewMetadata(now)) return error;
    const bool isNewForm = !update.Catalog().ReadDictionaryEntry("/AcroForm");
    if (const int error = update.OpenForm()) return error;
    if (isNewForm) update.SetFormEntry("/SigFlags", "3");
    // Made here, so that its number comes before those of its fields.
    if (!page->obj->ReadDictionaryEntry("/Annots")) {
        update.SetEntry(*page->obj, "/Annots", concat(update.AddObject("[]").GetObjNum(), " 0 R"));
        update.Change(*page->obj);
    }
    for (const auto& field : fields) {
        if (field.kind != TextField && field.kind != ImageField) continue;
        if (const int error = addField(update, field, *page, origin)) return error;
    }
    pdf.WriteOld2ByteStream();
    update.Write(true);
    newFile = pdf.GetByteStream();
    return 0;
}
