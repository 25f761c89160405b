#pragma once
// Who may use a file: owner, group, mode and access list. For another file that takes its place, or holds
// what it holds.

#include <memory>

#include "platform/Files.h"

struct __acl_ext;

namespace platform {

class Rights {
public:
    // With the access list that `file` has now.
    Rights(const FileFacts& facts, const Path& file = {});

    // Then the group's bits of the mode are the most that the list gives to anybody, not what the group has.
    bool hasList() const { return bool(list_); }
    // To make a file with in this folder: it opens it to nobody else, and is of use where it can't be
    // changed.
    mode_t firstMode(const Path& folder) const;
    // As far as we may give owner and group. False when mode or list weren't taken.
    bool giveTo(int openFile) const;

private:
    mode_t modeFor(uint32_t group) const;
    bool giveList(int openFile, const FileFacts& now) const;

    FileFacts facts_;
    std::shared_ptr<__acl_ext> list_;
};

std::optional<uint32_t> groupOfNewFiles(const Path& folder);

}
