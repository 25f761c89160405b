#include "pdf/PdfHelper.h"

#include <algorithm>
#include <charconv>

#include "der/TokHelp.h"
#include "pdf/PdfObj.h"

namespace {
constexpr size_t npos = std::string_view::npos;
// Deeper nesting is an attack, not a document.
constexpr int MaxDepth = 200;

bool equalsNoCase(std::string_view text, std::string_view lower) {
    return std::ranges::equal(
        text, lower, [](char a, char b) { return (a >= 'A' && a <= 'Z' ? a + ('a' - 'A') : a) == b; });
}

// Arrays, dictionaries and objects are read by each other.
class Reader {
public:
    explicit Reader(std::string_view text) : m_text(text) {}

    std::optional<CPdfHelper::Object> object(size_t pos);
    // Each gives the offset behind it.
    std::optional<size_t> array(size_t pos);
    std::optional<size_t> dictionary(size_t pos);

private:
    size_t skip(size_t pos) const { return pos + CPdfHelper::SkipWhitespaces(m_text.substr(pos)); }

    std::string_view m_text;
    int m_depth = 0;
};

std::optional<CPdfHelper::Object> Reader::object(size_t pos) {
    using Kind = CPdfHelper::Kind;
    const size_t begin = skip(pos);
    const std::string_view rest = m_text.substr(begin);
    const auto result = [&](Kind kind, size_t length) {
        return CPdfHelper::Object{kind, rest.substr(0, length), begin - pos + length};
    };

    if (rest.empty() || m_depth == MaxDepth) return std::nullopt;
    if (equalsNoCase(rest, "true") || equalsNoCase(rest, "false")) return result(Kind::Boolean, rest.size());
    const bool isReference = numbers::reference(rest).has_value();
    if (const auto number = CPdfHelper::ReadNumber(rest); number && !isReference) {
        return result(Kind::Number, number->consumed);
    }
    if (rest[0] == '(' || (rest[0] == '<' && !rest.starts_with("<<"))) {
        const auto text = CPdfHelper::ReadString(rest);
        return text ? std::optional(result(Kind::String, text->size())) : std::nullopt;
    }
    if (rest[0] == '/') {
        size_t end = 1;
        while (end < rest.size() && !CTokHelp::isWhitespace(rest[end]) && !CTokHelp::isDelimiter(rest[end]))
            ++end;
        return result(Kind::Name, end);
    }
    if (rest[0] == '[') {
        const auto end = array(begin);
        return end ? std::optional(result(Kind::Array, *end - begin)) : std::nullopt;
    }
    if (rest.starts_with("<<")) {
        const auto end = dictionary(begin);
        if (!end) return std::nullopt;
        const size_t keyword = skip(*end);
        if (!m_text.substr(keyword).starts_with("stream")) return result(Kind::Dictionary, *end - begin);
        const size_t endStream = m_text.find("endstream", keyword);
        if (endStream == npos) return std::nullopt;
        return CPdfHelper::Object{Kind::Stream, m_text.substr(begin, endStream + 9 - begin),
                                  endStream - 1 - pos};
    }
    if (isReference) return result(Kind::Reference, rest.find('R') + 1);
    if (equalsNoCase(rest.substr(0, 4), "null")) return result(Kind::Null, 4);
    return std::nullopt;
}

std::optional<size_t> Reader::array(size_t pos) {
    ++m_depth;
    ++pos;
    while (true) {
        const auto element = object(pos);
        if (!element) return std::nullopt;
        pos = skip(pos + element->consumed);
        if (pos >= m_text.size() || m_text[pos] == ']') break;
    }
    --m_depth;
    return std::min(pos + 1, m_text.size());
}

std::optional<size_t> Reader::dictionary(size_t pos) {
    ++m_depth;
    pos += 2;
    do {
        const auto element = object(pos);
        if (!element) return std::nullopt;
        pos = skip(pos + element->consumed);
        if (pos >= m_text.size()) return std::nullopt;
    } while (m_text[pos] != '>');
    pos = skip(pos + 1);
    if (pos >= m_text.size() || m_text[pos] != '>') return std::nullopt;
    --m_depth;
    return pos + 1;
}
}

