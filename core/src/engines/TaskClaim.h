#pragma once

#include <vector>

#include "platform/Files.h"

// Says that this server works on a task: a hidden file beside the document, locked while the process lives.
// By it others tell a task in work from one whose server was killed. A second name for the signed copy then
// tells whether it has reached its place.
class TaskClaim {
public:
    TaskClaim() = default;
    TaskClaim(const platform::Path& folder, long long task);  // without End() it counts as abandoned

    static bool Exists(const platform::Path& folder, long long task);
    // The tasks that have a signed copy in this folder, as far as their rows may not tell.
    static std::vector<long long> SignedIn(const platform::Path& folder);
    explicit operator bool() const { return m_ours; }  // false: another server is at work

    // Before the signed copy takes the place of the document.
    bool Announce(const platform::Path& copy);
    // Whether it did, for an earlier owner.
    bool HasSigned(const platform::Path& document) const;

    // The task turned out not to be ours. What a killed server has left is still needed: by it the next owner
    // learns whether the document is signed.
    void GiveBack();
    // The row of the task says what became of it.
    void End();

private:
    platform::Path m_file, m_signed;
    platform::Descriptor m_lock;
    bool m_ours = false, m_isNew = false;
};
