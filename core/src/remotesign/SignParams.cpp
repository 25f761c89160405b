#include "core/src/remotesign/SignParams.h"

#include <unistd.h>

#include <cerrno>
#include <charconv>

#include "apiext/src/Text.h"
#include "platform/Files.h"

namespace text = cordelapi::text;

bool CSignParams::deleteParamFileExists(const wxString& document) {
    const platform::Path file = text::path(document + getFileExtension());
    if (!platform::fileFacts(file)) return true;
    return isParamFile(file) && (::unlink(file.c_str()) == 0 || errno == ENOENT);
}

bool CSignParams::isParamFile(const platform::Path& file) {
    return file.extension() == text::path(getFileExtension()) &&
           CSignParams().loadFromFile(text::fromPath(file.native()));
}

bool CSignParams::saveToFile(const wxString& file, bool oneLine) const {
    platform::PendingFile output(text::path(file));
    output.write(std::to_string(m_position) + (oneLine ? "|" : "\r\n") + std::to_string(m_contentSize) +
                 "\r\n");
    return output.commitNew();
}

bool CSignParams::loadFromFile(const wxString& file, bool oneLine) {
    constexpr size_t mostBytes = 100;  // two numbers
    const auto data = platform::readFile(text::path(file), mostBytes);
    if (!data) return false;
    std::string content(platform::textOf(*data));
    std::erase(content, '\r');
    if (content.ends_with('\n')) content.pop_back();
    // Takes a number and what must follow it.
    std::string_view rest = content;
    const auto take = [&rest](uint64_t& number, std::string_view end) {
        const auto [stop, error] = std::from_chars(rest.data(), rest.data() + rest.size(), number);
        rest.remove_prefix(stop - rest.data());
        if (error != std::errc() || !rest.starts_with(end)) return false;
        rest.remove_prefix(end.size());
        return true;
    };
    CSignParams read;
    const bool isRead = take(read.m_position, oneLine ? "|" : "\n") && take(read.m_contentSize, "");
    if (!isRead || !rest.empty()) return false;
    *this = read;
    return true;
}
