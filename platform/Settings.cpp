/*
 * Keeps settings in text files and parses the file anew on each read, so no values are cached
 * between calls. Reading looks up one key and name in the store that was parsed; writing changes
 * one value in the parsed store and writes the whole store back. One mutex covers the table of
 * replaced paths and the whole load, change and write sequence.
 */
#include "platform/Settings.h"

#include <cerrno>
#include <charconv>
#include <map>
#include <mutex>
#include <variant>
#include <vector>

#include "platform/Files.h"

namespace platform {

namespace {

using Value = std::variant<uint32_t, std::string>;
using Store = std::map<std::string, std::map<std::string, Value>, std::less<>>;  // key -> name -> value

std::mutex lock;
std::map<Hive, Path> files;

// Call it with `lock` held, since it looks into `files`. A path set by setHiveFile wins over the
// usual place.
Path fileOf(Hive hive) {
    if (auto at = files.find(hive); at != files.end()) return at->second;
    return hive == Hive::machine ? Path("/etc/quillmark/settings") : settingsHome() / "quillmark/settings";
}

std::string_view trim(std::string_view text) {
    size_t first = text.find_first_not_of(" \t\r");
    // For "  a b " first is 2 and the last is 4, which gives 3 characters. Blank text has no
    // first, and substr would throw on npos.
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of(" \t\r") - first + 1);
}

std::string inQuotes(std::string_view text) {
    std::string result = "\"";
    for (char c : text) {
        if (c == '"' || c == '\\') result += '\\';
        // load splits at line breaks before it looks at quotes, so a break inside a text would cut
        // the value in two.
        result += c == '\n' ? ' ' : c;
    }
    return result + '"';
}

// The text must begin with a quote. It ends at the next quote without a backslash before it; what
// follows that is ignored.
std::string unquoted(std::string_view text) {
    text.remove_prefix(1);
    std::string result;
    for (size_t i = 0; i < text.size() && text[i] != '"'; ++i) {
        if (text[i] == '\\' && i + 1 < text.size()) ++i;
        result += text[i];
    }
    return result;
}

Store load(const Path& file) {
    Store store;
    auto data = readFile(file);
    if (!data) return store;
    std::string_view rest = textOf(*data);
    std::string key;
    while (!rest.empty()) {
        size_t end = rest.find('\n');
        std::string_view line = trim(rest.substr(0, end));
        rest = end == rest.npos ? "" : rest.substr(end + 1);
        // This comes before the search for '=', so "[a=b]" is a key and not a value.
        if (line.starts_with('[') && line.ends_with(']')) {
            key = line.substr(1, line.size() - 2);
            continue;
        }
        size_t equals = line.find('=');
        if (equals == line.npos || line.starts_with('#')) continue;
        std::string name(trim(line.substr(0, equals)));
        std::string_view value = trim(line.substr(equals + 1));
        uint32_t number = 0;
        // The quote alone decides between text and number. Digits beyond 32 bits, such as
        // 4294967296, fail to parse, and the line is skipped.
        if (value.starts_with('"'))
            store[key][name] = unquoted(value);
        else if (std::from_chars(value.data(), value.data() + value.size(), number).ec == std::errc())
            store[key][name] = number;
    }
    return store;
}

std::optional<Value> read(Hive hive, std::string_view key, std::string_view name) {
    std::scoped_lock guard(lock);
    std::vector<Path> places{fileOf(hive)};
    // The second place is asked for each name by itself: a key found in the first file without
    // this name doesn't end the search.
    if (hive == Hive::machine) places.push_back(libraryFolder().parent_path() / "xml/settings");
    for (const Path& file : places) {
        Store store = load(file);
        auto group = store.find(key);
        if (group == store.end()) continue;
        auto value = group->second.find(std::string(name));
        if (value != group->second.end()) return value->second;
    }
    return std::nullopt;
}

bool write(std::string_view key, std::string_view name, Value value) {
    std::scoped_lock guard(lock);
    const Path file = fileOf(Hive::user);
    // What cannot be read must not be replaced by the one new value.
    if (!readFile(file) && errno != ENOENT) return false;
    Store store = load(file);
    store[std::string(key)][std::string(name)] = std::move(value);
    std::string text;
    // Both maps are sorted, so the same values give the same file in whatever order they were
    // written.
    for (const auto& [group, values] : store) {
        text += "[" + group + "]\n";
        for (const auto& [entry, content] : values) {
            const uint32_t* number = std::get_if<uint32_t>(&content);
            text +=
                entry + " = " + (number ? std::to_string(*number) : inQuotes(std::get<std::string>(content)));
            text += '\n';
        }
    }
    return makeFolders(file.parent_path(), 0700) && writeFile(file, bytesOf(text), 0600);
}

}

std::optional<uint8_t> readNumber(Hive hive, std::string_view key, std::string_view name) {
    auto value = read(hive, key, name);
    if (!value) return std::nullopt;
    if (const auto* number = std::get_if<uint32_t>(&*value)) return uint8_t(*number);
    const auto& text = std::get<std::string>(*value);
    // This is the character's code, not its digit: the text "1" gives 49.
    return text.empty() ? 0 : uint8_t(text[0]);
}

std::optional<std::string> readText(Hive hive, std::string_view key, std::string_view name) {
    auto value = read(hive, key, name);
    if (!value || !std::holds_alternative<std::string>(*value)) return std::nullopt;
    return std::get<std::string>(*value);
}

bool writeNumber(std::string_view key, std::string_view name, uint32_t value) {
    return write(key, name, value);
}

bool writeText(std::string_view key, std::string_view name, std::string_view value) {
    return write(key, name, std::string(value));
}

// Takes effect with the next read or write.
void setHiveFile(Hive hive, const std::filesystem::path& file) {
    std::scoped_lock guard(lock);
    files[hive] = file;
}

}
