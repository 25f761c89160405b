#include "core/src/config/XmlHelper.h"

#include "apiext/src/Text.h"
#include "core/src/vocabulary/Texts.h"

namespace {

constexpr size_t mostBytes = 256 << 20;
constexpr const char* blanks = " \t\r\n\v\f";

std::string withoutEnd(std::string text) {
    text.erase(text.find_last_not_of(blanks) + 1);
    return text;
}

}

CXmlHelper::CXmlHelper(std::string text) : m_text(std::move(text)) {
    StripComments();
}

int CXmlHelper::ReadFile(const platform::Path& file) {
    const auto content = platform::readFile(file, mostBytes);
    if (!content) return m_error = Unreadable;
    // Every line ends in the same way, whatever system wrote it.
    for (std::string_view rest = platform::textOf(*content); !rest.empty();)
        m_text.append(TakeLine(rest)).append("\n\r");
    m_position = 0;
    m_element.clear();
    StripComments();
    return m_error = Found;
}

void CXmlHelper::StripComments() {
    size_t start = m_text.find("<!--");
    if (start == m_text.npos) return;
    std::string kept;
    for (size_t from = 0;; start = m_text.find("<!--", from)) {
        kept.append(m_text, from, start - from);
        if (start == m_text.npos) break;
        const size_t end = m_text.find("-->", start);
        if (end == m_text.npos) break;
        from = end + 3;
    }
    m_text = std::move(kept);
}

std::string CXmlHelper::Fail() {
    m_error = NotFound;
    return {};
}

std::string CXmlHelper::FindFirst(const std::string& name) {
    m_element = withoutEnd(name);
    m_position = 0;
    m_hasPlain = true;
    return FindNext();
}

std::string CXmlHelper::FindNext() {
    size_t start = m_hasPlain ? m_text.find("<" + m_element + ">", m_position) : m_text.npos;
    m_hasPlain = start != m_text.npos;
    if (!m_hasPlain) start = m_text.find("<" + m_element + " ", m_position);
    size_t end = start == m_text.npos ? start : m_text.find('>', start);
    if (end == m_text.npos) return Fail();
    if (m_text[end - 1] != '/') {
        end = m_text.find("</" + m_element + ">", start);
        if (end == m_text.npos) return Fail();
        end = m_text.find('>', end);
    }
    m_position = end + 1;
    m_error = Found;
    return m_text.substr(start, m_position - start);
}

std::optional<std::string> CXmlHelper::FindAttribute(const std::string& name) {
    m_error = NotFound;
    const size_t found = m_text.find(name.substr(1), m_position);
    size_t start = found == m_text.npos ? found : m_text.find('=', found);
    if (start == m_text.npos) return std::nullopt;
    const bool isQuoted = m_text.compare(++start, 1, "\"") == 0;
    if (isQuoted) ++start;
    const size_t end = m_text.find_first_of(isQuoted ? "\"" : " \t\r\n>", start);
    if (isQuoted && end == m_text.npos) return std::nullopt;
    m_error = Found;
    return m_text.substr(start, end - start);
}

std::string CXmlHelper::GetAttribute(const std::string& name) {
    return FindAttribute(name).value_or("");
}

std::string CXmlHelper::GetText() {
    const size_t start = m_text.find('>', m_position), end = m_text.rfind('<');
    if (start == m_text.npos) return Fail();
    m_error = Found;
    return end == m_text.npos || end <= start ? "" : withoutEnd(m_text.substr(start + 1, end - start - 1));
}

std::string CXmlHelper::GetRootName() const {
    const size_t start = m_text.find('<'), end = m_text.find(' ', std::min(start, m_text.size()));
    return end == m_text.npos ? "" : withoutEnd(m_text.substr(start + 1, end - start - 1));
}

std::vector<std::string> CXmlHelper::GetNodeValues(const CXpathDescriptor& path, bool asXml) {
    const int depth = path.getDepth();
    const auto part = [&](int index) { return cordelapi::text::utf8(path.getPathpartAt(index)); };
    std::vector<std::string> found;
    const auto addAttribute = [&](std::string element, int index) {
        if (auto value = CXmlHelper(std::move(element)).FindAttribute(part(index)))
            found.push_back(std::move(*value));
    };

    std::string element = depth < 2 ? Fail() : FindFirst(part(0));
    for (int at = 1; !element.empty(); ++at) {
        const bool isLast = at == depth - 1;
        if (isLast && path.isLastOption()) {
            addAttribute(std::move(element), at);
            break;
        }
        CXmlHelper inside(std::move(element));
        element = inside.FindFirst(part(at));
        if (isLast || (at == depth - 2 && path.isLastOption())) {
            for (; !element.empty(); element = inside.FindNext()) {
                if (!isLast)
                    addAttribute(std::move(element), at + 1);
                else
                    found.push_back(asXml ? std::move(element) : CXmlHelper(std::move(element)).GetText());
            }
            break;
        }
        m_error = inside.m_error;
    }
    return found;
}

std::string CXmlHelper::GetNodeValue(const CXpathDescriptor& path, int index, bool asXml) {
    std::vector<std::string> values = GetNodeValues(path, asXml);
    return index >= 0 && size_t(index) < values.size() ? std::move(values[size_t(index)]) : Fail();
}
