#include <algorithm>

#include "der/TextEncoding.h"
#include "der/TokHelp.h"
#include "pdf/Numbers.h"
#include "pdf/Pdf.h"
#include "pdf/PdfError.h"
#include "pdf/PdfHelper.h"
#include "platform/Log.h"
#include "platform/PrefixDigests.h"

// The signatures that a document carries: a signature is the value of a signature field.

namespace {
const platform::Logger logger("CordelPDF.CPdf");

constexpr int64_t MaxSignedLength = 1'000'000'000;

// In the order of CPdf::SignatureField.
constexpr std::string_view fieldKeys[] = {"/Reason",    "/Location",  "/M",          "/Name", "/Filter",
                                          "/SubFilter", "/ByteRange", "/Contents",   "/FT",   "/Cert",
                                          "/Type",      "/R",         "/ContactInfo"};

// The bytes of a string as it stands in the file.
std::string stringBytes(std::string_view text) {
    if (text.starts_with('<')) return CPdfHelper::StringToHex(text);
    std::string bytes(CPdfHelper::StripBrackets(text));
    CTokHelp::unescapeLiteralString(bytes);
    return bytes;
}

// The text that a string stands for; other values stay as they are.
std::string textValue(std::string value, bool utf8 = false) {
    constexpr std::string_view Utf16Mark = "\xFE\xFF", Utf8Mark = "\xEF\xBB\xBF";
    std::string text = stringBytes(value);  // the marks may be escaped as well
    if (text.starts_with(Utf8Mark)) {
        text.erase(0, Utf8Mark.size());
        if (!utf8) text = utf8ToWindows1252(text);
    } else if (text.starts_with(Utf16Mark)) {
        std::u16string units = utf16FromBytes(platform::bytesOf(text).subspan(Utf16Mark.size()));
        units.resize(std::min(units.size(), units.find(u'\0')));
        text = utf8 ? utf16ToUtf8(units) : utf16ToWindows1252(units);
    } else {
        value = CPdfHelper::StripBrackets(value);
        CTokHelp::trimLeft(value, "\t\a\r\n ");
        CTokHelp::trimRightUnescaped(value, "\t\a\r\n ");
        return value.starts_with('<') && value.ends_with('>') ? CPdfHelper::StringToHex(value) : value;
    }
    CTokHelp::trimRight(text, " ");
    return text;
}

// The dictionaries that stand side by side in an array.
std::vector<std::string_view> dictionaries(std::string_view array) {
    std::vector<std::string_view> result;
    size_t begin = 0;
    int depth = 0;
    for (size_t i = 0; i < array.size(); ++i) {
        if (array[i] == '(') {
            while (i < array.size() && array[i] != ')') i += array[i] == '\\' ? 2 : 1;
        } else if (array[i] == '<') {
            if (depth++ == 0) begin = i;
        } else if (array[i] == '>' && --depth == 0) {
            result.push_back(array.substr(begin, i + 1 - begin));
        }
    }
    return result;
}
}

// By their numbers, signed or not. A field may be its own widget, have widgets of its own below it, or none.
std::map<int, const CPdfObj*> CPdf::GetSignatureFields() const {
    std::map<int, const CPdfObj*> fields;
    std::vector<const CPdfObj*> open;
    for (const ObjectMap* objects : {&m_objects, &m_reused}) {
        for (const auto& [objNum, obj] : *objects) {
            if (ReadValue(obj.get(), "/FT", AnyGeneration).find("/Sig") == std::string::npos) continue;
            fields.emplace(objNum, obj.get());
            open.push_back(obj.get());
        }
    }
    // What stands below has the type from above. Without a name it is a place where the field is shown,
    // though some programs put the signature there.
    std::set<int> seen;
    while (!open.empty()) {
        const CPdfObj* parent = open.back();
        open.pop_back();
        // Thousands of fields could name one large array.
        const CPdfObj* shared = GetEntryObj(parent, "/Kids");
        if (shared && !seen.insert(shared->GetObjNum()).second) continue;
        const auto kids = numbers::references(ReadValue(parent, "/Kids", AnyGeneration));
        const bool isSigned = !kids.empty() && parent->ReadDictionaryEntry("/V");
        for (const auto& id : kids) {
            const CPdfObj* kid = FindObj(id);
            if (!kid || !seen.insert(id.objNum).second) continue;
            if (isSigned && !kid->ReadDictionaryEntry("/T")) {
                fields.erase(id.objNum);
            } else if (fields.emplace(id.objNum, kid).second) {
                open.push_back(kid);
            }
        }
    }
    return fields;
}

