#include <algorithm>
#include <charconv>
#include <set>

#include "pdf/Numbers.h"
#include "pdf/Pdf.h"
#include "pdf/PdfError.h"
#include "pdf/PdfHelper.h"
#include "platform/Files.h"
#include "platform/LargePages.h"
#include "platform/Log.h"

// Reading a file. Keywords are searched and values taken by the dictionary search, so that files with small
// faults open too.

namespace {
const platform::Logger logger("CordelPDF.CPdf");

constexpr size_t npos = std::string_view::npos;
constexpr int MaxObjects = 500'000;

// What refuses a file says why: the code alone, the same for all damage, helps nobody.
int damaged(const char* reason) {
    logger.warn(reason);
    return PdfError::damaged;
}

size_t skipSpace(std::string_view text, size_t pos) {
    return std::min(text.find_first_not_of(numbers::Space, pos), text.size());
}

// A keyword is no part of a longer word; "trailer<<", ">>startxref" and "startxref1234" are common.
bool isKeyword(std::string_view text, size_t pos, size_t length) {
    const auto isLetter = [&](size_t at) {
        return at < text.size() && std::isalpha(static_cast<uint8_t>(text[at]));
    };
    return !isLetter(pos + length) && (pos == 0 || !isLetter(pos - 1));
}

// Whether a dictionary ends, and each array in it. For viewers an open one takes in all that follows.
bool isClosed(std::string_view text) {
    std::string open;
    while (!text.empty()) {
        const char c = text[0];
        size_t length = 1;
        if (text.starts_with("<<")) {
            open += c;
            length = 2;
        } else if (c == '>') {
            if (open.back() == '[') return false;
            open.pop_back();
            if (open.empty()) return true;
            length = text.starts_with(">>") ? 2 : 1;
        } else if (c == '[') {
            open += c;
        } else if (c == ']' && open.back() == '[') {
            open.pop_back();
        } else if (c == '(' || c == '<') {
            length = CPdfHelper::ReadString(text).value_or(text).size();
        } else if (c == '%') {
            length = std::min(text.find_first_of("\r\n"), text.size());
        }
        text.remove_prefix(length);
    }
    return false;
}

// A search also finds an entry in what is left of a damaged dictionary, but no viewer does.
bool isDamaged(const CPdfObj& obj, std::string_view key) {
    const std::string_view text = obj.GetBody();
    if (!text.starts_with("<<") || !isClosed(text)) return true;
    const auto found = CPdfObj::ReadDictionaryEntry2(text, key);
    auto entry = CPdfObj::ReadNextDictionaryEntry(text);
    while (found && entry && entry->keyPos < found->keyPos)
        entry = CPdfObj::ReadNextDictionaryEntry(text, entry->valueEnd);
    return found && !(entry && entry->keyPos == found->keyPos);
}

// Whether a value is a reference, or an array of nothing else. What no longer is one after damage leaves a
// page without its text, which viewers that repair the file still show.
bool namesObjects(std::string_view value) {
    value = CPdfHelper::StripBrackets(value, '[', ']');
    while (true) {
        numbers::skipSpace(value);
        if (value.empty()) return true;
        if (value.starts_with("null")) {
            value.remove_prefix(4);
        } else if (!numbers::takeReference(value)) {
            return false;
        }
    }
}
}

int CPdf::Open(const std::string& path) {
    platform::LogScope scope(logger, "CPdf::Open");
    logger.debug("file: ", path);
    m_fileName = path;
    try {
        const platform::RandomAccessFile file(path);
        const uint64_t size = file.size();
        if (size == 0) return scope.result(PdfError::unreadable);
        if (size > maxFileSize) return scope.result(PdfError::tooLarge);
        // In pieces, since a resize() would first fill the whole room with zeros.
        constexpr size_t large = 1 << 20, updateRoom = 8 << 20;
        m_content.reserve(size + (size < large ? 0 : updateRoom));
        platform::wishLargePages(m_content.data(), m_content.capacity());
        platform::Bytes piece(std::min<size_t>(size, 1 << 18));
        while (m_content.size() < size) {
            piece.resize(std::min(piece.size(), size - m_content.size()));
            if (!file.read(m_content.size(), piece)) return scope.result(PdfError::unreadable);
            m_content += platform::textOf(piece);
        }
        return scope.result(Load());
    } catch (const PdfBudget::Exceeded& e) {
        return scope.result(damaged(e.what()));
    } catch (const std::bad_alloc&) {
        return scope.result(PdfError::outOfMemory);
    } catch (const std::exception& e) {
        logger.debug(e.what());
        return scope.result(PdfError::unreadable);
    }
}

