#include "tests/lab/Server.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <stdexcept>
#include <thread>

#include "platform/Files.h"
#include "platform/Net.h"
#include "tests/lab/Lab.h"

namespace lab {

namespace fs = std::filesystem;

namespace {

// Signing must not depend on how the country of the server writes its numbers.
const fs::path& germanLocale() {
    static const fs::path folder = [] {
        const fs::path made = get().file("locale");
        fs::create_directory(made);
        // What takes time to compile comes from the system: characters and their order.
        std::string definition;
        for (const std::string name : {"CTYPE", "COLLATE", "IDENTIFICATION", "MONETARY", "NUMERIC", "TIME",
                                       "MESSAGES", "PAPER", "NAME", "ADDRESS", "TELEPHONE", "MEASUREMENT"})
            definition += "LC_" + name + "\ncopy \"" + (name[0] == 'C' ? "POSIX" : "de_DE") + "\"\nEND LC_" +
                          name + "\n";
        writeFile(made / "german", platform::bytesOf(definition));
        const fs::path german = made / "de_DE.UTF-8", system = "/usr/lib/locale/C.utf8";
        run({"localedef", "-i", made / "german", "-f", "UTF-8", german});
        for (const char* file : {"LC_CTYPE", "LC_COLLATE"})
            fs::copy_file(system / file, german / file, fs::copy_options::overwrite_existing);
        if (!fs::exists(german / "LC_NUMERIC")) throw std::runtime_error("no German locale");
        return made;
    }();
    return folder;
}

}

Server::Server(const std::vector<std::pair<std::string, std::string>>& changes) {
    std::string name = fs::temp_directory_path() / "server-XXXXXX";
    m_home = mkdtemp(name.data());
    for (const char* folder : {"in", "out", "error", "backup", "log"}) fs::create_directory(m_home / folder);

    const platform::Bytes delivered = readFile(platform::programFolder().parent_path() / "xml/filestore.xml");
    std::string config(delivered.begin(), delivered.end());
    const auto replace = [&](const std::string& from, const std::string& to) {
        size_t at = config.find(from);
        if (at == std::string::npos) throw std::runtime_error("not in the configuration: " + from);
        for (; at != std::string::npos; at = config.find(from, at + to.size()))
            config.replace(at, from.size(), to);
    };
    for (const auto& [from, to] : changes) replace(from, to);
    replace("@HOME@", m_home);
    writeFile(m_home / "config.xml", platform::bytesOf(config));
}

Server::~Server() {
    if (m_process) stop(SIGKILL);
    std::error_code ignored;
    fs::remove_all(m_home, ignored);
}

void Server::belongTo(uid_t user) {
    m_user = user;
    fs::copy(get().store(), path("certificates"), fs::copy_options::recursive);
    const std::string owner = std::to_string(user);
    run({"chown", "-R", owner + ":" + owner, m_home});
    run({"chmod", "755", m_home});
    run({"chmod", "700", path("certificates"), path("certificates/MY")});
    for (const char* folder : {"in", "out"}) run({"chmod", "-R", "u=rwX,g=rwXs,o=", path(folder)});
}

void Server::start() {
    const std::string program = platform::programFolder() / "QMService";
    std::vector<std::string> words = {program, "--run", "--svchome", m_home};
    if (m_user) {
        const std::string user = std::to_string(m_user);
        const std::vector<std::string> asUser{
            "/usr/bin/setpriv",
            "--reuid=" + user,
            "--regid=" + user,
            "--clear-groups",
            "/bin/sh",
            "-c",
            "umask 007; export HOME=\"$0\" QUILLMARK_STORE=\"$0/certificates\"; exec \"$@\"",
            m_home};
        words.insert(words.begin(), asUser.begin(), asUser.end());
    }
    std::vector<char*> arguments, environment;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);

    std::string german[] = {"LOCPATH=" + germanLocale().string(), "LC_ALL=de_DE.UTF-8"};
    for (char** entry = environ; *entry; entry++)
        if (std::strncmp(*entry, "LC_ALL=", 7) != 0) environment.push_back(*entry);
    for (std::string& entry : german) environment.push_back(entry.data());
    environment.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 1, path("output.txt").c_str(), O_WRONLY | O_CREAT | O_APPEND,
                                     0600);
    posix_spawn_file_actions_adddup2(&actions, 1, 2);
    const int error =
        posix_spawn(&m_process, words[0].c_str(), &actions, nullptr, arguments.data(), environment.data());
    posix_spawn_file_actions_destroy(&actions);
    if (error) throw std::runtime_error("cannot start " + program);
}

int Server::stop(int signal) {
    int status = 0;
    ::kill(m_process, signal);
    ::waitpid(m_process, &status, 0);
    m_process = 0;
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

std::string Server::output() const {
    const platform::Bytes said = readFile(path("output.txt"));
    return {said.begin(), said.end()};
}

void Server::drop(const std::string& name, const std::string& content) const {
    const fs::path target = path("in") / name, part = target.parent_path() / ".part";
    fs::create_directories(target.parent_path());
    writeFile(part, platform::bytesOf(content));
    fs::rename(part, target);
}

std::set<std::string> Server::files(const std::string& folder) const {
    std::set<std::string> found;
    std::error_code vanished;
    for (fs::recursive_directory_iterator at(path(folder), vanished), end; !vanished && at != end;
         at.increment(vanished))
        if (!at->is_directory(vanished) && !at->path().filename().string().starts_with('.'))
            found.insert(at->path().lexically_relative(path(folder)));
    return found;
}

bool Server::finishes(int seconds) const {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    while (!files("in").empty()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return true;
}

bool Server::says(const std::string& words, int seconds) const {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    while (output().find(words) == std::string::npos) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    return true;
}

// Below those that the system gives to connections, so that none takes it before its server is up, and seldom
// the same as in other test programs.
int freePort(int inARow) {
    static std::atomic<int> next = ::getpid() * 16;
    for (;;) {
        const int first = 10000 + (next += inARow) % 20000;
        platform::TcpListener listeners[2];
        int free = 0;
        while (free < inARow && listeners[free].listen(first + free) == platform::NetError::none) ++free;
        if (free == inARow) return first;
    }
}

std::string onePagePdf(const std::string& text) {
    const std::string drawing = "BT /F1 24 Tf 72 700 Td (" + text + ") Tj ET";
    const std::string objects[] = {
        "<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R"
        "/Resources<</Font<</F1 5 0 R>>>>>>",
        "<</Length " + std::to_string(drawing.size()) + ">>\nstream\n" + drawing + "\nendstream",
        "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"};
    std::string file = "%PDF-1.7\n", table = "xref\n0 6\n0000000000 65535 f \n";
    int number = 0;
    for (const std::string& object : objects) {
        const std::string offset = std::to_string(file.size());
        table += std::string(10 - offset.size(), '0') + offset + " 00000 n \n";
        file += std::to_string(++number) + " 0 obj\n" + object + "\nendobj\n";
    }
    const std::string start = std::to_string(file.size());
    return file + table + "trailer\n<</Size 6/Root 1 0 R>>\nstartxref\n" + start + "\n%%EOF\n";
}

}
