#include "core/src/engines/TaskClaim.h"

#include "core/src/filing/NoteFields.h"

using platform::Path;

namespace {

// None that goes with other left-overs after some days: without it a server that comes back later would sign
// the document again.
constexpr std::string_view prefix = ".task-", ending = ".claim";

Path FileOf(const Path& folder, long long task) {
    return folder / (std::string(prefix) + std::to_string(task) + std::string(ending));
}

// Moving it doesn't change that.
bool IsSame(const Path& file, platform::FileFacts noted) {
    const auto now = platform::fileFacts(file);
    if (now) noted.device = now->device;
    return now && now->isSameContent(noted);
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
    const auto signedCopy = platform::fileFacts(copy), source = platform::fileFacts(document);
    if (!signedCopy || !source) return false;
    NoteWriter note;
    note.add(std::string_view(target.filename().native()));
    note.add(*signedCopy);
    note.add(target == document ? *signedCopy : *source);
    return m_note.write(note.text());
}

bool TaskClaim::HasSigned(const Path& document) const {
    // Other servers may be older, and their notes of another form.
    if (!m_note.found() || !m_note.found()->ends_with('\0')) return false;
    NoteReader note(*m_note.found());
    const Path target = document.parent_path() / note.field();
    const platform::FileFacts signedCopy = note.facts(), source = note.facts();
    return IsSame(target, signedCopy) && IsSame(document, source);
}
