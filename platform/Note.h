#pragma once
// The server's own notes in folders where others may write, too: what it has in hand, for the next one that
// looks there after a kill. Owner, mode and place of a file prove nothing in such folders. So notes are
// sealed with a key that only this installation has, and what isn't sealed doesn't count: it is told once on
// the console and left where it lies.
//
// The key is notes.key in the server's settings home, or in its certificate store where its user has no home;
// made when it is first needed. Servers that share folders need the same one.

#include <optional>
#include <string>
#include <string_view>

#include "platform/Files.h"

namespace platform {

// Replaces the file, which only we may read. A note counts under its name only, in whatever folder: what must
// not be carried elsewhere belongs into its content.
bool writeNote(const Path& file, std::string_view content, uint32_t done = 0);
// Nothing when there is none (ENOENT), when it isn't ours (EPERM), or when nobody can tell now (other errors;
// ENOKEY also says that none can be written).
std::optional<std::string> readNote(const Path& file, size_t limit = 256 << 20, uint32_t* done = nullptr);
// How much of what the note announces has been done: one number, rewritten in place, so it may be told of
// each document.
bool writeProgress(const Path& file, uint32_t done);

// A file that only we can open, so that nobody else can hold a lock on it; made when it is missing. One that
// somebody has put there under this name is replaced.
struct OwnFile {
    Descriptor opened = Descriptor();  // for reading and writing
    bool isNew = false;
};
OwnFile openOwnFile(const Path& file);

// A note that also says that its server is at work: nobody else gets it until this object has gone. It is
// rewritten in place, which costs next to nothing, so it is for what a power failure makes void.
class HeldNote {
public:
    HeldNote() = default;
    explicit HeldNote(Path file);
    explicit operator bool() const { return isOurs_; }  // false: another server holds it

    bool isNew() const { return isNew_; }  // else a server was killed, or goes on without it
    // What its last holder has written, if it is sealed.
    const std::optional<std::string>& found() const { return found_; }
    uint32_t foundProgress() const { return foundProgress_; }
    bool write(std::string_view content, uint32_t done = 0);  // after a failure there is none
    bool writeProgress(uint32_t done);                        // as above

    void giveBack();  // it turned out not to be ours: what a killed server has left is still needed
    void end();       // there is nothing more to say

private:
    Path file_;
    Descriptor held_;
    std::optional<std::string> found_;
    uint32_t foundProgress_ = 0;
    bool isOurs_ = false, isNew_ = false;
};

}
