#pragma once

#include "platform/Files.h"

// Says that this server works on a task: a hidden file in the spool folder, locked while the process lives.
// By it others tell a task in work from one whose server was killed, and whether its document was signed
// already.
class TaskClaim {
public:
    TaskClaim() = default;
    TaskClaim(const platform::Path& folder, long long task);
    TaskClaim(TaskClaim&& other) noexcept { *this = std::move(other); }
    TaskClaim& operator=(TaskClaim&& other) noexcept;
    ~TaskClaim();  // without End() the task counts as abandoned

    static bool Exists(const platform::Path& folder, long long task);
    explicit operator bool() const { return m_ours; }  // false: another server is at work

    // Before a signed copy takes its place in the folder.
    bool Announce(const platform::Path& copy, const platform::Path& target);
    // Whether an earlier owner has got as far as that.
    bool HasSignedDocument() const;

    // The row of the task says what became of it.
    void End();

private:
    platform::Path m_file;
    int m_fd = -1;
    bool m_ours = false;
};