size_t CPdfHelper::SkipWhitespaces(std::string_view text) {
    return std::ranges::find_if_not(text, CTokHelp::isWhitespace) - text.begin();
}

bool CPdfHelper::CheckOnlyWhiteSpaces(std::string_view text) {
    return SkipWhitespaces(text) == text.size();
}

std::optional<CPdfHelper::Number> CPdfHelper::ReadNumber(std::string_view text) {
    const size_t begin = SkipWhitespaces(text);
    size_t end = begin;
    while (end < text.size() && !CTokHelp::isWhitespace(text[end]) && !CTokHelp::isDelimiter(text[end])) {
        if (!CTokHelp::isNumberChar(text[end])) return std::nullopt;
        ++end;
    }
    if (end == begin) return std::nullopt;

    Number number;
    std::string_view token = text.substr(begin, end - begin);
    number.consumed = end;
    number.isReal = token.find('.') != npos;
    if (token.starts_with('+')) token.remove_prefix(1);
    // What cannot be converted, such as ".", is 0.
    if (number.isReal) {
        std::from_chars(token.data(), token.data() + token.size(), number.real);
    } else {
        std::from_chars(token.data(), token.data() + token.size(), number.integer);
    }
    return number;
}

std::optional<std::pair<CPdfHelper::Number, CPdfHelper::Number>> CPdfHelper::ReadPairOfNumbers(
    std::string_view text) {
    const auto first = ReadNumber(text);
    if (!first) return std::nullopt;
    const auto second = ReadNumber(text.substr(first->consumed));
    if (!second) return std::nullopt;
    return std::pair(*first, *second);
}

std::optional<int> CPdfHelper::GetNumArraySize(std::string_view text) {
    text.remove_prefix(std::ranges::find_if(text, CTokHelp::isNumberChar) - text.begin());
    for (int count = 1;; ++count) {
        const auto number = ReadNumber(text);
        if (!number) return std::nullopt;
        text.remove_prefix(number->consumed);
        text.remove_prefix(SkipWhitespaces(text));
        if (text.empty() || text[0] == ']') return count;
    }
}

std::optional<std::string_view> CPdfHelper::ReadString(std::string_view text) {
    size_t pos = SkipWhitespaces(text);
    if (pos == text.size()) return std::nullopt;
    if (text[pos] == '<') {
        const size_t end = text.find('>', pos);
        return end == npos ? std::nullopt : std::optional(text.substr(0, end + 1));
    }
    if (text[pos] != '(') return std::nullopt;
    int depth = 0;
    for (; pos < text.size(); ++pos) {
        if (text[pos] == '\\') {
            ++pos;
        } else if (text[pos] == '(') {
            ++depth;
        } else if (text[pos] == ')' && --depth == 0) {
            return text.substr(0, pos + 1);
        }
    }
    return std::nullopt;
}

std::optional<CPdfHelper::Object> CPdfHelper::ReadObject(std::string_view text) {
    return Reader(text).object(0);
}

std::optional<std::string_view> CPdfHelper::ReadArray(std::string_view text) {
    const size_t begin = SkipWhitespaces(text);
    if (!text.substr(begin).starts_with('[')) return std::nullopt;
    const auto end = Reader(text).array(begin);
    return end ? std::optional(text.substr(0, *end)) : std::nullopt;
}

std::optional<std::string_view> CPdfHelper::ReadArrayElement(std::string_view text, int index) {
    text.remove_prefix(std::ranges::find_if(text, CTokHelp::isNumberChar) - text.begin());
    while (true) {
        const auto element = ReadObject(text);
        if (!element) return std::nullopt;
        if (index-- == 0) return element->text;
        text.remove_prefix(element->consumed);
    }
}

