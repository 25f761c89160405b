#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "demail/DeMail.h"

// Files that hold a message, or a mailbox: messages that each follow a line beginning with "From ".
class CCordelDemail {
public:
    static constexpr int badPath = -1007;  // longer than 256 characters

    struct Loaded {
        int result;                       // 0, badPath or DeMailVerifier::Finding
        std::unique_ptr<DeMail> message;  // there when the result is 0 or badLineBreaks
    };
    // The message between two offsets of a mailbox; without them the whole file.
    static Loaded LoadDeMail(const std::string& path, int64_t begin = -1, int64_t end = -1);

    // The messages of a mailbox: "begin:end" and the line that leads to it, without its line break.
    static std::map<std::string, std::string> getMailBoxItems(const std::string& path);
    static int getMailBoxItemCount(const std::string& path);  // -1 for a path that is too long

    // Writes a message of a mailbox into a file of its own, with CR LF at the end of each line. 0, badPath
    // or DeMailVerifier::fileFailed, which is also the answer to offsets that the mailbox does not have;
    // then there is no new file.
    static int saveDeMailFromMailBox(const std::string& mailbox, const std::string& output, int64_t begin,
                                     int64_t end);
};
