#include "demail/CordelDemail.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <optional>

#include "demail/DeMailVerifier.h"
#include "demail/LineBreaks.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace {

const platform::Logger logger("CordelDeMail.DeMailVerifier");

constexpr size_t blockSize = 1 << 16;

bool isTooLong(const std::string& path) {
    return path.size() > 256;
}

// Where the first line of a text ends: at a CR or an LF, or with the text.
size_t lineLength(std::string_view text) {
    text = text.substr(0, text.find('\n'));
    return std::min(text.find('\r'), text.size());
}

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
        platform::FileFacts facts;
        bool good;
    };
    static std::mutex mutex;
    static std::optional<Answer> last;

    const auto facts = platform::fileFacts(path);
    if (!facts) return DeMailVerifier::validateLinebreaks(file);
    {
        const std::lock_guard lock(mutex);
        if (last && last->path == path && last->facts == *facts) return last->good;
    }
    const bool good = DeMailVerifier::validateLinebreaks(file);
    const std::lock_guard lock(mutex);
    last = {path, *facts, good};
    return good;
}

}

CCordelDemail::Loaded CCordelDemail::LoadDeMail(const std::string& path, int64_t begin, int64_t end) {
    if (isTooLong(path)) return {badPath, nullptr};
    auto file = open(path);
    if (!file) return {DeMailVerifier::fileFailed, nullptr};
    const bool good = hasGoodLineBreaks(path, *file);
    auto message = std::make_unique<DeMail>(std::move(file), begin, end);
    if (!message->getIsDeMail()) return {DeMailVerifier::noDeMail, nullptr};
    if (!good) logger.warn("provided message has invalid linebreaks: ", path);
    return {good ? 0 : DeMailVerifier::badLineBreaks, std::move(message)};
}

std::map<std::string, std::string> CCordelDemail::getMailBoxItems(const std::string& path) {
    constexpr std::string_view mark = "From ";
    std::map<std::string, std::string> items;
    const auto file = isTooLong(path) ? nullptr : open(path);
    if (!file) return items;

    std::string separator;      // the latest one
    int64_t messageBegin = -1;  // of the message behind it
    const auto endMessage = [&](int64_t end) {
        if (messageBegin >= 0 && messageBegin < end)
            items.emplace(std::to_string(messageBegin) + ':' + std::to_string(end), separator);
        messageBegin = -1;
    };
    std::string line;  // a separator as a whole, of others what one block has
    int64_t lineBegin = 0, position = 0;
    const auto endLine = [&] {
        if (line.starts_with(mark)) {
            endMessage(lineBegin);
            separator = line;
        }
        line.clear();
    };

    std::string block(blockSize, '\0');
    while (file->read(block.data(), std::ssize(block)), file->gcount() > 0) {
        std::string_view rest(block.data(), static_cast<size_t>(file->gcount()));
        while (!rest.empty()) {
            const std::string_view piece = rest.substr(0, lineLength(rest));
            if (line.empty() && !piece.empty()) {
                lineBegin = position;
                if (messageBegin < 0 && !separator.empty()) messageBegin = position;
            }
            if (line.size() < mark.size() || line.starts_with(mark)) line += piece;
            if (piece.size() < rest.size()) endLine();
            const size_t done = std::min(piece.size() + 1, rest.size());
            rest.remove_prefix(done);
            position += static_cast<int64_t>(done);
        }
    }
    endLine();
    endMessage(position);
    return items;
}

int CCordelDemail::getMailBoxItemCount(const std::string& path) {
    return isTooLong(path) ? -1 : static_cast<int>(getMailBoxItems(path).size());
}

int CCordelDemail::saveDeMailFromMailBox(const std::string& mailbox, const std::string& output, int64_t begin,
                                         int64_t end) {
    if (isTooLong(mailbox) || isTooLong(output)) return badPath;
    const auto file = open(mailbox);
    if (!file) return DeMailVerifier::fileFailed;
    platform::PendingFile target(output);
    std::string block(blockSize, '\0');
    char previous = 0;
    file->seekg(begin);
    for (int64_t left = end - begin; left > 0; left -= file->gcount()) {
        file->read(block.data(), std::min(left, std::ssize(block)));
        const std::string_view got(block.data(), static_cast<size_t>(file->gcount()));
        if (got.empty() || !target.write(checkCRLF(got, previous))) break;
    }
    // A stream that has given all it was asked for is good.
    if (begin >= 0 && begin < end && *file && target.commit()) return 0;
    logger.error("could not save a message of ", mailbox, " as ", output);
    return DeMailVerifier::fileFailed;
}