const std::vector<CPdf::Signature>& CPdf::GetSignatures() {
    // One count serves all lookups until an object is added or replaced.
    if (m_signatures) return *m_signatures;
    m_signatures.emplace();
    std::map<const CPdfObj*, int> first;
    for (const auto& [objNum, field] : GetSignatureFields()) {
        const auto value = field->ReadDictionaryEntry("/V");
        if (!value) continue;
        const bool isDirect = value->value.starts_with("<<");
        const auto id = numbers::reference(value->value);
        if (!isDirect && !(id && IsListed(id->objNum))) continue;  // as good as null
        logger.debug("signature in object ", objNum);
        const int index = static_cast<int>(m_signatures->size());
        Signature signature{field, index, id ? FindObj(*id) : nullptr, nullptr};
        if (signature.dictionary) signature.first = first.emplace(signature.dictionary, index).first->second;
        if (isDirect) {
            const size_t length = value->value.size();
            signature.direct = std::make_unique<CPdfObj>(objNum, 0, field->GetFromPos(), field->GetToPos());
            signature.direct->ChargeTo(m_budget);
            signature.direct->SetIsCompressed(field->GetIsCompressed());
            signature.direct->SetContentView(field->GetContent().substr(value->valueEnd - length, length));
            signature.dictionary = signature.direct.get();
        }
        m_signatures->push_back(std::move(signature));
    }
    return *m_signatures;
}

int CPdf::PdfGetNumSignatures() {
    return static_cast<int>(GetSignatures().size());
}

const CPdfObj* CPdf::GetPdfObjBySigIndex(int index) {
    return index >= 0 && index < PdfGetNumSignatures() ? GetSignatures()[index].field : nullptr;
}

const CPdfObj* CPdf::GetSignatureDictionary(int index) {
    return index >= 0 && index < PdfGetNumSignatures() ? GetSignatures()[index].dictionary : nullptr;
}

int CPdf::GetSignatureField(int index, SignatureField field, std::string& value, bool utf8) {
    value.clear();
    const CPdfObj* signature = GetSignatureDictionary(index);
    if (!signature) return PdfError::noSuchSignature;
    Spend(signature->GetContentLen());
    const std::string_view key = fieldKeys[field - 1];
    value = ReadValue(signature, key, AnyGeneration);
    // The search ends a string at the first parenthesis that closes, but others write pairs without escapes.
    if (value.starts_with('(')) {
        const auto entry = signature->ReadDictionaryEntry(key);
        const auto id = numbers::reference(entry->value);
        const size_t begin = entry->valueEnd - entry->value.size();
        const auto whole =
            CPdfHelper::ReadString(id ? FindObj(*id)->GetBody() : signature->GetHead().substr(begin));
        if (whole) value = *whole;
    }
    if (field == CONTENTS) {
        value = CPdfHelper::StripBrackets(value, '<', '>');
    } else if (field != CERT) {
        value = textValue(std::move(value), utf8);
    }
    return 0;
}

int CPdf::GetSignatureBlob(int index, std::array<std::string_view, 2>& ranges) {
    if (PdfGetNumSignatures() == 0) return PdfError::noSignatures;
    std::string value;
    if (const int error = GetSignatureField(index, BYTERANGE, value)) return error;
    std::array<int, 4> range{};
    if (numbers::array(value, range) < range.size()) return PdfError::badRanges;
    const auto [start1, length1, start2, length2] = range;
    const auto size = static_cast<int64_t>(m_content.size());
    if (length1 < 0 || start2 < 0 || length2 < 0 || int64_t{length1} + length2 > MaxSignedLength ||
        length1 > size || int64_t{start2} + length2 > size) {
        return PdfError::badRanges;
    }
    const std::string_view text = m_content;
    ranges = {text.substr(0, length1), text.substr(start2, length2)};
    return 0;
}

