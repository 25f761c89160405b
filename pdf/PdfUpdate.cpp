/*
 * Gathers new and changed objects of a PDF and appends them to the file as an update. The
 * constructor settles the first free object number; the methods then edit objects in the CPdf and
 * pass them to Change, and Write puts out what m_changed holds. OpenForm has to succeed before
 * SetFormEntry or AddField, since it sets m_form. Methods that return int give 0 or a code of
 * PdfError.
 */
#include "pdf/PdfUpdate.h"

#include <algorithm>
#include <set>

#include "der/TokHelp.h"
#include "pdf/Concat.h"
#include "pdf/Numbers.h"
#include "pdf/PdfError.h"
#include "pdf/PdfHelper.h"
#include "platform/Log.h"

namespace {
const platform::Logger logger("CordelPDF.CPdf");

// A number sets the code of the name behind it and the next names count up: after "24 /breve",
// /caron is 25. So the order matters.
constexpr std::string_view Encoding =
    "<<\r\n/Type /Encoding\r\n"
    "/Differences [ 24 /breve /caron /circumflex /dotaccent /hungarumlaut /ogonek /ring\r\n"
    "/tilde 39 /quotesingle 96 /grave 128 /bullet /dagger /daggerdbl\r\n"
    "/ellipsis /emdash /endash /florin /fraction /guilsinglleft /guilsinglright\r\n"
    "/minus /perthousand /quotedblbase /quotedblleft /quotedblright /quoteleft\r\n"
    "/quoteright /quotesinglbase /trademark /fi /fl /Lslash /OE /Scaron\r\n"
    "/Ydieresis /Zcaron /dotlessi /lslash /oe /scaron /zcaron 160 /Euro\r\n"
    "164 /currency 166 /brokenbar 168 /dieresis /copyright /ordfeminine\r\n"
    "172 /logicalnot /.notdef /registered /macron /degree /plusminus\r\n"
    "/twosuperior /threesuperior /acute /mu 183 /periodcentered /cedilla\r\n"
    "/onesuperior /ordmasculine 188 /onequarter /onehalf /threequarters\r\n"
    "192 /Agrave /Aacute /Acircumflex /Atilde /Adieresis /Aring /AE /Ccedilla\r\n"
    "/Egrave /Eacute /Ecircumflex /Edieresis /Igrave /Iacute /Icircumflex\r\n"
    "/Idieresis /Eth /Ntilde /Ograve /Oacute /Ocircumflex /Otilde /Odieresis\r\n"
    "/multiply /Oslash /Ugrave /Uacute /Ucircumflex /Udieresis /Yacute\r\n"
    "/Thorn /germandbls /agrave /aacute /acircumflex /atilde /adieresis\r\n"
    "/aring /ae /ccedilla /egrave /eacute /ecircumflex /edieresis /igrave\r\n"
    "/iacute /icircumflex /idieresis /eth /ntilde /ograve /oacute /ocircumflex\r\n"
    "/otilde /odieresis /divide /oslash /ugrave /uacute /ucircumflex\r\n"
    "/udieresis /yacute /thorn /ydieresis ]\r\n>>";

bool hasText(const CPdfObj* obj) {
    return obj && obj->GetContentLen() > 0;
}
}

// New numbers start above both the trailer's /Size and the highest object known, as /Size may be
// too low: size 20 and an object 24 give 25.
CPdfUpdate::CPdfUpdate(CPdf& pdf)
    : m_pdf(pdf),
      m_catalog(*pdf.GetCatalog()),
      m_nextObjNum(std::max(pdf.GetNewLastTrailer()->GetSize(), pdf.get_max_obj_num_from_map() + 1)) {}

// The CPdf takes over the object. The reference stays valid, because the move passes on the
// pointer and leaves the object in place.
CPdfObj& CPdfUpdate::AddObject(int objNum, std::string_view body) {
    auto obj = std::make_unique<CPdfObj>(objNum, 0, -1, -1);
    obj->SetContent(concat(objNum, " 0 obj\r\n", body, "\r\nendobj\r\n"));
    CPdfObj& added = *obj;
    m_pdf.set_pdf_obj_to_map(objNum, std::move(obj));
    Change(added);
    return added;
}

