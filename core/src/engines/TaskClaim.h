#pragma once

#include <vector>

#include "platform/Note.h"

// Says that this server works on a task: a note beside the document, which others can't hold while the
// process lives. By it they tell a task in work from one whose server was killed, and whether the signed copy
// of that one has reached its place.
class TaskClaim {
public:
    TaskClaim() = default;
    TaskClaim(const platform::Path& folder, long long task);  // without End() it counts as abandoned

    static bool Exists(const platform::Path& folder, long long task);
    static std::vector<long long> In(const platform::Path& folder);  // all tasks that have one
    explicit operator bool() const { return bool(m_note); }          // false: another server is at work

    // Before the signed copy takes its place: that of the document, or one beside it.
    bool Announce(const platform::Path& copy, const platform::Path& target, const platform::Path& document);
    // Whether it did, for an earlier owner, and the document is still the same.
    bool HasSigned(const platform::Path& document) const;

    // The task turned out not to be ours. What a killed server has left is still needed.
    void GiveBack() { m_note.giveBack(); }
    // The row of the task says what became of it.
    void End() { m_note.end(); }

private:
    platform::HeldNote m_note;
};