std::optional<std::string_view> CPdfHelper::ReadDict(std::string_view text) {
    const size_t begin = text.find("<<");
    if (begin == npos) return std::nullopt;
    const auto end = Reader(text).dictionary(begin);
    return end ? std::optional(text.substr(0, *end)) : std::nullopt;
}

std::optional<CPdfHelper::Entry> CPdfHelper::ReadDictEntry(std::string_view text, std::string_view key) {
    size_t pos = text.find("<<");
    if (pos == npos) return std::nullopt;
    if (key.starts_with('/')) key.remove_prefix(1);
    pos += 2;
    while (const auto object = ReadObject(text.substr(pos))) {
        pos += object->consumed;
        if (object->kind != Kind::Name || object->text.substr(1) != key) continue;
        const size_t keyPos = object->text.data() - text.data();
        if (const auto value = ReadObject(text.substr(pos)))
            return Entry{value->text, keyPos, pos + value->consumed};
        const size_t end = pos + SkipWhitespaces(text.substr(pos));
        return text.substr(end).starts_with(">>") ? std::optional(Entry{{}, keyPos, pos}) : std::nullopt;
    }
    return std::nullopt;
}

bool CPdfHelper::IsTrailerDict(std::string_view text) {
    return text.substr(SkipWhitespaces(text)).starts_with("xref");
}

std::optional<std::string_view> CPdfHelper::ReadTrailerDict(std::string_view text) {
    const size_t keyword = text.find("trailer");
    if (!IsTrailerDict(text) || keyword == npos) return std::nullopt;
    text.remove_prefix(keyword + 7);
    text.remove_prefix(SkipWhitespaces(text));
    if (!text.starts_with("<<")) return std::nullopt;
    int depth = 0;
    for (size_t pos = 0; pos < text.size(); ++pos) {
        if (text[pos] == '<') ++depth;
        if (text[pos] == '>' && --depth == 0) return text.substr(0, pos + 1);
    }
    return std::nullopt;
}

std::optional<std::string_view> CPdfHelper::GetObjectContent(std::string_view text) {
    const size_t header = text.find("obj");
    const size_t end = text.find("endobj");
    if (header == npos || end == npos || end < header) return std::nullopt;
    const size_t begin = header + 3 + SkipWhitespaces(text.substr(header + 3));
    return text.substr(begin, end - begin);
}

std::optional<numbers::Reference> CPdfHelper::IsReference(std::string_view text) {
    if (text.find('[') != npos && text.find(']') != npos) return std::nullopt;
    CPdfObj id;
    id.GetIdFromReference(text);
    return id.GetObjNum() < 0 ? std::nullopt
                              : std::optional(numbers::Reference{id.GetObjNum(), id.GetGenNumber()});
}

std::optional<numbers::Reference> CPdfHelper::IsReference(const CPdfObj& obj) {
    const std::string_view body = Trim(GetObjectContent(obj.GetContent()).value_or(obj.GetContent()));
    if (!body.starts_with('[') || !body.ends_with(']')) return std::nullopt;
    const std::string_view element = Trim(StripBrackets(body, '[', ']'));
    const auto reference = numbers::reference(element);
    return reference && element.find('R') + 1 == element.size() ? reference : std::nullopt;
}

bool CPdfHelper::IsArray(std::string_view text) {
    return text.substr(SkipWhitespaces(text)).starts_with('[');
}

bool CPdfHelper::IsDict(std::string_view text) {
    return text.substr(SkipWhitespaces(text)).starts_with("<<");
}

bool CPdfHelper::IsDictionary(std::string_view text) {
    text = Trim(text);
    return text.size() > 3 && text.starts_with("<<") && text.ends_with(">>") &&
           std::ranges::count(text, '<') == std::ranges::count(text, '>');
}

bool CPdfHelper::IsPageObject(const CPdfObj& obj) {
    const std::string_view text = obj.GetContent();
    return text.find("/Page") != npos && text.find("/Pages") == npos;
}
