/*
 * Adds a new signature field to an open PDF and leaves a gap in it for a signature value that is
 * made later. Run first does the checks that need no update, then gathers new and changed objects
 * in m_update and writes them behind the old content. Prepare works on the written bytes: it fills
 * in /ByteRange and joins old content and update without the /Contents placeholder. The steps pass
 * results on in members, so FindPage has to come before PlaceWidget, Lock before
 * SignatureDictionary, and that before Prepare.
 */
#include "pdf/PdfReservation.h"

#include <algorithm>

#include "der/TextEncoding.h"
#include "der/TokHelp.h"
#include "pdf/Concat.h"
#include "pdf/PdfError.h"
#include "pdf/PdfHelper.h"
#include "pdf/SignatureAppearance.h"
#include "pdf/Version.h"
#include "platform/Bytes.h"
#include "platform/Log.h"

namespace {
const platform::Logger logger("CordelPDF.CPdfSign");

constexpr size_t MaxTextLength = 256;

// A text as the signature dictionary holds it. Literal strings have other characters than Windows-1252
// between 0x80 and 0xA0, none at 0xAD, and some readers take them for UTF-8 where they could be.
std::string textString(std::string_view text) {
    const std::string latin1 = CTokHelp::utf8ToLatin1(text);
    const auto isOther = [](uint8_t c) { return (c >= 0x80 && c <= 0xA0) || c == 0xAD; };
    // Bytes that a second conversion changes could be read as UTF-8: C3 BC is two characters here,
    // but also the UTF-8 form of ü. Such a text takes the hexadecimal way below.
    if (std::ranges::none_of(latin1, isOther) && CTokHelp::utf8ToLatin1(latin1) == latin1)
        return concat("(", CPdfHelper::CreateLiteralEscapeSeq(latin1), ")");
    std::string bytes = "\xFE\xFF";
    // High byte first, as the mark FE FF announces. The euro sign, 80 in Windows-1252, is U+20AC
    // and adds the bytes 20 AC.
    for (const char16_t unit : windows1252ToUtf16(latin1)) {
        bytes += static_cast<char>(unit >> 8);
        bytes += static_cast<char>(unit);
    }
    return concat("<", CTokHelp::binToHex(platform::bytesOf(bytes)), ">");
}
}

// Each return with an error comes before Write, so a failed run leaves m_prepared empty.
int CPdfReservation::Run() {
    if (const int error = CheckTexts()) return error;
    if (const int error = LoadBackground()) return error;
    if (const int error = ChooseName()) return error;
    if (const int error = FindPage()) return error;
    if (const int error = PlaceWidget()) return error;

    m_update.SetInfoDate(m_signature.date);
    if (const int error = m_update.OpenForm()) return error;

    const int field = m_update.TakeObjNum();
    const int dictionary = m_update.TakeObjNum();
    // The appearance is built with the number that its first object will get, 13 if dictionary is
    // 12. Taking another number before the loop has added the objects would shift them.
    const SignatureAppearance appearance(m_signature, m_background, m_page.rotation, dictionary + 1);
    for (const auto& body : appearance.objects) m_update.AddObject(body);
    if (const int error = m_update.RenewMetadata(m_signature.date)) return error;

    // A document must not act by itself when it is opened to look at its signature.
    CPdfObj& catalog = m_update.Catalog();
    if (!catalog.ReadDictionaryEntry("/MarkInfo")) {
        catalog.AddDictionaryEntry("/MarkInfo", "<</Marked false>>");
        m_update.Change(catalog);
    }
    if (catalog.DeleteDictionaryEntry("/OpenAction")) m_update.Change(catalog);

    if (const int error = m_update.AddField(field)) return error;
    // Bit 1 says that the document has signatures, bit 2 that it may only be appended to, since
    // rewriting it would break them.
    m_update.SetFormEntry("/SigFlags", "3");
    if (const int error = m_update.AddAnnotation(*m_page.obj, field)) return error;
    if (m_signature.lock) Lock();

    // Where viewers draw the fields themselves, some would cover the text below with this.
    const std::string_view background = m_update.NeedsAppearances() ? "" : "\r\n/MK << /BG [ 1 1 1 ] >>";
    const auto& [left, bottom, right, top] = m_rect;
    // Field and annotation are one object, which is why AddField and AddAnnotation got the same
    // number.
    m_update.AddObject(
        field, concat("% created using cordelpdf " CORDELPDF_VERSION
                      "\r\n<<\r\n/Type /Annot\r\n/Subtype /Widget\r\n/Rect [ ",
                      left, " ", bottom, " ", right, " ", top, " ]\r\n/F 4\r\n/P ", m_page.obj->GetObjNum(),
                      " 0 R\r\n/FT /Sig\r\n/T ", m_fieldName, background, "\r\n/V ", dictionary,
                      " 0 R\r\n/AP << /N ", appearance.normal, " 0 R >>",
                      m_signature.lock ? concat("\r\n/Lock ", m_lockObjNum, " 0 R") : "", "\r\n>>"));
    // Kept for Prepare, which asks the object for its place in the file after Write.
    const CPdfObj& signature = m_update.AddObject(dictionary, SignatureDictionary());
    m_update.Write(true);
    Prepare(signature);
    return 0;
}

