/*
 * Copies files, makes and lists folders, and finds out what a path or an open file is. copyFile()
 * streams its source into a PendingFile, so the target changes only at commit(). Both forms of
 * fileFacts() go through factsOf(), and isSameFile() compares what they give before it falls back
 * on names. writerOf() weighs the answer to a short read lease by the kind of file system, since a
 * share may not know of all writers.
 */
#include "platform/Files.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>

namespace platform {

namespace fs = std::filesystem;

namespace {

// Holds a reference, so the PendingFile must live as long as the function that is returned.
auto into(PendingFile& file) {
    return [&file](ByteView piece) { return file.write(piece); };
}

mode_t modeOf(const Path& file, mode_t otherwise) {
    struct stat facts;
    return ::stat(file.c_str(), &facts) == 0 ? facts.st_mode & accessRights : otherwise;
}

// Folders may hold a hundred thousand files, which are looked at each second.
bool isHidden(const std::string& path) {
    // Without a '/' rfind() gives npos, and npos + 1 is 0, so the first character is looked at.
    return path[path.rfind('/') + 1] == '.';
}

}

bool copyFile(const Path& from, const Path& to, std::optional<mode_t> mode) {
    // A file copied onto itself only has to be readable. A link at `to` that leads to `from` is
    // still replaced by a real copy.
    if (isSameFile(from, to) && !fs::is_symlink(to)) return isReadable(from);
    PendingFile out(to, mode ? *mode : modeOf(from, folderMode));
    return readPieces(from, into(out)) && out.commit();
}

bool createExclusive(const Path& file) {
    return Descriptor(file.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0666) >= 0;
}

bool makeFolders(const Path& folder, mode_t mode) {
    const auto make = [&] { return ::mkdir(folder.c_str(), mode) == 0; };
    // For /a/b/c where only /a exists, mkdir fails with ENOENT, the inner call makes /a/b, and the
    // second make() succeeds. The tests of the path end the descent at the root, which is its own
    // parent.
    if (make() || (errno == ENOENT && folder.has_relative_path() && folder.has_parent_path() &&
                   makeFolders(folder.parent_path(), mode) && make()))
        return true;
    // Kept because is_directory() may change errno. A folder that was there already, or that
    // another process made meanwhile, counts as success.
    const int problem = errno;
    std::error_code error;
    return fs::is_directory(folder, error) || fail(problem == EEXIST ? ENOTDIR : problem);
}

FileSystem fileSystemOf(int openFile) {
    constexpr std::pair<uint32_t, FileSystem> numbers[] = {
        {0x517B, FileSystem::smb},      {0xFF534D42, FileSystem::smb}, {0xFE534D42, FileSystem::smb},
        {0x65735546, FileSystem::fuse}, {0x6969, FileSystem::nfs},     {0x4D44, FileSystem::fat},
        {0x2011BAB0, FileSystem::fat}};
    struct statfs facts;
    if (::fstatfs(openFile, &facts) == 0)
        for (const auto& [number, kind] : numbers)
            if (uint32_t(facts.f_type) == number) return kind;
    // Also the answer when the descriptor is invalid or fstatfs() fails.
    return FileSystem::local;
}

FileSystem fileSystemOf(const Path& file) {
    // O_PATH needs no right to read the file, and with O_NOFOLLOW a link is judged by where it
    // lies itself.
    return fileSystemOf(Descriptor(file.c_str(), O_PATH | O_NOFOLLOW));
}

// The descriptor must be open for reading only, as the kernel grants a read lease on no other.
Writer writerOf(int openFile) {
    // A lease that somebody breaks in this short moment is told by SIGIO, which would end the process.
    static const bool ignoresSigio = [] {
        struct sigaction now;
        // Only the default is replaced, so a handler that the program has set stays.
        if (::sigaction(SIGIO, nullptr, &now) == 0 && now.sa_handler == SIG_DFL) ::signal(SIGIO, SIG_IGN);
        return true;
    }();
    (void)ignoresSigio;
    // A read lease is refused with EAGAIN while the file is open for writing. Other errors tell nothing.
    const bool isGiven = ::fcntl(openFile, F_SETLEASE, F_RDLCK) == 0;
    if (!isGiven && errno != EAGAIN) return Writer::unknown;
    // Given back at once, or the next program that opens the file for writing would have to wait
    // for it.
    if (isGiven) ::fcntl(openFile, F_SETLEASE, F_UNLCK);
    switch (fileSystemOf(openFile)) {
        case FileSystem::smb:  // it depends on what the file server has handed over to us
            return Writer::unknown;
        case FileSystem::fuse:  // tells of writers on this machine only
            return isGiven ? Writer::unknown : Writer::some;
        case FileSystem::nfs:  // its server gives it when nobody writes, and may have other reasons not to
            return isGiven ? Writer::none : Writer::unknown;
        default:
            return isGiven ? Writer::none : Writer::some;
    }
}

bool isBusy(const Path& file) {
    const Descriptor in(file.c_str(), O_RDONLY | O_NONBLOCK);
    return in < 0 || writerOf(in) == Writer::some;
}

std::vector<Path> listFolder(const Path& folder, Listing kind, size_t limit,
                             const std::function<bool(const fs::directory_entry&)>& wanted) {
    // Comparing paths is slow.
    const auto isBefore = [](const Path& a, const Path& b) { return a.native() < b.native(); };
    std::vector<Path> found;  // with a limit a heap, whose front is the last of them
    std::error_code error;
    for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error)) {
        std::error_code gone;
        if (isHidden(at->path().native())) continue;
        const bool isFull = limit && found.size() == limit;
        // With limit 2 and the entries c, a, b, the heap holds c and a with c in front; b comes
        // before c and takes its place. Names behind the front are dropped here, before the
        // costlier look at their kind and the call of `wanted`.
        if (isFull && !isBefore(at->path(), found.front())) continue;
        // An entry that has vanished meanwhile fails this test and is left out, without ending the
        // listing.
        if (kind == Listing::files && !at->is_regular_file(gone)) continue;
        if (kind == Listing::folders && !at->is_directory(gone)) continue;
        if (wanted && !wanted(*at)) continue;
        if (isFull) {
            std::pop_heap(found.begin(), found.end(), isBefore);
            found.pop_back();
        }
        found.push_back(at->path());
        if (limit) std::push_heap(found.begin(), found.end(), isBefore);
    }
    std::sort(found.begin(), found.end(), isBefore);
    return found;
}

