// A real mail server inside the test: wants the login "user" with "secret" and keeps what arrives.
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "tests/lab/Background.h"

namespace lab {

class Mailbox {
public:
    Mailbox();
    ~Mailbox();
    Mailbox(const Mailbox&) = delete;

    int port() const { return m_server->port(); }
    // Each begins with a line "sender>recipient" of its envelope. Waits up to 20 seconds for so many.
    std::vector<std::string> mails(size_t expected) const;

private:
    std::filesystem::path m_folder;
    std::unique_ptr<Background> m_server;
};

}
