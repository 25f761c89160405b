/*
 * Runs mailbox.py on a new folder and reads the mails from the files that appear there.
 */
#include "tests/lab/Mailbox.h"

#include <chrono>
#include <set>
#include <thread>

#include "tests/lab/Lab.h"

namespace lab {

namespace fs = std::filesystem;

Mailbox::Mailbox() {
    char folder[] = "/tmp/mailbox.XXXXXX";
    m_folder = ::mkdtemp(folder);
    m_server = std::make_unique<Background>("mailbox.py", std::vector{m_folder.string()});
}

Mailbox::~Mailbox() {
    // The server goes first, while its folder still exists.
    m_server.reset();
    std::error_code ignored;
    fs::remove_all(m_folder, ignored);
}

// Skips files with an extension and sorts by path. After the wait it returns what there is, even
// if fewer; expecting 0 gives an empty list at once.
std::vector<std::string> Mailbox::mails(size_t expected) const {
    std::set<fs::path> files;
    for (int i = 0; i < 200 && files.size() < expected; ++i) {
        files.clear();
        for (const auto& entry : fs::directory_iterator(m_folder))
            if (entry.path().extension().empty()) files.insert(entry.path());
        if (files.size() < expected) std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    std::vector<std::string> mails;
    for (const fs::path& file : files) mails.emplace_back(platform::textOf(readFile(file)));
    return mails;
}

}