const std::vector<platform::Bytes>& CPdf::GetSignedDigests(platform::HashAlg algorithm) {
    const auto [place, isNew] = m_signedDigests.try_emplace(algorithm);
    std::vector<platform::Bytes>& digests = place->second;
    if (!isNew) return digests;
    struct Signed {
        size_t index;
        std::array<std::string_view, 2> ranges;
    };
    std::vector<Signed> parts;
    digests.resize(PdfGetNumSignatures());
    for (size_t i = 0; i < digests.size(); ++i) {
        std::array<std::string_view, 2> ranges;
        const int index = static_cast<int>(i);
        if (GetFirstWithSameSignature(index) == index && GetSignatureBlob(index, ranges) == 0)
            parts.push_back({i, ranges});
    }
    // All begin with the file's first byte, and what follows a signature in its own update is short.
    std::ranges::sort(parts, {}, [](const Signed& part) { return part.ranges[0].size(); });
    platform::PrefixDigests common(platform::bytesOf(m_content));
    for (const auto& [index, ranges] : parts) {
        Spend(ranges[1].size());
        digests[index] = common.digest(algorithm, ranges[0].size(), platform::bytesOf(ranges[1]));
    }
    for (size_t i = 0; i < digests.size(); ++i)
        digests[i] = digests[GetFirstWithSameSignature(static_cast<int>(i))];
    return digests;
}

// The bytes of the hexadecimal string that the signed ranges leave out.
int CPdf::ReadSignatureValue(int index, std::string& bytes) {
    bytes.clear();
    std::array<std::string_view, 2> ranges;
    if (const int error = GetSignatureBlob(index, ranges)) return error;
    const char* begin = ranges[0].data() + ranges[0].size();
    const char* end = ranges[1].data();
    if (begin >= end) return 0;
    const std::string_view gap(begin, end);
    const CPdfObj* signature = GetSignatureDictionary(index);
    const auto isOwn = [&](const char* byte) {
        return signature && !signature->GetIsCompressed() &&
               byte - m_content.data() >= signature->GetFromPos() &&
               byte - m_content.data() <= signature->GetToPos();
    };
    if (!isOwn(begin) || !isOwn(end)) return PdfError::badRanges;
    // Anything else could be changed or added after signing.
    if (gap.find_first_not_of("<>0123456789ABCDEFabcdef \t\r\n\f") != gap.npos) return PdfError::badRanges;
    bytes = CPdfHelper::StringToHex(gap);
    return 0;
}

int CPdf::GetSignaturePKCS1(int index, std::string& der) {
    if (const int error = ReadSignatureValue(index, der)) return error;
    der.resize(CPdfHelper::getSeqLength(der));
    return der.starts_with('\x04') ? 0 : PdfError::noPkcs1Value;
}

std::vector<std::string> CPdf::GetSignatureCertificates(int index) {
    std::string value;
    if (GetSignatureField(index, CERT, value) != 0 || value.empty()) return {};
    if (!value.starts_with('[')) return {stringBytes(value)};
    std::vector<std::string> certificates;
    std::string_view rest = CPdfHelper::StripBrackets(value, '[', ']');
    while (auto text = CPdfHelper::ReadString(rest)) {
        rest.remove_prefix(text->size());
        text->remove_prefix(CPdfHelper::SkipWhitespaces(*text));
        certificates.push_back(stringBytes(*text));
    }
    return certificates;
}

int CPdf::GetSignaturePKCS1Cert(int index, int certIndex, std::string& der) {
    der.clear();
    if (index < 0 || certIndex < 0) return PdfError::badArgument;
    auto certificates = GetSignatureCertificates(index);
    if (static_cast<size_t>(certIndex) >= certificates.size()) return PdfError::noCertificate;
    der = std::move(certificates[certIndex]);
    return 0;
}

