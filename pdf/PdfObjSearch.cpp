#include <array>

#include "der/TokHelp.h"
#include "pdf/PdfHelper.h"
#include "pdf/PdfObj.h"

// The search for a dictionary entry: one pass over the text, without building anything.

namespace {
constexpr size_t npos = std::string_view::npos;

constexpr bool isSpaceChar(char c) {
    return CTokHelp::isWhitespace(c) || c == '\0';
}

// Looked up for nearly every character of a document.
constexpr auto endsName = [] {
    std::array<bool, 256> result{};
    for (int c = 0; c < 256; ++c) result[c] = isSpaceChar(char(c)) || CTokHelp::isDelimiter(char(c));
    return result;
}();

// A value while it is read. The entry usually ends with the value.
struct Value {
    std::string_view text;
    size_t end;
};

// Names of form fields in UTF-16 are passed on as hex strings, since their zero bytes would end a text.
std::string fieldName(std::string_view value) {
    if (value.starts_with('(') && value.find('\0') != npos && value.find('\\') == npos) {
        const auto* bytes = reinterpret_cast<const uint8_t*>(value.data());
        const std::span name(bytes + 1, value.size() - 2);
        const auto encoding = CTokHelp(false).DetectEncoding(name);
        if (encoding == CTokHelp::Utf16BeWithBom || encoding == CTokHelp::Utf16Be) {
            return "<" + CTokHelp::binToHex(name) + ">";
        }
    }
    return std::string(value);
}

// Any character of a name may be written as #xx. Those that a name can hold as they are get this spelling.
std::string plainName(std::string_view name) {
    std::string plain;
    for (size_t i = 0; i < name.size(); ++i) {
        char c = name[i];
        if (c == '#' && i + 2 < name.size() && CTokHelp::isHexDigit(name[i + 1]) &&
            CTokHelp::isHexDigit(name[i + 2])) {
            const char written = CPdfHelper::StringToHex(name.substr(i + 1, 2))[0];
            if (std::isalnum(static_cast<uint8_t>(written))) {
                c = written;
                i += 2;
            }
        }
        plain += c;
    }
    return plain;
}

bool isSameName(std::string_view name, std::string_view plain) {
    return name == plain ||
           (name.size() > plain.size() && name.find('#') != npos && plainName(name) == plain);
}

class Search {
public:
    explicit Search(std::string_view text) : m_text(text) {}

    std::optional<CPdfDictEntry> find(std::string_view key, const CPdfObj::SearchOptions& options);
    std::optional<CPdfNamedEntry> next(size_t pos) const;
    size_t dictionaryEnd() const;

private:
    bool at(size_t pos, char c) const { return pos < m_text.size() && m_text[pos] == c; }
    bool isSpace(size_t pos) const { return pos < m_text.size() && isSpaceChar(m_text[pos]); }
    std::string_view slice(size_t from, size_t to) const { return m_text.substr(from, to - from); }

    size_t skipComment(size_t pos) const {
        return std::min(m_text.find_first_of("\r\n", pos), m_text.size());
    }
    size_t firstClose(size_t pos) const;
    size_t skipString(size_t pos) const;
    size_t skipNested(size_t pos, char open, char close) const;
    size_t nameEnd(size_t pos) const;

    std::optional<Value> readValue(size_t pos, bool names) const;
    std::optional<Value> endAt(size_t from, size_t to) const;
    std::optional<Value> readName(size_t pos) const;
    std::optional<Value> readSimple(size_t pos) const;
    std::optional<Value> readArray(size_t pos) const;
    std::optional<Value> readHexString(size_t pos) const;
    std::optional<Value> readDictionary(size_t pos) const;