// Returns false if the entry already has this value, so that callers can leave the object out of
// the update. Calling Change is left to them.
bool CPdfUpdate::SetEntry(CPdfObj& obj, std::string_view key, std::string_view value) {
    const auto present = obj.ReadDictionaryEntry(key);
    if (present && CPdfHelper::Trim(present->value) == value) return false;
    if (present) {
        obj.ReplaceDictionaryEntry(key, concat(value, "\r\n"));
    } else {
        obj.AddDictionaryEntry(key, value);
    }
    return true;
}

// Gives the entry's dictionary as an object of its own. One that stands directly in the parent
// moves to a new object; without a dictionary there, an empty one is made. Either way the parent
// then gets a reference.
CPdfObj& CPdfUpdate::OpenDictionary(CPdfObj& parent, std::string_view key) {
    if (CPdfObj* const present = m_pdf.GetEntryObj(&parent, key)) return *present;
    const std::string text = m_pdf.ReadValue(&parent, key, CPdf::AnyGeneration);
    CPdfObj& created = AddObject(text.starts_with("<<") ? std::string_view(text) : "<<\r\n>>");
    SetEntry(parent, key, concat(created.GetObjNum(), " 0 R"));
    Change(parent);
    return created;
}

void CPdfUpdate::SetInfoDate(std::string_view date) {
    CPdfObj* info = m_pdf.GetReferencedObj(m_pdf.GetLastTrailer()->GetInfo());
    if (!hasText(info)) return;
    CPdfHelper::ReplaceModDate(*info, date);
    Change(*info);
}

// Works on a copy and writes it as a new object, to which the catalog then points. Having nothing
// to renew is no error and gives 0.
int CPdfUpdate::RenewMetadata(std::string_view date) {
    const CPdfObj* old = m_pdf.GetEntryObj(&m_catalog, "/Metadata");
    if (!hasText(old)) return 0;

    CPdfObj metadata = *old;
    std::string data;
    const auto filter = metadata.ReadDictionaryEntry("/Filter");
    if (filter && CPdf::IsFlateDecode(filter->value)) {
        auto decoded = m_pdf.ReadStream(*old);
        if (!decoded) return 0;  // no reader understands it, so it may stay as it is
        data = std::move(*decoded);
        metadata.DeleteDictionaryEntry("/Filter");
        metadata.DeleteDictionaryEntry("/DecodeParms");
    } else {
        CPdfHelper::ReplaceModDate(metadata, date);
        std::string_view rest = metadata.GetStreamData();
        // Searched from the end, because the word may also stand in the data. One line break
        // before it isn't data: "abc" with CR LF counts 3.
        const size_t end = rest.rfind("endstream");
        if (end == rest.npos) return PdfError::badMetadata;
        rest = rest.substr(0, end);
        if (rest.ends_with('\n')) rest.remove_suffix(1);
        if (rest.ends_with('\r')) rest.remove_suffix(1);
        data = rest;
    }
    // Has to be done before the dictionary is cut out below, since it changes the text that the
    // view and the positions refer to.
    SetEntry(metadata, "/Length", std::to_string(data.size()));
    const std::string_view text = metadata.GetContent();
    const size_t begin = text.find("obj") + 3;
    // The backward search starts where the stream begins, so a ">>" in the data isn't taken for
    // the dictionary's end.
    const size_t end = text.rfind(">>", text.size() - metadata.GetStreamData().size());
    if (end == text.npos || end < begin) return PdfError::badMetadata;
    const CPdfObj& renewed =
        AddObject(concat(text.substr(begin, end + 2 - begin), "\r\nstream\r\n", data, "\r\nendstream"));
    SetEntry(m_catalog, "/Metadata", concat(renewed.GetObjNum(), " 0 R"));
    Change(m_catalog);
    return 0;
}

void CPdfUpdate::AddResources(const Resources& numbers) {
    AddObject(numbers.encoding, Encoding);
    AddObject(numbers.dingbats,
              "<<\r\n/Type /Font\r\n/Name /ZaDb\r\n/BaseFont /ZapfDingbats\r\n/Subtype /Type1\r\n>>");
    AddObject(numbers.helvetica, concat("<<\r\n/Type /Font\r\n/Name /Helv\r\n/BaseFont /Helvetica\r\n"
                                        "/Subtype /Type1\r\n/Encoding ",
                                        numbers.encoding, " 0 R\r\n>>"));
}

