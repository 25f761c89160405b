#pragma once
// Files such that a document is never lost: what stands under a final name is whole, old or new.
// Functions that return bool leave the reason of a failure in errno.

#include <sys/types.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "platform/Bytes.h"
#include "platform/Descriptor.h"

namespace platform {

using Path = std::filesystem::path;
struct FileFacts;
class Rights;

// Regular files only: a pipe or a device may have no end. Fails with EFBIG above the limit.
std::optional<Bytes> readFile(const Path& file, size_t limit = SIZE_MAX);
// Hands over a regular file piece by piece, until `take` answers false.
bool readPieces(const Path& file, const std::function<bool(ByteView)>& take);
// A regular file that is read where it is asked for, so its size takes no memory. Without size when it can't
// be opened.
class RandomAccessFile {
public:
    RandomAccessFile() = default;
    explicit RandomAccessFile(const Path& file);

    uint64_t size() const { return size_; }  // when it was opened
    // False when the file doesn't have all these bytes, or no longer.
    bool read(uint64_t offset, std::span<uint8_t> to) const;

private:
    Descriptor file_;
    uint64_t size_ = 0;
};

// How many bytes two files have in common from their beginning. Costs no memory in step with them.
uint64_t commonStart(const Path& a, const Path& b);

// In place of a mode: the access rights that the folder gives to new files.
inline constexpr mode_t folderMode = mode_t(-1);
// What a file may take over of another one's mode. With the set-user-ID bit of a file that somebody handed
// in, our copy of it would run with our rights.
inline constexpr mode_t accessRights = 0777;

// Written beside the target, synced and renamed over it. Without a mode it gets the access rights of the
// file that it replaces, as far as we may.
bool writeFile(const Path& file, ByteView data, std::optional<mode_t> mode = {});

// The same for output that is produced piece by piece. Without commit() nothing remains, even of a process
// that is killed.
class PendingFile {
public:
    explicit PendingFile(Path target, std::optional<mode_t> mode = {});
    ~PendingFile();
    PendingFile(const PendingFile&) = delete;
    PendingFile& operator=(const PendingFile&) = delete;

    bool write(ByteView data);  // after one failure all later calls fail too
    bool write(std::string_view text) { return write(bytesOf(text)); }
    bool commit();
    bool commitNew();  // fails with EEXIST when the target exists by now

private:
    void keepRights();
    void take(const Rights& rights);
    bool flush();
    bool writeNow(ByteView data);
    std::string hiddenName() const;
    bool linkAs(const Path& name);
    bool nameIt();
    bool makeSafe();
    bool close();

    Path target_, part_;  // the second is empty while the file has no name
    bool keepsRights_;
    Bytes waiting_;  // small pieces are written together
    int fd_ = -1;
    int error_ = 0;
};

// While one lives, what its thread writes and moves is whole under its name at once, but safe from a power
// failure only after sync(): one call for many files, where each of them would cost several. Sources are
// deleted after that. The system tells a failure once, and it may concern each file since the last success:
// so all later calls fail, too, until settle().
class SyncTogether {
public:
    SyncTogether();
    ~SyncTogether();  // syncs what is left
    SyncTogether(const SyncTogether&) = delete;
    SyncTogether& operator=(const SyncTogether&) = delete;
    bool sync();