int CPdf::Load() {
    m_stream.init(m_content.size());
    const auto lastSection = FindLastSection();
    if (!m_content.starts_with("%PDF-") || !lastSection) return PdfError::noPdf;
    std::from_chars(m_content.data() + 5, m_content.data() + 8, m_version);
    m_lineEnd = check_line_end_type(m_content);
    m_linearized = CheckLinearization();

    RetrievePdfTrailer(m_lastTrailer, *lastSection);
    if (m_lastTrailer.GetSize() < 1 || m_lastTrailer.GetSize() >= MaxObjects)
        return damaged("the last trailer has no sound /Size");
    if (m_encrypted) return PdfError::encrypted;
    if (const int error = ReadSections(*lastSection)) return error;
    check_lockstate();

    if (m_lastTrailer.GetRoot().empty()) return PdfError::noCatalog;
    const CPdfObj* root = GetReferencedObj(m_lastTrailer.GetRoot());
    if (!root || isDamaged(*root, "/Pages")) return PdfError::missingCatalog;
    const CPdfObj* tree = GetPageTree();
    if (!tree) return 0;
    if (isDamaged(*tree, "/Kids") || !namesObjects(ReadValue(tree, "/Kids"))) return PdfError::badStructure;
    const auto isSound = [](const CPdfObj* page) {
        const auto contents = page->ReadDictionaryEntry("/Contents");
        return !contents || namesObjects(contents->value);
    };
    const auto pages = GetPages(tree);  // some may be listed thousands of times
    return std::ranges::all_of(std::set(pages.begin(), pages.end()), isSound) ? 0 : PdfError::badStructure;
}

int CPdf::ParseContent(std::string bytes) {
    if (bytes.empty()) return -1;
    m_content = std::move(bytes);
    m_stream.init(m_content.size());
    if (const auto lastSection = FindLastSection()) {
        RetrievePdfTrailer(m_lastTrailer, *lastSection);
        ReadSections(*lastSection);
    }
    return 0;
}

CPdf::LineEnd CPdf::check_line_end_type(std::string_view text) {
    text = text.substr(0, 99);
    const size_t header = text.find("obj");
    if (!text.starts_with("%PDF-") || header == npos) return NoLineEnd;
    text.remove_prefix(header);
    if (text.find("\r\n") != npos) return CrLf;
    if (text.find('\r') != npos) return Cr;
    return text.find('\n') != npos ? Lf : NoLineEnd;
}

bool CPdf::CheckLinearization() const {
    size_t pos = 0;
    while (pos < 1024 && pos < m_content.size() && m_content[pos] == '%') {
        pos = skipSpace(m_content, m_content.find_first_of("\r\n", pos));
    }
    const size_t end = GotoNextId("endobj", pos);
    if (end == npos) return false;
    CPdfObj first;
    first.SetContentView(std::string_view(m_content).substr(pos, end - pos));
    for (const char* key : {"/Linearized", "/L", "/H", "/O", "/E", "/N", "/T"}) {
        if (!first.ReadDictionaryEntry(key)) return false;
    }
    return true;
}

size_t CPdf::GotoNextId(std::string_view keyword, size_t from) const {
    size_t pos = m_content.find(keyword, from);
    while (pos != npos && !isKeyword(m_content, pos, keyword.size())) pos = m_content.find(keyword, pos + 1);
    return pos;
}

// Where the last cross-reference section begins, by the file's last "startxref".
std::optional<size_t> CPdf::FindLastSection() const {
    const std::string_view text = m_content;
    const size_t tail = text.size() > 1024 ? text.size() - 1024 : 0;
    size_t startxref = text.rfind("startxref");
    while (startxref != npos && startxref > tail && !isKeyword(text, startxref, 9)) {
        startxref = text.rfind("startxref", startxref - 1);
    }
    if (startxref == npos || startxref < tail) return std::nullopt;
    std::string_view number = text.substr(startxref + 9);
    const auto offset = numbers::takeLong(number);
    if (!offset || *offset < 0) return std::nullopt;

    size_t section = static_cast<size_t>(*offset);
    if (section + 4 > text.size()) {
        // The offset is wrong: take the last table, the newest one.
        section = text.rfind("xref", startxref);
        while (section != npos && section > 0 && text[section - 1] == 't')
            section = text.rfind("xref", section - 1);
        if (section == npos) return std::nullopt;
    }
    section = skipSpace(text, section);
    const std::string_view rest = text.substr(section);
    const bool found = rest.starts_with("xref") ? GotoNextId("trailer", section) != npos
                                                : numbers::objectHeader(rest).has_value();
    return found ? std::optional(section) : std::nullopt;
}

