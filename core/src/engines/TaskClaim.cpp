#include "core/src/engines/TaskClaim.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

using platform::Path;

namespace {

// Of these two, the first goes with the other left-overs of its ending when nobody has needed it for days.
// The second stays: without it a server that comes back later would sign the document again.
constexpr std::string_view prefix = ".task-";
constexpr const char *inWork = ".processing", *isSigned = ".signed";

Path FileOf(const Path& folder, long long task, const char* ending) {
    return folder / (std::string(prefix) + std::to_string(task) + ending);
}

bool WasDeleted(int fd) {
    struct stat facts;
    return ::fstat(fd, &facts) == 0 && facts.st_nlink == 0;
}

}

TaskClaim::TaskClaim(const Path& folder, long long task)
    : m_file(FileOf(folder, task, inWork)), m_signed(FileOf(folder, task, isSigned)) {
    constexpr int flags = O_RDWR | O_CREAT | O_NOFOLLOW | O_NONBLOCK;
    for (;;) {
        m_lock = platform::Descriptor(m_file.c_str(), flags | O_EXCL, 0666);
        m_isNew = m_lock >= 0;
        if (!m_isNew) m_lock = platform::Descriptor(m_file.c_str(), flags, 0666);
        if (m_lock < 0) {
            // Where nothing can be written, signing will say so. Too many open files are no task's fault.
            m_ours = errno != EMFILE && errno != ENFILE && !platform::fileFacts(m_file);
            return;
        }
        if (::flock(m_lock, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) return;
        if (WasDeleted(m_lock)) continue;  // by its last owner, just now
        m_ours = true;
        return;
    }
}

bool TaskClaim::Exists(const Path& folder, long long task) {
    return platform::fileFacts(FileOf(folder, task, inWork)).has_value();
}

std::vector<long long> TaskClaim::SignedIn(const Path& folder) {
    std::vector<long long> tasks;
    for (const Path& file : platform::hiddenFiles(folder, isSigned)) {
        const std::string name = file.filename();
        if (name.starts_with(prefix)) tasks.push_back(std::atoll(name.c_str() + prefix.size()));
    }
    return tasks;
}

bool TaskClaim::Announce(const Path& copy) {
    ::unlink(m_signed.c_str());
    return ::link(copy.c_str(), m_signed.c_str()) == 0;
}

bool TaskClaim::HasSigned(const Path& document) const {
    return platform::fileFacts(m_signed) && platform::isSameFile(m_signed, document);
}

void TaskClaim::GiveBack() {
    if (m_isNew) ::unlink(m_file.c_str());
    m_ours = false;
}

void TaskClaim::End() {
    ::unlink(m_signed.c_str());
    ::unlink(m_file.c_str());
    m_ours = false;
}