// Tells whether a missing object may pass for null: its number is below the last trailer's /Size,
// or it is listed.
bool CPdfUpdate::MayLack(int objNum) const {
    return objNum < m_pdf.GetLastTrailer()->GetSize() || m_pdf.IsListed(objNum);
}

// Sets m_form in one of three ways. If the entry is absent or leads to no dictionary, a new form
// is made; a dictionary directly in the catalog is copied to m_directForm; one in its own object
// is used there and gets a missing /DR.
int CPdfUpdate::OpenForm() {
    const auto entry = m_catalog.ReadDictionaryEntry("/AcroForm");
    const std::string_view value = entry ? CPdfHelper::Trim(entry->value) : "null";
    const auto id = numbers::reference(value);
    const CPdfObj* const holder = id ? m_pdf.FindObj(*id) : nullptr;
    const bool isCertain = holder ? hasText(holder) : !id || MayLack(id->objNum);
    if (!isCertain) return PdfError::badStructure;  // others may find a form there
    // Programs that join documents may keep the number that the form had in one of them. So it may name
    // anything, or nothing.
    const bool isStream = holder && !holder->GetStreamData().empty();
    if (isStream || !(holder ? holder->GetBody() : value).starts_with("<<")) {
        const int form = TakeObjNum();
        const int fields = TakeObjNum();
        // Counts on TakeObjNum giving consecutive numbers: with form 30 and fields 31, the
        // resources get 32 to 34, which the + 3 below reserves.
        const Resources resources{.encoding = form + 4, .helvetica = form + 3, .dingbats = form + 2};
        m_nextObjNum += 3;
        AddResources(resources);
        AddObject(fields, "[]");
        m_form = &AddObject(form, concat("<<\r\n/Fields ", fields, " 0 R\r\n/DR <<\r\n/Font <<\r\n/ZaDb ",
                                         resources.dingbats, " 0 R\r\n/Helv ", resources.helvetica,
                                         " 0 R\r\n>>\r\n/Encoding <<\r\n/PDFDocEncoding ", resources.encoding,
                                         " 0 R\r\n>>\r\n>>\r\n/DA (/Helv 0 Tf 0 g )\r\n>>"));
        SetEntry(m_catalog, "/AcroForm", concat(form, " 0 R"));
        Change(m_catalog);
        return 0;
    }
    if (!holder) {
        // This copy is no object of the file, so SetFormEntry writes its text back into the
        // catalog after a change.
        m_directForm.SetContent(std::string(value));
        m_form = &m_directForm;
        return 0;
    }
    m_form = &OpenDictionary(m_catalog, "/AcroForm");
    if (!m_form->ReadDictionaryEntry("/DR")) {
        const int first = m_nextObjNum;
        m_nextObjNum += 3;
        AddResources({.encoding = first, .helvetica = first + 2, .dingbats = first + 1});
        SetFormEntry("/DR", concat("<<\r\n   /Encoding <<\r\n      /PDFEncoding ", first,
                                   " 0 R\r\n   >>\r\n   /Font <<\r\n      /Helvetica ", first + 2,
                                   " 0 R\r\n      /ZaDb ", first + 1, " 0 R\r\n   >>\r\n>>"));
    }
    return 0;
}

void CPdfUpdate::SetFormEntry(std::string_view key, std::string_view value) {
    if (!SetEntry(*m_form, key, value)) return;
    if (m_form == &m_directForm) {
        SetEntry(m_catalog, "/AcroForm", m_directForm.GetContent());
        Change(m_catalog);
    } else {
        Change(*m_form);
    }
}

int CPdfUpdate::AddField(int objNum) {
    const auto entry = m_form->ReadDictionaryEntry("/Fields");
    const std::string value = m_pdf.ReadValue(m_form, "/Fields", CPdf::AnyGeneration);
    const bool isArray = value.starts_with('[');
    // A reference that leads to no array is refused, because a new list would drop the fields that
    // it may stand for.
    if (!isArray && entry && numbers::reference(entry->value)) return PdfError::badStructure;
    const std::string array = AppendToRefArray(isArray ? value : "[]", {objNum});
    if (CPdfObj* const fields = entry ? m_pdf.GetReferencedObj(entry->value) : nullptr) {
        SetArray(*fields, array);
    } else {
        SetFormEntry("/Fields", array);
    }
    return 0;
}