// Fills the record from the section at the offset. A section that is not there leaves it without text.
void CPdf::RetrievePdfTrailer(CPdfTrailer& trailer, size_t offset) {
    const std::string_view text = m_content;
    offset = skipSpace(text, offset);
    // Some files point a few bytes before the table.
    std::string_view line = text.substr(offset, 1024);
    line = line.substr(0, line.find_first_of("\r\n"));
    size_t begin = offset;
    size_t end = npos;
    if (const size_t xref = line.find("xref"); xref != npos) {
        offset += xref;
        begin = GotoNextId("trailer", offset);
        if (begin != npos) end = GotoNextId("startxref", begin);
    } else if (numbers::objectHeader(text.substr(offset, 1024))) {
        end = GotoNextId("endobj", offset);
        trailer.SetIsXRefStream(true);
    }
    trailer.SetStartXRef(static_cast<int>(offset));
    Spend(std::min(end, text.size()) - offset);  // sections may share a text
    if (end == npos) return;
    trailer.ChargeTo(m_budget);
    trailer.SetFromPos(static_cast<int>(begin));
    trailer.SetToPos(static_cast<int>(end));
    trailer.SetContentView(text.substr(begin, end - begin));
    logger.debug("section at ", offset, ": ", trailer.GetContent().substr(0, 100));

    const auto value = [&](std::string_view key) {
        auto entry = ReadDictionaryEntry(&trailer, key);
        if (!entry) entry = ReadDictionaryEntryWithInDict(&trailer, key);
        if (!entry) return std::string();
        entry->value.erase(entry->value.find_last_not_of("\r\n") + 1);
        return entry->value;
    };
    if (const auto encrypt = ReadDictionaryEntry(&trailer, "/Encrypt")) {
        trailer.SetEncrypt(encrypt->value);
        m_encrypted = true;
    }
    // Updates repeat it, where one that doesn't end would take in what follows.
    if (const auto id = ReadDictionaryEntry(&trailer, "/ID");
        id && (!id->value.starts_with('[') || CPdfHelper::ReadArray(id->value)))
        trailer.SetID(id->value);
    trailer.SetInfo(value("/Info"));
    trailer.SetRoot(value("/Root"));
    trailer.SetSize(numbers::first(value("/Size")).value_or(0));
    trailer.SetPrev(numbers::first(value("/Prev")).value_or(0));
    trailer.SetXRefStm(numbers::first(value("/XRefStm")).value_or(0));
    if (trailer.GetIsXRefStream()) trailer.SetIndex(value("/Index"));
}

// Registers the entries of all sections, the newest first: the first one that lists an object counts.
int CPdf::ReadSections(size_t lastSection) {
    m_budget.Open(m_content.size());
    std::set<int> seen{static_cast<int>(lastSection)};
    int size = m_lastTrailer.GetSize();
    // New objects are numbered from there on, so it must leave room for them.
    const auto include = [&](const CPdfTrailer& trailer) {
        if (trailer.GetSize() < MaxObjects) size = std::max(size, trailer.GetSize());
    };
    const auto read = [&](const CPdfTrailer& trailer) {
        // The free entries of a table may hide objects that its cross-reference stream lists, for readers
        // that know only tables. So they come after the stream.
        std::vector<XRefItem> freeItems;
        bool isReadable = ExtractTrailer(trailer, freeItems);
        if (trailer.GetXRefStm() > 0 && seen.insert(trailer.GetXRefStm()).second) {
            CPdfTrailer hidden;
            RetrievePdfTrailer(hidden, trailer.GetXRefStm());
            std::vector<XRefItem> none;
            isReadable = ExtractTrailer(hidden, none) && isReadable;
            include(hidden);
        }
        for (const auto& item : freeItems) SetPdfObjArrayData(item);
        return isReadable;
    };
    constexpr const char* unreadable = "a cross-reference stream can't be read";
    if (!read(m_lastTrailer)) return damaged(unreadable);
    for (int prev = m_lastTrailer.GetPrev(); prev > 0 && seen.insert(prev).second;) {
        CPdfTrailer trailer;
        RetrievePdfTrailer(trailer, prev);
        if (!read(trailer)) return damaged(unreadable);
        include(trailer);
        prev = trailer.GetPrev();
    }

    m_lastTrailer.SetSize(size);
    m_newTrailer = m_lastTrailer;
    m_newTrailer.SetPrev(m_lastTrailer.GetStartXRef());
    if (!RetrieveObjects()) return PdfError::damaged;
    RetrieveReusedObjects();
    return 0;
}