// Refuses texts longer than a viewer's fields.
int CPdfReservation::CheckTexts() const {
    // Counts what is left after conversion and escaping, so an umlaut of two UTF-8 bytes counts
    // once. Exactly 256 still passes.
    const auto isTooLong = [](std::string_view text) {
        return CPdfHelper::CreateLiteralEscapeSeq(CTokHelp::utf8ToLatin1(text)).size() > MaxTextLength;
    };
    return isTooLong(m_signature.reason) || isTooLong(m_signature.location) ||
                   isTooLong(m_signature.contact.value_or(""))
               ? PdfError::tooLong
               : 0;
}

int CPdfReservation::LoadBackground() {
    if (!m_signature.background) return 0;
    m_background = Picture::Load(m_signature.backgroundPath, m_signature.ignoreTransparency);
    if (m_background) return 0;
    logger.error("error opening hg image file. ", m_signature.backgroundPath);
    return PdfError::badBackground;
}

int CPdfReservation::ChooseName() {
    int number = m_pdf.PdfGetNumSignatures();
    auto names = m_pdf.create_vectorlist_of_signatures();
    // Equal names have to be neighbours for adjacent_find to see them.
    std::ranges::sort(names);
    if (std::ranges::adjacent_find(names) != names.end()) {
        logger.error("Doppelter /T-Eintrag gefunden. Problematisches PDF");
        return PdfError::sameFieldNames;
    }
    const std::set<std::string> taken = m_pdf.GetFieldNames();
    std::string name;
    // With two signatures in the document the first try is Unterschrift3, then Unterschrift4 if
    // some field already has that name.
    do name = concat("Unterschrift", ++number);
    while (taken.contains(name));
    m_fieldName = concat("(", name, ")");
    return 0;
}

int CPdfReservation::FindPage() {
    const CPdfObj* pages = m_pdf.GetPageTree();
    if (!pages) return PdfError::badStructure;
    const std::string countValue = m_pdf.ReadValue(pages, "/Count");
    if (countValue.empty()) return PdfError::noPageCount;
    const int count = numbers::first(countValue).value_or(0);
    if (count <= 0) return PdfError::noPages;
    const bool isInside = m_signature.page >= 0 && m_signature.page < count;
    auto page = m_pdf.GetPdfPageObject(pages, isInside ? m_signature.page : count - 1);
    if (!page || page->mediaBox[0] == page->mediaBox[2] || page->mediaBox[1] == page->mediaBox[3])
        return PdfError::noPageSize;
    m_page = *page;
    return 0;
}

