/*
 * Appends time-stamped lines with the card's name to the log file of the settings. The level is
 * tested before the lock is taken; the text is then built and written under logMutex, which also
 * guards the card's name. A file that cannot be opened costs the line and nothing else, since
 * append() reports no errors.
 */
#include "crypto-ssl/cards/ModuleLog.h"

#include <sys/stat.h>

#include <chrono>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <mutex>

#include "crypto-ssl/cards/ConfigSC.h"
#include "der/TokHelp.h"
#include "platform/Descriptor.h"

namespace CordelCryptoSSL {

namespace {

// A server that signs all day would fill its disk otherwise: a signature takes some kilobytes.
constexpr off_t largestFile = 10'000'000;

std::mutex logMutex;
std::string cardName;

std::string timeStamp() {
    using namespace std::chrono;
    const auto now = system_clock::now();
    const std::time_t seconds = system_clock::to_time_t(now);
    std::tm local{};
    ::localtime_r(&seconds, &local);
    char text[40];
    const size_t length = std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &local);
    std::snprintf(text + length, sizeof text - length, ",%03d",
                  static_cast<int>(duration_cast<milliseconds>(now.time_since_epoch()).count() % 1000));
    return text;
}

// Closed after each write, so that others can read or remove the file at any time.
void append(const std::string& text) {
    const std::filesystem::path& file = config().logFile;
    // O_NOFOLLOW makes the opening fail if a symbolic link stands in the file's place.
    platform::Descriptor log(file.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW, 0600);
    struct stat info;
    if (log < 0 || ::fstat(log, &info) != 0) return;
    // Renaming does not move the open descriptor, so this text still goes to the end of the old
    // file, and the next call creates a new one. An earlier .old is replaced.
    if (info.st_size > largestFile) ::rename(file.c_str(), (file.string() + ".old").c_str());
    [[maybe_unused]] const ssize_t written = ::write(log, text.data(), text.size());
}

}

bool isModuleLogOn(int level) {
    return level <= config().logLevel && !config().logFile.empty();
}

void writeModuleLine(std::string_view line) {
    const std::lock_guard lock(logMutex);
    append(timeStamp() + " - " + cardName + " (0) : " + std::string(line) + "\n");
}

void WriteModuleLogHex(int level, std::string_view label, platform::ByteView bytes) {
    if (!isModuleLogOn(level)) return;
    const std::lock_guard lock(logMutex);
    // One time and one write for the whole dump: 40 octets give the label line and rows of 16, 16
    // and 8.
    const std::string start = timeStamp() + " - " + cardName + " (0) :";
    std::string text = start + (label.empty() ? "" : " " + std::string(label) + ":") + "\n";
    for (; !bytes.empty(); bytes = bytes.subspan(std::min<size_t>(bytes.size(), 16)))
        text += start + " " + CTokHelp::binToHexColon(bytes.first(std::min<size_t>(bytes.size(), 16))) + "\n";
    append(text);
}

void SetLogCardName(std::string_view name) {
    const std::lock_guard lock(logMutex);
    cardName = name;
}

}
