/*
 * Opens message files and mailboxes, finds the messages in a mailbox and copies one out. Listing
 * scans the mailbox once and gives byte offsets, and these are what loading and saving take to
 * reach a single message. Offsets count the octets of the file as it stands, so they hold only
 * while the mailbox is unchanged.
 */
#include "demail/MailFile.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <optional>
#include <vector>

#include "demail/DeMailVerifier.h"
#include "demail/LineBreaks.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace {

const platform::Logger logger("CordelDeMail.DeMailVerifier");

constexpr size_t blockSize = 1 << 16;

// Null when the file can't be read or has 4 GiB and more.
std::unique_ptr<std::ifstream> open(const std::string& path) {
    constexpr uintmax_t tooLarge = uintmax_t{1} << 32;
    std::error_code error;
    // Also refuses folders and pipes, which a stream would open.
    if (std::filesystem::file_size(path, error) < tooLarge && !error) {
        auto file = std::make_unique<std::ifstream>(path, std::ios::binary);
        if (*file) return file;
    }
    logger.error("could not open file ", path);
    return nullptr;
}

// The whole file is judged for each of its messages, so the answer for the last one is kept: without this a
// mailbox would cost its size times its messages.
bool hasGoodLineBreaks(const std::string& path, std::istream& file) {
    struct Answer {
        std::string path;
        uint64_t size;
        int64_t modified;
        bool good;
    };
    // Shared by all callers and threads, hence the mutex. It is not held while a file is scanned:
    // two threads may scan the same file at once, and the later answer stays.
    static std::mutex mutex;
    static std::optional<Answer> last;

    const auto facts = platform::fileFacts(path);
    if (!facts) return hasOnlyCrLf(file);
    {
        const std::lock_guard lock(mutex);
        // Size and time of change have to match as well as the path, so a file that was rewritten
        // is scanned again.
        if (last && last->path == path && last->size == facts->size &&
            last->modified == facts->modifiedNanoseconds)
            return last->good;
    }
    const bool good = hasOnlyCrLf(file);
    const std::lock_guard lock(mutex);
    last = {path, facts->size, facts->modifiedNanoseconds, good};
    return good;
}

}

LoadedDeMail loadDeMail(const std::string& path, int64_t begin, int64_t end) {
    auto file = open(path);
    if (!file) return {DeMailVerifier::fileFailed, nullptr};
    // This has to happen before the stream is moved into the message. It concerns the whole file,
    // so one bad line break anywhere in a mailbox marks each message loaded from it.
    const bool good = hasGoodLineBreaks(path, *file);
    auto message = std::make_unique<DeMail>(std::move(file), begin, end);
    if (!message->getIsDeMail()) return {DeMailVerifier::noDeMail, nullptr};
    if (!good) logger.warn("line breaks other than CR LF in ", path);
    return {good ? 0 : DeMailVerifier::badLineBreaks, std::move(message)};
}

std::map<std::string, std::string> listMailbox(const std::string& path) {
    constexpr std::string_view mark = "From ";
    // Sorted by the text of the keys, not by position: "1000:1200" comes before "200:900".
    std::map<std::string, std::string> items;
    const auto file = open(path);
    if (!file) return items;

    std::string separator;      // the latest one
    bool inSeparator = false;   // it has not ended yet
    int64_t messageBegin = -1;  // of the message behind it
    int64_t position = 0, lineBegin = 0;
    size_t column = 0;  // beyond the mark once the line differs from it
    // Takes the separator as it is at the time of the call. For "From a\nHi\n" the message begins
    // at 7 and ends at 10, which gives "7:10" with "From a". An empty message is left out.
    const auto endMessage = [&](int64_t end) {
        if (messageBegin >= 0 && messageBegin < end)
            items.emplace(std::to_string(messageBegin) + ':' + std::to_string(end), separator);
    };

    std::vector<char> block(blockSize);
    // The last read usually comes up short and puts the stream in a failed state, yet its
    // characters count. So the number read ends the loop, not the state.
    while (file->read(block.data(), std::ssize(block)), file->gcount() > 0) {
        for (const char c : std::string_view(block.data(), static_cast<size_t>(file->gcount()))) {
            if (c == '\r' || c == '\n') {
                inSeparator = false;
                column = 0;
            } else {
                if (column == 0) {
                    lineBegin = position;
                    // Text before the first separator belongs to no message. Blank lines after a
                    // separator are passed over, since line breaks never get here.
                    if (messageBegin < 0 && !separator.empty()) messageBegin = position;
                }
                if (inSeparator) {
                    separator += c;
                } else if (column < mark.size()) {
                    // On a mismatch the column jumps to 5 and the increment makes it 6, so the
                    // comparison below cannot succeed until a line break resets it.
                    if (c != mark[column]) column = mark.size();
                    if (++column == mark.size()) {
                        // The message before has to be closed first, while its own separator is
                        // still stored. Its range includes the line breaks ahead of this line.
                        endMessage(lineBegin);
                        messageBegin = -1;
                        separator = mark;
                        inSeparator = true;
                    }
                }
            }
            ++position;
        }
    }
    // No separator follows the last message, so the end of the file closes it.
    endMessage(position);
    return items;
}

bool saveFromMailbox(const std::string& mailbox, const std::string& output, int64_t begin, int64_t end) {
    const auto file = open(mailbox);
    if (!file) return false;
    platform::PendingFile target(output);
    std::string block(blockSize, '\0');
    char previous = 0;
    file->seekg(begin);
    // A range beyond the end of the file makes a read fall short and the stream fail, which the
    // test of the stream before the commit notices.
    for (int64_t left = end - begin; left > 0; left -= file->gcount()) {
        file->read(block.data(), std::min(left, std::ssize(block)));
        const std::string_view got(block.data(), static_cast<size_t>(file->gcount()));
        if (got.empty() || !target.write(withCrLf(got, previous))) break;
    }
    // A stream that has given all it was asked for is good.
    if (begin >= 0 && begin < end && *file && target.commit()) return true;
    logger.error("could not save a message of ", mailbox, " as ", output);
    return false;
}
