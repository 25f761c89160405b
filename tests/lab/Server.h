// The signing server as a process of its own, with a home that is gone at the end, and documents for it.
// It is steered as its operators do it: by its configuration, its folders and signals.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "platform/Bytes.h"

namespace lab {

class Server {
public:
    // The delivered configuration with some of its pieces replaced: {"<pdf>PDF_SIG</pdf>", "..."}.
    explicit Server(const std::vector<std::pair<std::string, std::string>>& changes = {});
    ~Server();
    Server(const Server&) = delete;

    // For root: the server runs as this user, whose group may write to its folders "in" and "out", and has a
    // certificate store in its home.
    void belongTo(uid_t user);

    void start();
    // Ends it with a signal and tells its exit code, 128 + signal when it was killed.
    int stop(int signal);
    pid_t process() const { return m_process; }

    std::filesystem::path path(const std::string& name) const { return m_home / name; }
    std::string output() const;  // all that it has said
    // Waits for these words.
    bool says(const std::string& words, int seconds = 100) const;

    // Under a hidden name first, as careful clients do.
    void drop(const std::string& name, const std::string& content) const;
    // The visible files below a folder of the home, by their path below it.
    std::set<std::string> files(const std::string& folder) const;
    // False when there are still files in "in" after this time.
    bool finishes(int seconds = 60) const;

private:
    std::filesystem::path m_home;
    uid_t m_user = 0;
    pid_t m_process = 0;
};

int freePort(int inARow = 1);  // two at most
std::string onePagePdf(const std::string& text);

}
