#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "demail/DeMail.h"

// Files that hold a message, or a mailbox: messages that each follow a line beginning with "From ".

struct LoadedDeMail {
    int result;                       // 0 or DeMailVerifier::Finding
    std::unique_ptr<DeMail> message;  // there when the result is 0 or badLineBreaks
};
/// The message between two offsets of a mailbox; without them the whole file.
LoadedDeMail loadDeMail(const std::string& path, int64_t begin = -1, int64_t end = -1);

/// The messages of a mailbox: "begin:end" and the line that leads to it, without its line break.
std::map<std::string, std::string> listMailbox(const std::string& path);

/// Writes a message of a mailbox into a file of its own, with CR LF at the end of each line. False, and no
/// file, when one of them fails or the mailbox has no such offsets.
bool saveFromMailbox(const std::string& mailbox, const std::string& output, int64_t begin, int64_t end);
