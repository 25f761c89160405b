#include "tests/lab/Mailbox.h"

#include <signal.h>

#include <chrono>
#include <set>
#include <sstream>
#include <stdexcept>
#include <thread>

#include "tests/lab/Lab.h"
#include "tests/lab/Run.h"

namespace lab {

namespace fs = std::filesystem;

Mailbox::Mailbox() {
    char folder[] = "/tmp/mailbox.XXXXXX";
    m_folder = ::mkdtemp(folder);
    const Output output = run({"/usr/bin/python3", LAB_FOLDER "/mailbox.py", m_folder});
    if (!(std::istringstream(output.text) >> m_port >> m_process))
        throw std::runtime_error("no mail server: " + output.text);
}

Mailbox::~Mailbox() {
    ::kill(m_process, SIGKILL);
    std::error_code ignored;
    fs::remove_all(m_folder, ignored);
}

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
