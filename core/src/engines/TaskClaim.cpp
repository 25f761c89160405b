#include "core/src/engines/TaskClaim.h"

#include "core/src/vocabulary/Texts.h"

using platform::Path;

namespace {

// None that goes with other left-overs after some days: without it a server that comes back later would sign
// the document again.
constexpr std::string_view prefix = ".task-", ending = ".claim";

Path FileOf(const Path& folder, long long task) {
    return folder / (std::string(prefix) + std::to_string(task) + std::string(ending));
}

// Empty when there is no such file. Moving it doesn't change them.
std::string FactsOf(const Path& file) {
    const auto facts = platform::fileFacts(file);
    if (!facts) return {};
    return std::to_string(facts->inode) + " " + std::to_string(facts->size) + " " +
           std::to_string(facts->modifiedNanoseconds);
}

}

TaskClaim::TaskClaim(const Path& folder, long long task) : m_note(FileOf(folder, task)) {}

bool TaskClaim::Exists(const Path& folder, long long task) {
    return platform::fileFacts(FileOf(folder, task)).has_value();
}

std::vector<long long> TaskClaim::In(const Path& folder) {
    std::vector<long long> tasks;
    for (const Path& file : platform::hiddenFiles(folder, ending)) {
        const std::string name = file.filename();
        if (name.starts_with(prefix)) tasks.push_back(std::atoll(name.c_str() + prefix.size()));
    }
    return tasks;
}

bool TaskClaim::Announce(const Path& copy, const Path& target, const Path& document) {
    return m_note.write(FactsOf(copy) + "\n" + (target == document ? "" : FactsOf(document)) + "\n" +
                        target.filename().native());
}

bool TaskClaim::HasSigned(const Path& document) const {
    if (!m_note.found()) return false;
    std::string_view name = *m_note.found();
    const std::string_view copy = TakeLine(name), source = TakeLine(name);
    return !copy.empty() && copy == FactsOf(document.parent_path() / name) &&
           (source.empty() || source == FactsOf(document));
}
