#include "platform/Note.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <charconv>
#include <cstring>
#include <mutex>
#include <set>
#include <tuple>
#include <utility>

#include "platform/Log.h"

namespace platform {

namespace {

const Logger logger("Quillmark.Note");

constexpr std::string_view mark = "sealed note ";
constexpr size_t shortestKey = 32;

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
    if (key.size() >= shortestKey) return key;
    if (data) errno = EINVAL;
    return {};
}

// Several servers may start at once: the first one's key counts.
std::string makeKey(const Path& file) {
    uint8_t random[32];
    if (::RAND_bytes(random, sizeof random) != 1 || !makeFolders(file.parent_path())) return {};
    PendingFile out(file, 0600);
    if (out.write(inHex(random) + "\n") && !out.commitNew() && errno != EEXIST) return {};
    return readKey(file);
}

const std::string& installationKey() {
    static std::mutex mutex;
    static std::string key;
    static int told = 0;
    const std::lock_guard lock(mutex);
    if (!key.empty()) return key;
    const Path file = settingsHome() / "quillmark/notes.key";
    key = readKey(file);
    if (key.empty() && errno == ENOENT) key = makeKey(file);
    if (const int problem = key.empty() ? errno : 0; problem != std::exchange(told, problem) && problem != 0)
        logger.error("no key for the server's own notes: ", file.native(), ": ", std::strerror(problem));
    return key;
}

// Over the name, too; empty without a key.
std::string sealOf(const Path& file, std::string_view content) {
    const std::string& key = installationKey();
    if (key.empty()) return {};
    const std::string text = file.filename().native() + '\0' + std::string(content);
    uint8_t code[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    if (!::HMAC(::EVP_sha256(), key.data(), int(key.size()), bytesOf(text).data(), text.size(), code, &size))
        return {};
    return inHex({code, size});
}

// "sealed note SEAL LENGTH", the content, and perhaps the rest of a longer one that stood there before.
std::string sealed(const Path& file, std::string_view content) {
    const std::string seal = sealOf(file, content);
    if (seal.empty()) return {};
    return std::string(mark) + seal + " " + std::to_string(content.size()) + "\n" + std::string(content);
}

std::optional<std::string> unsealed(const Path& file, std::string_view text) {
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
    if (seal.empty() || seal.size() != blank || ::CRYPTO_memcmp(seal.data(), head.data(), blank) != 0)
        return std::nullopt;
    return std::string(content.substr(0, size));
}

bool isOursAlone(int openFile) {
    struct stat facts;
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

// Trouble of the machine or a share, which says nothing about the file.
bool isPassing(int error) {
    return error == EMFILE || error == ENFILE || error == ENOMEM || error == EIO || error == ESTALE;
}

std::string contentOf(const Path& opened, size_t limit) {
    const auto data = readFile(opened, limit);
    return std::string(data ? textOf(*data) : std::string_view());
}

Path contentPath(int openFile) {
    return "/proc/self/fd/" + std::to_string(openFile);
}

}

bool writeNote(const Path& file, std::string_view content) {
    const std::string note = sealed(file, content);
    if (note.empty()) return fail(ENOKEY);
    return writeFile(file, bytesOf(note), 0600) ||
           // Some network shares refuse access rights.
           (errno == EPERM && writeFile(file, bytesOf(note), folderMode));
}

std::optional<std::string> readNote(const Path& file, size_t limit) {
    if (installationKey().empty()) {
        errno = ENOKEY;
        return std::nullopt;
    }
    const Descriptor opened(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    if (opened < 0 && (errno == ENOENT || isPassing(errno))) return std::nullopt;
    const FileFacts facts = (opened < 0 ? fileFacts(file) : fileFacts(opened)).value_or(FileFacts{});
    if (opened >= 0 && !foreignFiles.contains(file, facts)) {
        const auto data = readFile(contentPath(opened), limit);
        if (!data && isPassing(errno)) return std::nullopt;
        const std::string_view text = data ? textOf(*data) : std::string_view();
        if (auto content = unsealed(file, text)) return content;
        if (data && !text.starts_with(mark) && isOursAlone(opened)) return std::string(text);
    }
    tellOfForeign(file, facts);
    errno = EPERM;
    return std::nullopt;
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
        const Path beside = file.native() + "-" + std::to_string(random) + ".processing";
        Descriptor own(beside.c_str(), anew, 0600);
        if (own < 0) return {};
        if (found >= 0 && !isOursAlone(own)) {
            ::unlink(beside.c_str());
            return {std::move(found)};
        }
        if (::rename(beside.c_str(), file.c_str()) == 0) return {std::move(own), true};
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
        if (::flock(own.opened, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) return;
        const auto held = fileFacts(own.opened), named = fileFacts(file_);
        if (!held || !named || !held->isSameFile(*named)) continue;  // deleted by its last holder, just now
        held_ = std::move(own.opened);
        isNew_ = own.isNew;
        isOurs_ = true;
        if (!isNew_) found_ = unsealed(file_, contentOf(contentPath(held_), 256 << 20));
        return;
    }
}

bool HeldNote::write(std::string_view content) {
    if (held_ < 0) return fail(EBADF);
    const std::string note = sealed(file_, content);
    if (note.empty()) return fail(ENOKEY);
    const ssize_t written = ::pwrite(held_, note.data(), note.size(), 0);
    return written == ssize_t(note.size()) || (written >= 0 && fail(ENOSPC));
}

void HeldNote::giveBack() {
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