int CPdf::GetSignaturePKCS7(int index, std::string& der) {
    if (const int error = ReadSignatureValue(index, der)) return error;
    // A reserved space that was never filled holds the padding.
    if (der.empty() || der.starts_with("\x31\x31")) {
        der.clear();
        return PdfError::emptyContents;
    }
    der.resize(CPdfHelper::getSeqLength(der));
    return der.empty() ? PdfError::badContents : 0;
}

std::optional<CPdf::SignaturePosition> CPdf::GetSignaturePositions(int index) {
    const CPdfObj* widget = GetPdfObjBySigIndex(index);
    if (!widget) return std::nullopt;
    if (!widget->ReadDictionaryEntry("/Rect")) {
        // The first counts.
        const auto kids = numbers::references(ReadValue(widget, "/Kids", AnyGeneration));
        if (const CPdfObj* kid = kids.empty() ? nullptr : FindObj(kids[0])) widget = kid;
    }
    SignaturePosition position;
    numbers::array(ReadValue(widget, "/Rect", AnyGeneration), position.rect);
    const auto page = widget->ReadDictionaryEntry("/P");
    if (const auto id = page ? numbers::reference(page->value) : std::nullopt) {
        position.page = GetPageNoFromObjRef(id->objNum, id->genNumber);
    }
    return position;
}

std::vector<std::string> CPdf::create_vectorlist_of_signatures() const {
    std::vector<std::string> names;
    for (const auto& [objNum, field] : GetSignatureFields()) {
        // Below different fields the same name may come again.
        if (field->ReadDictionaryEntry("/Parent")) continue;
        if (auto name = field->ReadDictionaryEntry("/T")) names.push_back(std::move(name->value));
    }
    return names;
}

std::set<std::string> CPdf::GetFieldNames() const {
    std::set<std::string> names;
    if (!ReadDictionaryEntry(GetCatalog(), "/AcroForm")) return names;
    for (const ObjectMap* objects : {&m_objects, &m_reused}) {
        for (const auto& [objNum, obj] : *objects) {
            const std::string name = ReadValue(obj.get(), "/T", AnyGeneration);
            if (!name.empty()) names.insert(textValue(name));
        }
    }
    return names;
}

void CPdf::check_lockstate() {
    m_locked = false;
    // These dictionaries may stand in their parents or be objects of their own.
    const auto read = [this](std::string_view text, std::string_view key) {
        auto entry = CPdfObj::ReadDictionaryEntry2(text, key);
        return entry ? Resolve(std::move(entry->value), AnyGeneration) : std::string();
    };
    const auto forbidsChanges = [&](std::string_view reference) {
        const std::string params = read(reference, "/TransformParams");
        const std::string type = read(params, "/Type");
        if (!type.empty() && type != "/TransformParams") return false;
        const std::string method = read(reference, "/TransformMethod");
        return method == "/DocMDP"     ? numbers::first(read(params, "/P")) == 1
               : method == "/FieldMDP" ? read(params, "/Action") == "/All"
                                       : false;
    };
    for (int i = 0; i < PdfGetNumSignatures(); ++i) {
        const Signature& signature = GetSignatures()[i];
        m_locked |= read(read(signature.field->GetContent(), "/Lock"), "/Action") == "/All";
        const CPdfObj* dictionary = signature.dictionary;
        if (!dictionary || signature.first != i) continue;
        Spend(dictionary->GetContentLen());
        const std::string references = read(dictionary->GetContent(), "/Reference");
        m_locked |= std::ranges::any_of(dictionaries(references), forbidsChanges);
        for (const auto& id : numbers::references(references)) {
            const CPdfObj* reference = FindObj(id);
            if (!reference) continue;
            Spend(reference->GetContentLen());
            m_locked |= forbidsChanges(reference->GetContent());
        }
    }
    logger.debug(m_locked ? "a signature locks the document" : "the document is not locked");
}
