#pragma once
// Documents in folders where others may write. Whoever may drop a document can replace it at any moment by a
// pipe, a device or a link to what only we may read. So it is opened once, looked at, and used as it was
// opened.

#include <chrono>
#include <map>
#include <string>

#include "platform/Algorithms.h"
#include "platform/Descriptor.h"
#include "platform/Files.h"
#include "platform/Rights.h"

namespace platform {

class SourceFile {
public:
    // True for a regular file below `root` that no link leads to; the root itself may be a link. Else errno
    // says why not: ELOOP for links, EINVAL for pipes, devices and folders, EPERM for what is the server's
    // own.
    SourceFile(const Path& root, const Path& file);
    explicit operator bool() const { return file_ >= 0; }

    // For those who open files by name: leads to this content, whatever stands under its own name by now.
    Path content() const { return pathOf(file_); }
    const Path& path() const { return path_; }  // as it was given
    const std::string& name() const { return name_; }
    const FileFacts& opened() const { return opened_; }  // as it was then
    std::optional<FileFacts> facts() const { return fileFacts(file_); }
    Rights rights() const { return {opened_, content()}; }
    // Of the content when this was first asked for: a large file isn't read anew for each who needs it. Empty
    // when it can't be read.
    const Bytes& digest(HashAlg algorithm) const;

    // Both fail with ESTALE when something else has taken its place; the first also when it was written to.
    bool remove() const;
    bool moveTo(const Path& target) const;  // replaces the target; works across file systems

    bool isRemovable() const;  // may we take it out of its folder?
    bool isOursAlone() const;  // nobody else may write to it
    Writer writer() const { return writerOf(file_); }

private:
    Path place() const { return pathOf(folder_) + "/" + name_; }
    bool isInPlace() const;
    bool isUnchangedAs(const std::string& name) const;  // which it has just been given

    Descriptor folder_, file_;
    Path path_;
    std::string name_;
    FileFacts opened_{};
    mutable std::map<HashAlg, Bytes> digests_;
};

// Tells files that are still being written from whole ones. Where the system doesn't say (a foreign owner, a
// network share), a file is busy until it has stayed the same before our eyes for `quiet`: its own times may
// come from another clock.
class BusyFiles {
public:
    explicit BusyFiles(std::chrono::seconds quiet) : quiet_(quiet) {}
    bool isBusy(const SourceFile& file);
    // Whether its time isn't over yet, as far as its name tells: on network shares that costs far less than
    // opening the file again and again.
    bool isKnownBusy(const Path& file) const;

private:
    using Clock = std::chrono::steady_clock;
    struct Sight {
        FileFacts facts;
        Clock::time_point since, last;
    };
    void forgetOld(Clock::time_point now);

    const std::chrono::seconds quiet_;
    std::map<Path, Sight> seen_;
    Clock::time_point tidied_{};
};

}
