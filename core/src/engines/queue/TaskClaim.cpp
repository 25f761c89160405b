#include "core/src/engines/queue/TaskClaim.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

using platform::Path;

namespace {

// Those that nobody needs any more go with the other left-overs of this ending.
Path FileOf(const Path& folder, long long task) {
    return folder / (".task-" + std::to_string(task) + ".processing");
}

bool WasDeleted(int fd) {
    struct stat facts;
    return ::fstat(fd, &facts) == 0 && facts.st_nlink == 0;
}

// The same after the file was renamed.
std::string IdentityOf(const Path& file) {
    const auto facts = platform::fileFacts(file);
    if (!facts) return {};
    return std::to_string(facts->inode) + " " + std::to_string(facts->size) + " " +
           std::to_string(facts->modifiedNanoseconds);
}

}

TaskClaim::TaskClaim(const Path& folder, long long task) : m_file(FileOf(folder, task)) {
    do {
        if (m_fd >= 0) ::close(m_fd);
        m_fd = ::open(m_file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK, 0666);
        // Where nothing can be written, signing will say so.
        m_ours = m_fd < 0 ? !platform::fileFacts(m_file)
                          : ::flock(m_fd, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
    } while (m_ours && m_fd >= 0 && WasDeleted(m_fd));  // by its last owner, just now
}

TaskClaim& TaskClaim::operator=(TaskClaim&& other) noexcept {
    std::swap(m_file, other.m_file);
    std::swap(m_fd, other.m_fd);
    std::swap(m_ours, other.m_ours);
    return *this;
}

TaskClaim::~TaskClaim() {
    if (m_fd >= 0) ::close(m_fd);
}

bool TaskClaim::Exists(const Path& folder, long long task) {
    return platform::fileFacts(FileOf(folder, task)).has_value();
}

bool TaskClaim::Announce(const Path& copy, const Path& target) {
    const std::string text = target.filename().native() + "\n" + IdentityOf(copy);
    return m_fd >= 0 && ::ftruncate(m_fd, 0) == 0 &&
           ::pwrite(m_fd, text.data(), text.size(), 0) == ssize_t(text.size());
}

bool TaskClaim::HasSignedDocument() const {
    char content[512];
    const ssize_t size = m_fd < 0 ? 0 : ::pread(m_fd, content, sizeof content, 0);
    if (size <= 0) return false;
    const std::string text(content, size_t(size));
    const size_t end = text.rfind('\n');
    if (end == text.npos) return false;
    const auto target = platform::pathDirectlyIn(m_file.parent_path(), text.substr(0, end));
    return target && IdentityOf(*target) == text.substr(end + 1);
}

void TaskClaim::End() {
    if (m_fd >= 0) ::unlink(m_file.c_str());
    m_ours = false;
}
