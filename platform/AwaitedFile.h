#pragma once
// A file that somebody is going to write under a hidden name of its own, in a folder where others may
// exchange names at any moment. Whoever writes it, it gets its rights while it is written, not by its name
// later, and is known again when it is to take its place. Needs no descriptor: documents may wait by the
// thousand.

#include <functional>
#include <optional>
#include <string>

#include "platform/Rights.h"

namespace platform {

class AwaitedFile {
public:
    // Without rights it gets those that new files of its writer get.
    explicit AwaitedFile(const Path& file, std::optional<Rights> rights = {});
    ~AwaitedFile();
    AwaitedFile(const AwaitedFile&) = delete;
    AwaitedFile& operator=(const AwaitedFile&) = delete;

    bool isReplaced(const Path& file) const;  // what stands there now is another one
    // As moveFile(), but fails with EEXIST when another one has taken its place, before or in this moment.
    bool move(const Path& from, const Path& to) const;

    // For those who write: `use` gets the one that is awaited there, if any.
    static void find(const Path& file, const std::function<void(AwaitedFile&)>& use);
    const std::optional<Rights>& rights() const { return rights_; }
    void setWritten(const std::optional<FileFacts>& facts) { written_ = facts; }

private:
    const std::string name_;
    const std::optional<Rights> rights_;
    std::optional<FileFacts> written_;
};

}
