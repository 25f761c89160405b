/*
 * Puts an HMAC-SHA256 over a file's name and content in front of the content, and behind it a
 * progress number with a seal of its own. sealed composes this text and unsealed takes it apart;
 * writeNote, readNote and HeldNote go through them, while rewriteProgress changes only the tail.
 * The key is found or made once and then shared by the whole process. A HeldNote locks its file on
 * construction, offers what it found, is rewritten in place, and is finished by end or giveBack;
 * without these the note stays for the next holder. Failures are told through errno.
 */
#include "platform/Note.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <set>
#include <tuple>
#include <utility>

#include "platform/Certificates.h"
#include "platform/Log.h"

namespace platform {

namespace {

const Logger logger("Quillmark.Note");

constexpr std::string_view mark = "sealed note ";
constexpr size_t shortestKey = 32;
// SHA-256 gives 32 bytes, so 64 hex digits; 8 of them hold any uint32_t. As both lengths are
// fixed, progress can be overwritten without moving anything.
constexpr size_t sealSize = 64, digitsOfNumber = 8;

// Trouble of the machine or a share, which says nothing about the file.
bool isPassing(int error) {
    return error == EMFILE || error == ENFILE || error == ENOMEM || error == EIO || error == ESTALE;
}

std::string inHex(ByteView bytes) {
    static constexpr char digits[] = "0123456789abcdef";
    std::string text;
    for (const uint8_t byte : bytes) (text += digits[byte >> 4]) += digits[byte & 15];
    return text;
}

std::string readKey(const Path& file) {
    const auto data = readFile(file, 4096);
    std::string key(data ? textOf(*data) : std::string_view());
    while (key.ends_with('\n') || key.ends_with('\r')) key.pop_back();
    if (const auto facts = fileFacts(file); data && facts && (facts->mode & 077) != 0)
        logger.warn("others may read the key of the server's own notes: chmod 600 ", file.native());
    if (key.size() >= shortestKey) return key;
    // Only for a key that was read but is too short. The error of a missing file has to stay
    // ENOENT, as installationKey makes a new key on that alone.
    if (data) errno = EINVAL;
    return {};
}

// Several servers may start at once: the first one's key counts.
std::string makeKey(const Path& file) {
    uint8_t random[32];
    if (::RAND_bytes(random, sizeof random) != 1 || !makeFolders(file.parent_path(), 0700)) return {};
    PendingFile out(file, 0600);
    if (out.write(inHex(random) + "\n") && !out.commitNew() && errno != EEXIST) return {};
    // Read back, not taken from random, so that the one who came second uses the key that is in
    // the file.
    return readKey(file);
}

const std::string& installationKey() {
    static std::mutex mutex;
    static std::string key;
    static int told = 0;
    const std::lock_guard lock(mutex);
    if (!key.empty()) return key;
    // Users that only run services may have no home.
    int problem = 0;
    Path file;
    for (const Path& folder : {settingsHome() / "quillmark", storeRoot()}) {
        file = folder / "notes.key";
        key = readKey(file);
        if (key.empty() && errno == ENOENT) key = makeKey(file);
        problem = key.empty() ? errno : 0;
        // The second folder gets its turn only if the first has no key file and can't get one. A
        // file that is there but unreadable ends the search: a second key would make all notes
        // sealed with the first one foreign.
        if (!problem || isPassing(problem) || fileFacts(file)) break;  // it counts as soon as it can be read
    }
    if (problem != std::exchange(told, problem) && problem != 0)
        logger.error("no key for the server's own notes in ", file.native(), ": ", std::strerror(problem));
    return key;
}

// Over the name, too; empty without a key.
std::string sealOf(const Path& file, std::string_view content) {
    const std::string& key = installationKey();
    if (key.empty()) return {};
    // A file name can't contain a zero byte, so this keeps name and content apart: "ab" with "c"
    // and "a" with "bc" give different seals.
    const std::string text = file.filename().native() + '\0' + std::string(content);
    uint8_t code[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    if (!::HMAC(::EVP_sha256(), key.data(), int(key.size()), bytesOf(text).data(), text.size(), code, &size))
        return {};
    return inHex({code, size});
}

// How far the work that a note speaks of has come: a number of fixed length with a seal that holds for this
// note only.
std::string progressLine(const Path& file, std::string_view seal, uint32_t done) {
    char number[digitsOfNumber + 1];
    std::snprintf(number, sizeof number, "%08x", done);
    // The note's own seal goes into this one, so a line taken from a note with other content
    // doesn't fit. For 5 it is 00000005 and 64 digits, 72 characters.
    return number + sealOf(file, std::string(seal) + number);
}

// "sealed note SEAL LENGTH", the content, the progress, and perhaps the rest of a longer note that stood
// there before.
std::string sealed(const Path& file, std::string_view content, uint32_t done) {
    const std::string seal = sealOf(file, content);
    if (seal.empty()) return {};
    return std::string(mark) + seal + " " + std::to_string(content.size()) + "\n" + std::string(content) +
           progressLine(file, seal, done);
}

struct Unsealed {
    std::string content;
    uint32_t done = 0;
};

std::optional<Unsealed> unsealed(const Path& file, std::string_view text) {
    if (!text.starts_with(mark)) return std::nullopt;
    text.remove_prefix(mark.size());
    const std::string_view head = text.substr(0, text.find('\n'));
    const size_t blank = head.find(' ');
    if (blank == head.npos || head.size() == text.size()) return std::nullopt;
    size_t size = 0;
    const auto [end, error] = std::from_chars(head.data() + blank + 1, head.data() + head.size(), size);
    const std::string_view content = text.substr(head.size() + 1);
    if (error != std::errc() || size > content.size()) return std::nullopt;
    const std::string seal = sealOf(file, content.substr(0, size));
    // CRYPTO_memcmp takes equally long wherever the difference is, so time tells nothing about the
    // right digits. It reads as many bytes from both sides, hence the sizes are compared first.
    if (seal.empty() || seal.size() != blank || ::CRYPTO_memcmp(seal.data(), head.data(), blank) != 0)
        return std::nullopt;
    Unsealed note{std::string(content.substr(0, size))};
    const std::string_view line = content.substr(size, digitsOfNumber + sealSize);
    uint32_t done = 0;
    std::from_chars(line.data(), line.data() + std::min(line.size(), digitsOfNumber), done, 16);
    // A torn or missing line leaves done at 0 and the note still counts: work begins again rather
    // than skip something.
    if (line == progressLine(file, seal, done)) note.done = done;
    return note;
}

// Of a note that is in the file by now.
bool rewriteProgress(int openFile, const Path& file, uint32_t done) {
    // Room for the longest first line: 12 + 64 characters, a blank, up to 20 digits and the line
    // break make 98 of these 100. The content isn't read, so a large note costs no more.
    char text[mark.size() + sealSize + 24];
    const ssize_t size = ::pread(openFile, text, sizeof text, 0);
    const std::string_view start(text, size_t(std::max<ssize_t>(size, 0)));
    const size_t head = start.find('\n');
    if (!start.starts_with(mark) || head == start.npos || head <= mark.size() + sealSize) return fail(EPERM);
    off_t length = 0;
    std::from_chars(text + mark.size() + sealSize + 1, text + head, length);
    const std::string line = progressLine(file, start.substr(mark.size(), sealSize), done);
    // With 3 bytes of content the line break is at 78, the content at 79 to 81 and the progress at
    // 82, which is 78 + 1 + 3.
    return ::pwrite(openFile, line.data(), line.size(), off_t(head) + 1 + length) == ssize_t(line.size());
}

bool isOursAlone(int openFile) {
    struct stat facts;
    // Asked of the descriptor, so the answer holds for what is open even if the name changes
    // hands. Exactly one link: with a second name others could reach it from elsewhere, with none
    // it has been deleted.
    return ::fstat(openFile, &facts) == 0 && S_ISREG(facts.st_mode) && facts.st_uid == ::geteuid() &&
           (facts.st_mode & 07777) == 0600 && facts.st_nlink == 1;
}

// Files that are no notes of ours. They are told once, and not read again: somebody could leave many large
// ones.
class ForeignFiles {
public:
    bool contains(const Path& file, const FileFacts& facts) {
        const std::lock_guard lock(mutex_);
        return known_.contains(keyOf(file, facts));
    }
    bool add(const Path& file, const FileFacts& facts) {  // false when it is known
        const std::lock_guard lock(mutex_);
        if (known_.size() > 10'000) known_.clear();
        return known_.insert(keyOf(file, facts)).second;
    }

private:
    using Key = std::tuple<std::string, uint64_t, uint64_t, int64_t>;
    static Key keyOf(const Path& file, const FileFacts& facts) {
        // Size and time of change are part of it, so a file that is rewritten gets judged anew.
        return {file.filename(), facts.inode, facts.size, facts.changedNanoseconds};
    }

    std::mutex mutex_;
    std::set<Key> known_;
} foreignFiles;

void tellOfForeign(const Path& file, const FileFacts& facts) {
    if (!foreignFiles.add(file, facts)) return;
    std::error_code unknown;
    const Path folder = std::filesystem::canonical(file.parent_path(), unknown);
    logger.warn((unknown ? file : folder / file.filename()).native(),
                " isn't a note of this installation and doesn't count");
}

std::string contentOf(const Path& opened, size_t limit) {
    const auto data = readFile(opened, limit);
    return std::string(data ? textOf(*data) : std::string_view());
}

}

bool writeNote(const Path& file, std::string_view content, uint32_t done) {
    const std::string note = sealed(file, content, done);
    if (note.empty()) return fail(ENOKEY);
    return writeFile(file, bytesOf(note), 0600) ||
           // Some network shares refuse access rights.
           (errno == EPERM && writeFile(file, bytesOf(note), folderMode));
}

std::optional<std::string> readNote(const Path& file, size_t limit, uint32_t* done) {
    // Asked first: without a key every note would look foreign and be told as such.
    if (installationKey().empty()) {
        errno = ENOKEY;
        return std::nullopt;
    }
    // O_NOFOLLOW refuses a link under this name, O_NONBLOCK keeps a pipe from holding up the open.
    const Descriptor opened(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    if (opened < 0 && (errno == ENOENT || isPassing(errno))) return std::nullopt;
    const FileFacts facts = (opened < 0 ? fileFacts(file) : fileFacts(opened)).value_or(FileFacts{});
    if (opened >= 0 && !foreignFiles.contains(file, facts)) {
        const auto data = readFile(pathOf(opened), limit);
        if (!data && isPassing(errno)) return std::nullopt;
        if (auto note = unsealed(file, data ? textOf(*data) : std::string_view())) {
            if (done) *done = note->done;
            return std::move(note->content);
        }
    }
    tellOfForeign(file, facts);
    errno = EPERM;
    return std::nullopt;
}

bool writeProgress(const Path& file, uint32_t done) {
    const Descriptor opened(file.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK);
    return opened >= 0 && rewriteProgress(opened, file, done);
}

OwnFile openOwnFile(const Path& file) {
    constexpr int flags = O_RDWR | O_NOFOLLOW | O_NONBLOCK, anew = flags | O_CREAT | O_EXCL;
    for (int attempt = 0; attempt < 10; ++attempt) {
        if (Descriptor made(file.c_str(), anew, 0600); made >= 0) return {std::move(made), true};
        if (errno != EEXIST) return {};
        Descriptor found(file.c_str(), flags);
        if (found < 0 && errno == ENOENT) continue;  // deleted just now
        if (found < 0 && isPassing(errno)) return {};
        if (found >= 0 && isOursAlone(found)) return {std::move(found)};
        // Somebody else's, unless ours look like that, too: not every network share keeps access rights.
        uint32_t random = 0;
        ::RAND_bytes(reinterpret_cast<uint8_t*>(&random), sizeof random);
        // The new file is also a test: if even this one doesn't pass isOursAlone, the share
        // doesn't show rights as they were set, and the found file is taken as ours. Otherwise the
        // new one takes over the name.
        const Path beside = file.native() + "-" + std::to_string(random) + ".processing";
        Descriptor own(beside.c_str(), anew, 0600);
        if (own < 0) return {};
        if (found >= 0 && !isOursAlone(own)) {
            ::unlink(beside.c_str());
            return {std::move(found)};
        }
        const Path folder = beside.native() + "-folder";  // somebody has made one of this name
        // rename replaces a file or a link in one step, but refuses a folder with EISDIR; that one
        // is moved aside first.
        if (::rename(beside.c_str(), file.c_str()) == 0 ||
            (errno == EISDIR && ::rename(file.c_str(), folder.c_str()) == 0 &&
             ::rename(beside.c_str(), file.c_str()) == 0))
            return {std::move(own), true};
        const int error = errno;
        ::unlink(beside.c_str());
        errno = error;
        return {};
    }
    return {};
}

HeldNote::HeldNote(Path file) : file_(std::move(file)) {
    for (int attempt = 0; attempt < 10; ++attempt) {
        OwnFile own = openOwnFile(file_);
        if (own.opened < 0) {
            // Where nothing can be written, work will say so. Too many open files are no reason to go on.
            isOurs_ = errno != EMFILE && errno != ENFILE && !fileFacts(file_);
            return;
        }
        // Only a lock of somebody else ends this with isOurs_ still false. Where locking fails for
        // another reason, work goes on without it.
        if (::flock(own.opened, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) return;
        // The last holder may have deleted the file between open and flock. The lock would then be
        // on a file without a name, while the next server makes and locks a new one.
        const auto held = fileFacts(own.opened), named = fileFacts(file_);
        if (!held || !named || !held->isSameFile(*named)) continue;  // deleted by its last holder, just now
        held_ = std::move(own.opened);
        isNew_ = own.isNew;
        isOurs_ = true;
        if (isNew_) return;
        if (auto note = unsealed(file_, contentOf(pathOf(held_), 256 << 20))) {
            found_ = std::move(note->content);
            foundProgress_ = note->done;
        }
        return;
    }
}

bool HeldNote::write(std::string_view content, uint32_t done) {
    if (held_ < 0) return fail(EBADF);
    const std::string note = sealed(file_, content, done);
    const ssize_t written = note.empty() ? -1 : ::pwrite(held_, note.data(), note.size(), 0);
    if (written == ssize_t(note.size())) return true;
    const int error = note.empty() ? ENOKEY : written < 0 ? errno : ENOSPC;
    // What it said before no longer holds.
    if (::ftruncate(held_, 0) != 0) ::unlink(file_.c_str());
    return fail(error);
}

bool HeldNote::writeProgress(uint32_t done) {
    return held_ >= 0 ? rewriteProgress(held_, file_, done) : fail(EBADF);
}

void HeldNote::giveBack() {
    // Deleted while the lock still holds: after letting go, another server could lock the file and
    // then lose its name to this unlink.
    if (isNew_) ::unlink(file_.c_str());
    isOurs_ = false;
    held_ = Descriptor();
}

void HeldNote::end() {
    if (held_ >= 0) ::unlink(file_.c_str());
    isOurs_ = false;
    held_ = Descriptor();
}

}