    // For the functions below: on the thread's own object, if it has one.
    static bool takesOver(const Path& folder);
    static bool syncNow();
    // For whoever then decides about all files that were written: after a failure what follows counts anew.
    static bool settle();

private:
    std::map<dev_t, int> fileSystems_;  // an open folder on each
    int error_ = 0;                     // of the first failure
    SyncTogether* outer_;
    friend bool syncFolder(const Path&);
};

// Replaces `to`, which is whole at any time. Without a mode it gets that of `from`.
bool copyFile(const Path& from, const Path& to, std::optional<mode_t> mode = {});
// Within one file system, else they fail with EXDEV. The first replaces `to`, which on SMB has its hidden
// name for a moment.
bool moveFile(const Path& from, const Path& to);
bool moveNoReplace(const Path& from, const Path& to);  // fails with EEXIST when `to` exists

// The name of a file while it is being deleted or replaced. Whoever knows that it is done with removes it by
// that.
Path hiddenName(const Path& file, uint64_t inode);
bool isHiddenName(const Path& file, const Path& hidden);
// From there; `file` may be that name itself. Where its own is taken again, it becomes "name-INODE.pdf".
bool putBack(const Path& file, uint64_t inode);
// What was hidden when a server was killed: all of a folder in which no other works, or those that are still
// wanted, as they were before, or one file.
bool putBackHidden(const Path& folder, const std::function<bool(const FileFacts&)>& isWanted = {});
void putBackIfMissing(const Path& file);

bool createExclusive(const Path& file);  // an empty file that nobody else has made; for markers
// With all its parents; those that exist keep their rights.
bool makeFolders(const Path& folder, mode_t mode = 0777);
// Makes what has got a new name in the folder durable. That can't be taken back, so whoever moved it is not
// told of a failure: it would be done a second time. Where files are synced together, all count as unsafe
// then.
bool syncFolder(const Path& folder);

// Others may write on network shares without this machine's knowledge; the last three also give a file
// another inode number now and then.
enum class FileSystem { local, nfs, smb, fuse, fat };
FileSystem fileSystemOf(int openFile);
FileSystem fileSystemOf(const Path& file);

// Whether another program has a file open for writing. The system doesn't tell for files of other owners and
// seldom on network shares; BusyFiles in SourceFile.h then finds out.
enum class Writer { none, some, unknown };
Writer writerOf(int openFile);
bool isBusy(const Path& file);  // some writer; also when it is missing or may not be read

enum class Listing { files, folders, all };  // a link counts as what it leads to
// Sorted by name, without hidden entries: the first `limit` that `wanted` accepts (0: all). It isn't asked
// about others that come behind them.
std::vector<Path> listFolder(const Path& folder, Listing kind, size_t limit = 0,
                             const std::function<bool(const std::filesystem::directory_entry&)>& wanted = {});
// Hidden entries whose names end like this, unsorted: our own notes in a folder that others use, too.
std::vector<Path> hiddenFiles(const Path& folder, std::string_view ending);

struct FileFacts {
    uint64_t device, inode;  // together they tell one file from another
    uint32_t mode;           // kind and access rights, as in stat
    uint32_t owner, group;
    uint64_t size;
    int64_t created, modified;    // seconds since 1970; `created` is `modified` where no birth time is kept
    int64_t modifiedNanoseconds;  // the whole time in nanoseconds
    int64_t changedNanoseconds;   // of content or facts; unlike the others it can't be set back

    bool isSameFile(const FileFacts& other) const { return device == other.device && inode == other.inode; }
    // Nor written to meanwhile, nor replaced by another one.
    bool isSameContent(const FileFacts& other) const {
        return isSameFile(other) && modifiedNanoseconds == other.modifiedNanoseconds && size == other.size;
    }
    bool operator==(const FileFacts&) const = default;  // the same: what was read from the file still holds
};
std::optional<FileFacts> fileFacts(const Path& file);
std::optional<FileFacts> fileFacts(int openFile);
bool isReadable(const Path& file);
bool isSameFile(const Path& a, const Path& b);  // also for targets that do not exist yet

// A file name of at most so many octets, cut between two characters, with its extension. The usual length
// leaves room for what hidden names add: file systems take 255 octets, or as many UTF-16 units, which are
// never more.
std::string shortName(const std::string& name, size_t most = 200);

// '/' and '\' both separate folders in what peers and settings hand in; we write '/'.
std::string joinPath(std::string_view folder, std::string_view name);
// Without "." and "..", and without a separator at its end, as pathBelow answers: whoever compares that with
// his folder needs it, too. Where a link stands before "..", it is another place.
Path normalPath(const Path& path);
// For names that peers and index files bring: relative to the folder, or a whole path that begins with '/'.
// Nothing unless it lies strictly below the folder, also when links are followed. It need not exist.
std::optional<Path> pathBelow(const Path& folder, std::string_view name);
// The same for what must lie in the folder itself.
std::optional<Path> pathDirectlyIn(const Path& folder, std::string_view name);
// By names only, component by component: "/in2" isn't below "/in".
bool isBelow(const Path& folder, const Path& path);
size_t lastSeparator(std::string_view path);  // npos when there is none
std::string withSlashes(std::string_view path);

Path programFolder();
Path libraryFolder();      // of this library and its sisters
Path settingsHome();       // $APPDATA, $XDG_CONFIG_HOME or ~/.config
Path dataHome();           // $XDG_DATA_HOME or ~/.local/share
Path privateTempFolder();  // ours alone (0700, no link); empty when that can't be had

// Opens a file with the desktop's viewer, without a shell. Returns when the viewer has taken the file over,
// or has ended.
bool openWithViewer(const Path& file);

}