std::vector<Path> hiddenFiles(const Path& folder, std::string_view ending) {
    std::vector<Path> found;
    std::error_code error;
    for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error)) {
        const std::string name = at->path().filename();
        if (name.starts_with('.') && name.ends_with(ending)) found.push_back(at->path());
    }
    return found;
}

namespace {

std::optional<FileFacts> factsOf(int from, const char* name, int flags) {
    struct statx facts;
    if (::statx(from, name, flags, STATX_BASIC_STATS | STATX_BTIME, &facts) != 0) return std::nullopt;
    const auto nanoseconds = [](const statx_timestamp& time) {
        return time.tv_sec * 1'000'000'000 + time.tv_nsec;
    };
    const int64_t modified = facts.stx_mtime.tv_sec;
    // The major number goes into the upper half: major 8 and minor 1 become 0x800000001.
    return FileFacts{.device = uint64_t(facts.stx_dev_major) << 32 | facts.stx_dev_minor,
                     .inode = facts.stx_ino,
                     .mode = facts.stx_mode,
                     .owner = facts.stx_uid,
                     .group = facts.stx_gid,
                     .size = facts.stx_size,
                     .created = facts.stx_mask & STATX_BTIME ? facts.stx_btime.tv_sec : modified,
                     .modified = modified,
                     .modifiedNanoseconds = nanoseconds(facts.stx_mtime),
                     .changedNanoseconds = nanoseconds(facts.stx_ctime)};
}

}

std::optional<FileFacts> fileFacts(const Path& file) {
    return factsOf(AT_FDCWD, file.c_str(), 0);
}

std::optional<FileFacts> fileFacts(int openFile) {
    // The cache of a network share goes on showing old sizes while the file is held open.
    return factsOf(openFile, "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC);
}

bool isReadable(const Path& file) {
    return ::access(file.c_str(), R_OK) == 0;
}

bool isSameFile(const Path& a, const Path& b) {
    if (a == b) return true;
    const auto first = fileFacts(a), second = fileFacts(b);
    if (first && second) return first->isSameFile(*second);
    // One is there and the other isn't, so they differ. Two missing ones go on to the comparison
    // of names.
    if ((first || second) && errno == ENOENT) return false;
    // On a share that is away, only its name tells.
    const auto resolved = [](const Path& path) {
        std::error_code away;
        // Resolves links in the part of the path that exists and appends the rest, so targets that
        // are yet to be made can be compared.
        const Path real = fs::weakly_canonical(path, away);
        return normalPath(away ? path : real);
    };
    return resolved(a) == resolved(b);
}

std::string shortName(const std::string& name, size_t most) {
    constexpr size_t longestExtension = 20, longestCharacter = 4;
    if (name.size() <= most) return name;
    std::string extension = Path(name).extension();
    if (extension.size() > longestExtension) extension.clear();
    // `most` has to be 24 or more: up to 20 octets go to the extension, and the walk back below
    // takes up to 4.
    const size_t cut = most - extension.size();
    // In UTF-8 the later octets of a character begin with the bits 10. Other names are cut where it is.
    size_t start = cut;
    while ((name[start] & 0xC0) == 0x80 && cut - start < longestCharacter) --start;
    // With 195 letters a, then several ä and .pdf, cut is 196 and hits the second octet of the
    // first ä; start goes back to 195, and the result has 199 octets. Where the walk finds no
    // first octet of a longer character, the cut stays where it was.
    return name.substr(0, (name[start] & 0xC0) == 0xC0 ? start : cut) + extension;
}

bool openWithViewer(const Path& file) {
    std::string program = "xdg-open", name = file;
    char* const arguments[] = {program.data(), name.data(), nullptr};
    pid_t child = 0;
    int status = -1;
    // Waiting also reaps the child. Only a normal exit with 0 counts as success.
    return ::posix_spawnp(&child, program.c_str(), nullptr, nullptr, arguments, environ) == 0 &&
           ::waitpid(child, &status, 0) == child && status == 0;
}

}