int CPdfReservation::PlaceWidget() {
    // m_rect keeps its zeros, so an invisible signature still gets a widget, with the rectangle 0
    // 0 0 0.
    if (!m_signature.IsVisible()) return 0;
    const auto rect =
        CPdfHelper::GetShownFieldPos(m_page.rotation, m_page.mediaBox, m_page.cropBox,
                                     static_cast<CPdfHelper::Corner>(m_signature.positionCode), m_signature.x,
                                     m_signature.y, {0, 0, m_signature.width, m_signature.height});
    if (!rect) return PdfError::widgetOutsidePage;
    m_rect = *rect;
    return 0;
}

// The lock goes into the file twice: as the object that the widget names under /Lock, and as the
// reference text that SignatureDictionary appends. Run calls this before it builds either.
void CPdfReservation::Lock() {
    const CPdfLockInfo& info = *m_signature.lock;
    m_lockObjNum = m_update.AddObject(info.FieldLock()).GetObjNum();
    const int params = m_update.AddObject(info.TransformParams()).GetObjNum();
    m_lockReference = info.Reference(params, m_update.Catalog().GetObjNum());
}

std::string CPdfReservation::SignatureDictionary() {
    // Four numbers with their blanks; those of a large file need more room.
    const size_t rangeLength = m_pdf.GetPdfContentLen() < 90'000'000 ? 30 : 44;

    std::string text = "<<\r\n/Type /Sig\r\n";
    if (m_signature.contact) text += concat("/ContactInfo ", textString(*m_signature.contact), "\r\n");
    text += concat("/Reason ", textString(m_signature.reason), "\r\n/Location ",
                   textString(m_signature.location), "\r\n/M (",
                   CPdfHelper::CreateLiteralEscapeSeq(CPdfHelper::Convert8824DoubleH(m_signature.date)),
                   ")\r\n/Filter /Vorlund.cordelapi\r\n/SubFilter ",
                   m_pdf.isUserETSISubFilter() ? "/ETSI.CAdES.detached" : "/adbe.pkcs7.detached",
                   "\r\n/R 65537\r\n/Name ", textString(m_signature.signerName), "\r\n/Contents ");
    m_contentsBegin = text.size();
    // Two digits for each reserved byte and the two brackets: 50 bytes take 102 characters.
    // Prepare counts on this length.
    text.append("<").append(2 * m_signature.reservedSize, '0').append(">\r\n/ByteRange [");
    m_rangeBegin = text.size();
    // Three numbers of 8 digits with " 0 " before them and two blanks between them take 29
    // characters, so 30 hold them; 44 hold three of 13 digits.
    return text.append(rangeLength, ' ').append("]\r\n").append(m_lockReference).append(">>");
}

// Fills in the byte ranges and takes the bytes that they cover.
void CPdfReservation::Prepare(const CPdfObj& dictionary) {
    CByteStream& stream = m_pdf.GetStream();
    const size_t oldSize = stream.getoldcontentsize();
    const size_t end = stream.tell();
    // Positions in the stream count from the end of the old content. With oldSize 1000, "<<" at
    // 1500 in the file, m_contentsBegin 200 and 50 reserved bytes, body is 500 and the placeholder
    // runs from 700 to 802.
    const size_t body = dictionary.GetFromPos() + dictionary.GetContent().find("<<") - oldSize;
    const size_t contentsBegin = body + m_contentsBegin;
    const size_t contentsEnd = contentsBegin + 2 * m_signature.reservedSize + 2;

    // Overwrites blanks, so nothing behind them moves. If the update ends at 1200, the example
    // gives " 0 1700 1802 398".
    stream.setseek(body + m_rangeBegin);
    stream.append(concat(" 0 ", oldSize + contentsBegin, " ", oldSize + contentsEnd, " ", end - contentsEnd));
    stream.setseek(end);

    // Viewed only now, because the signature also covers the byte ranges just filled in.
    const std::string_view update = stream.data();
    m_contentsPosition = oldSize + contentsBegin;
    m_prepared = m_pdf.TakeContent();
    m_prepared.append(update.substr(0, contentsBegin)).append(update.substr(contentsEnd));
}