// Checks the annotations already listed, then adds the new one. The list goes to a new object,
// stays in its own or is put directly in the page, as the cases at the end decide.
int CPdfUpdate::AddAnnotation(CPdfObj& page, int objNum, bool acceptsMissing) {
    const auto entry = page.ReadDictionaryEntry("/Annots");
    const auto reference = entry ? numbers::reference(entry->value) : std::nullopt;
    CPdfObj* holder = entry ? m_pdf.GetReferencedObj(entry->value) : nullptr;
    const std::string value = m_pdf.ReadValue(&page, "/Annots", CPdf::AnyGeneration);
    const std::string array = value.starts_with('[') ? value : "";
    // Updates don't change a list whose number was used before, so the page gets a copy. One that can't be
    // read may be there.
    const bool isReused = reference && reference->genNumber > 0;
    if (isReused && array.empty()) return PdfError::badStructure;

    std::set<int> seen;
    for (const auto& id : numbers::references(array)) {
        if (!seen.insert(id.objNum).second) continue;
        CPdfObj* annotation = m_pdf.get_pdf_obj_from_map(id.objNum);
        if (!annotation && (acceptsMissing || MayLack(id.objNum))) continue;
        if (!annotation) {
            logger.debug("the page names annotation ", id.objNum, ", which is missing");
            return PdfError::missingAnnotation;
        }
        if (annotation->get_dictionary_type() == "/Annot" &&
            annotation->get_dictionary_subtype() == "/Widget" && !annotation->ReadDictionaryEntry("/P")) {
            SetEntry(*annotation, "/P", concat(page.GetObjNum(), " 0 R"));
            Change(*annotation);
        }
    }

    // Some writers give all pages the same list. Then this page gets its own, or all would show the field.
    const auto isShared = [&] {
        const auto names = [&](const CPdfObj* other) {
            return m_pdf.GetEntryObj(other, "/Annots") == holder;
        };
        // This page counts too, so sharing begins at 2. The question is asked late, because it
        // goes through the pages of the document.
        return std::ranges::count_if(m_pdf.GetPages(m_pdf.GetPageTree()), names) > 1;
    };
    if (array.empty() || isReused) {
        const CPdfObj& created =
            AddObject(array.empty() ? concat("[ ", objNum, " 0 R ]") : AppendToRefArray(array, {objNum}));
        SetEntry(page, "/Annots", concat(created.GetObjNum(), " 0 R"));
        Change(page);
    } else if (holder && !isShared()) {
        SetArray(*holder, AppendToRefArray(array, {objNum}));
    } else {
        // For a list that stood in the page already, or a shared one: the other pages keep the old
        // object.
        SetEntry(page, "/Annots", AppendToRefArray(array, {objNum}));
        Change(page);
    }
    return 0;
}

// Drops null entries and puts the new references before the last bracket: "[null 5 0 R]" with 9
// gives "[5 0 R 9 0 R]". Without a bracket they go to the end.
std::string CPdfUpdate::AppendToRefArray(std::string_view array, const std::vector<int>& objNums) {
    std::string result(array);
    // Anything but a plain list may hold the word in a text.
    if (result.find_first_of("(<") == result.npos)
        result = CTokHelp::replaceAll(CTokHelp::replaceAll(result, "null ", ""), "null", "");
    std::string added;
    for (const int objNum : objNums) added += concat(" ", objNum, " 0 R");
    return result.insert(std::min(result.rfind(']'), result.size()), added);
}

// Writes generation 0, so AddAnnotation doesn't use it for a list with a higher one.
void CPdfUpdate::SetArray(CPdfObj& obj, std::string_view array) {
    obj.SetContent(concat(obj.GetObjNum(), " 0 obj\r\n", array, "\r\nendobj\r\n"));
    Change(obj);
}

// Comes last. Writing the objects fills xrefs, which FinishUpdate then needs complete. The line
// break keeps the update apart from a file that ends without one.
void CPdfUpdate::Write(bool renewId) {
    m_pdf.GetStream().append("\r\n");
    CPdfXRefContainer xrefs;
    for (const auto& [objNum, obj] : m_changed) m_pdf.WriteContent(*obj, xrefs);
    m_pdf.FinishUpdate(xrefs, m_nextObjNum, renewId);
}