    std::string_view m_text;
    mutable bool m_isBalanced = true;  // false once a string was found that isn't
    bool m_inArray = false;            // the text is an array without a dictionary around it
};

// Behind the first ")" that is not escaped. It ends a string that is asked for: files are written and read by
// this rule, so inner parentheses are not counted.
size_t Search::firstClose(size_t pos) const {
    for (size_t end = m_text.find(')', pos); end != npos; end = m_text.find(')', end + 1)) {
        const size_t escapes = end - 1 - m_text.find_last_not_of('\\', end - 1);
        if (escapes % 2 == 0) return end + 1;
    }
    return npos;
}

// Behind the string that opens at pos, with its inner parentheses. Where one isn't balanced, each that
// follows would also be looked through to the end of the text.
size_t Search::skipString(size_t pos) const {
    const auto string = m_isBalanced ? CPdfHelper::ReadString(m_text.substr(pos)) : std::nullopt;
    m_isBalanced = string.has_value();
    return string ? pos + string->size() : firstClose(pos);
}

size_t Search::nameEnd(size_t pos) const {
    while (pos < m_text.size() && !endsName[static_cast<uint8_t>(m_text[pos])]) ++pos;
    return pos;
}

// A value ends before white space, the next key or the ">>" of its dictionary.
std::optional<Value> Search::endAt(size_t from, size_t to) const {
    if (at(to, '>') && !at(to + 1, '>')) return std::nullopt;
    return Value{slice(from, to), to};
}

std::optional<Value> Search::readName(size_t pos) const {
    // A name may carry a bracketed part: /Name(text), /Name[1 2], /Name<00>.
    bool inBrackets = false;
    for (size_t i = pos + 1; i < m_text.size(); ++i) {
        switch (m_text[i]) {
            case '[':
                inBrackets = true;
                break;
            case ']':
                if (!inBrackets) return Value{slice(pos, i), i};
                inBrackets = false;
                break;
            case '<': {
                const size_t close = m_text.find('>', i);
                if (!at(close + 1, '>')) return std::nullopt;
                return Value{slice(pos, close + 1), close};
            }
            case '(':
            case ')':
                break;
            case '>':
                return endAt(pos, i);
            case '/':
            case '{':
            case '}':
            case '%':
                return Value{slice(pos, i), i};
            default:
                if (isSpaceChar(m_text[i]) && !inBrackets) return Value{slice(pos, i), i};
        }
    }
    return std::nullopt;
}

// Numbers, references, true, null: all up to the next key or the end.
std::optional<Value> Search::readSimple(size_t pos) const {
    const std::string_view ends = m_inArray ? "/>]%" : "/>%";
    size_t end = m_text.find_first_of(ends, pos);
    while (at(end, '%')) end = m_text.find_first_of(ends, skipComment(end));
    end = std::min(end, m_text.size());
    auto value = endAt(pos, end);
    while (value && value->text.ends_with(' ')) {
        value->text.remove_suffix(1);
        --value->end;
    }
    return value;
}

// Behind the bracket that closes the one at pos.
size_t Search::skipNested(size_t pos, char open, char close) const {
    int depth = 0;
    while (pos < m_text.size()) {
        const char c = m_text[pos];
        if (c == '(') {
            pos = skipString(pos);
            continue;
        }
        if (c == '%') {
            pos = skipComment(pos);
            continue;
        }
        ++pos;
        if (c == open) ++depth;
        if (c == close && --depth == 0) return pos;
    }
    return npos;
}

std::optional<Value> Search::readArray(size_t pos) const {
    const size_t end = skipNested(pos, '[', ']');
    return end == npos ? std::nullopt : endAt(pos, end);
}

std::optional<Value> Search::readHexString(size_t pos) const {
    const size_t close = m_text.find('>', pos);
    if (close == npos) return std::nullopt;
    return endAt(pos, close + 1);
}

std::optional<Value> Search::readDictionary(size_t pos) const {
    const size_t end = skipNested(pos, '<', '>');
    return end == npos ? std::nullopt : std::optional(Value{slice(pos, end), end});
}

std::optional<Value> Search::readValue(size_t pos, bool names) const {
    while (isSpace(pos) || at(pos, '%')) pos = at(pos, '%') ? skipComment(pos) : pos + 1;
    if (pos == m_text.size()) return std::nullopt;
    switch (m_text[pos]) {
        case '/':
            return names ? readName(pos) : Value{{}, pos};
        case '(': {
            const size_t end = firstClose(pos);
            if (end == npos) return std::nullopt;
            return Value{slice(pos, end), end};
        }
        case '[':
            return readArray(pos);
        case '<':
            return at(pos + 1, '<') ? readDictionary(pos) : readHexString(pos);
        case '>':
            return Value{{}, pos};
        case ']':
            return Value{{}, pos + 1};
        case ')':
        case '{':
        case '}':
            return std::nullopt;
        default:
            return readSimple(pos);
    }
}

std::optional<CPdfDictEntry> Search::find(std::string_view key, const CPdfObj::SearchOptions& options) {
    if (key.starts_with('/')) key.remove_prefix(1);
    int angles = 0;  // "<<" counts two
    int squares = 0;
    size_t pos = 0;
    while (pos < m_text.size()) {
        switch (m_text[pos]) {
            case '%':
                pos = skipComment(pos);
                continue;
            case '(':
                pos = skipString(pos);
                continue;
            case '[':
                ++squares;
                if (angles == 0) m_inArray = true;
                break;
            case ']':
                --squares;
                break;
            case '<':
                ++angles;
                // Signature values are long, and there is nothing to find in a hex string.
                if (pos + 1 < m_text.size() && CTokHelp::isHexDigit(m_text[pos + 1])) {
                    pos = std::min(m_text.find('>', pos), m_text.size());
                    continue;
                }
                break;
            case '>':
                if (angles == 0 && squares == 1) break;
                if (--angles == 0 && squares == 0) return std::nullopt;
                break;
            case '/': {
                if (options.depth == CPdfObj::TopLevel && angles > 2) break;
                const size_t end = nameEnd(pos + 1);
                if (pos < options.minPos || !isSameName(slice(pos + 1, end), key)) {
                    // A name that stands as a value is a candidate like any key.
                    pos = end;
                    continue;
                }
                const auto value = readValue(end, options.names);
                if (!value) return std::nullopt;
                const size_t length = value->text.starts_with('(') ? value->text.size() : value->end - pos;
                if (options.maxLen > 0 && length > options.maxLen) return std::nullopt;
                return CPdfDictEntry{key == "T"                     ? fieldName(value->text)
                                     : value->text.starts_with('/') ? plainName(value->text)
                                                                    : std::string(value->text),
                                     pos, value->end};
            }
            default:
                pos = nameEnd(pos + 1);
                continue;
        }
        ++pos;
    }
    return std::nullopt;
}

size_t Search::dictionaryEnd() const {
    size_t pos = 0;
    while (at(pos, '%') || (pos < m_text.size() && !CTokHelp::isDelimiter(m_text[pos])))
        pos = at(pos, '%') ? skipComment(pos) : pos + 1;
    return at(pos, '<') && at(pos + 1, '<') ? skipNested(pos, '<', '>') : npos;
}

std::optional<CPdfNamedEntry> Search::next(size_t pos) const {
    while (pos < m_text.size() && m_text[pos] != '/') {
        if (m_text[pos] == '>') return std::nullopt;
        pos = m_text[pos] == '%' ? skipComment(pos) : pos + 1;
    }
    const size_t end = nameEnd(std::min(pos + 1, m_text.size()));
    auto value = readValue(end, true);
    if (!value) return std::nullopt;
    if (value->text.starts_with('(')) {
        const size_t begin = value->end - value->text.size();
        value->end = skipString(begin);
        value->text = slice(begin, value->end);
    }
    return CPdfNamedEntry{{std::string(value->text), pos, value->end}, std::string(slice(pos, end))};
}
}

size_t CPdfObj::GetDictionaryEnd(std::string_view text) {
    return Search(text).dictionaryEnd();
}

std::optional<CPdfNamedEntry> CPdfObj::ReadNextDictionaryEntry(std::string_view text, size_t from) {
    return Search(text).next(from);
}

std::optional<CPdfDictEntry> CPdfObj::ReadDictionaryEntry2(std::string_view text, std::string_view key,
                                                           const SearchOptions& options) {
    return Search(text).find(key, options);
}
