// A real mail server inside the test: wants the login "user" with "secret" and keeps what arrives.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string>
#include <vector>

namespace lab {

class Mailbox {
public:
    Mailbox();
    ~Mailbox();
    Mailbox(const Mailbox&) = delete;

    int port() const { return m_port; }
    // Each begins with a line "sender>recipient" of its envelope. Waits up to 20 seconds for so many.
    std::vector<std::string> mails(size_t expected) const;

private:
    std::filesystem::path m_folder;
    int m_port = 0;
    pid_t m_process = 0;
};

}
