/*
 * Sets up a PostgreSQL server in a temporary folder, with its data, log and socket inside, and
 * describes it to ODBC. The constructor creates the database, starts it and adds the data source;
 * the destructor stops it before deleting the folder. Server programs go through asOwner().
 */
#include "tests/lab/Postgres.h"

#include <unistd.h>

#include <cstdlib>
#include <stdexcept>

#include "tests/lab/Lab.h"
#include "tests/lab/Run.h"
#include "tests/lab/Server.h"

namespace lab {

namespace fs = std::filesystem;

namespace {

// The newest version that is installed; Debian doesn't put these programs into the path.
fs::path program(const std::string& name) {
    // Paths are compared as text, so 17 comes after 16. Stays empty if no version has the program.
    fs::path found;
    for (const auto& version : fs::directory_iterator("/usr/lib/postgresql"))
        if (const fs::path file = version.path() / "bin" / name; fs::exists(file) && file > found)
            found = file;
    return found;
}

void mustRun(const std::vector<std::string>& command) {
    if (const Output output = run(command); output.code != 0)
        throw std::runtime_error(command.front() + ": " + output.text);
}

}

// Appends to the file, so earlier data sources remain. Programs inherit ODBCINI only if started
// afterwards.
void addDataSource(const std::string& name, const std::vector<std::string>& settings) {
    const fs::path file = get().file("odbc.ini");
    std::string text = fs::exists(file) ? std::string(platform::textOf(readFile(file))) : "";
    text += "[" + name + "]\n";
    for (const std::string& line : settings) text += line + "\n";
    writeFile(file, platform::bytesOf(text));
    ::setenv("ODBCINI", file.c_str(), 1);
}

Postgres::Postgres() : m_port(freePort()) {
    char folder[] = "/tmp/postgres.XXXXXX";
    m_folder = ::mkdtemp(folder);
    writeFile(m_folder / "password", platform::bytesOf(password));
    // mkdtemp lets only its maker in, here root, so the folder is given to postgres before initdb
    // runs as that user.
    if (::geteuid() == 0) mustRun({"chown", "-R", "postgres:", m_folder});
    // Connections through the socket need no password, which sql() relies on; those over TCP do.
    mustRun(asOwner({program("initdb"), "-D", m_folder / "data", "-U", user, "-E", "UTF8", "--no-locale",
                     "--no-sync", "--auth-local=trust", "--auth-host=scram-sha-256",
                     "--pwfile=" + (m_folder / "password").string()}));
    start();
    addDataSource(dsn(), {"Driver=PostgreSQL Unicode", "Servername=127.0.0.1",
                          "Port=" + std::to_string(m_port), "Database=postgres"});
}

Postgres::~Postgres() {
    try {
        stop();
    } catch (const std::exception&) {  // the test has stopped it
    }
    std::error_code ignored;
    fs::remove_all(m_folder, ignored);
}

void Postgres::start() {
    // "-w" waits until the server accepts connections, so the caller can connect at once.
    mustRun(asOwner({program("pg_ctl"), "-D", m_folder / "data", "-l", m_folder / "log", "-w", "-o",
                     "-p " + std::to_string(m_port) + " -k " + m_folder.string() +
                         " -c listen_addresses=127.0.0.1 -c fsync=off",
                     "start"}));
}

void Postgres::stop() {
    mustRun(asOwner({program("pg_ctl"), "-D", m_folder / "data", "-m", "immediate", "-w", "stop"}));
}

// The first line of postmaster.pid is the main process. Its children serve the connections and
// must get the signal too.
void Postgres::signalAll(const std::string& signal) const {
    mustRun({"sh", "-c",
             "pid=$(head -n 1 " + (m_folder / "data/postmaster.pid").string() + ") && kill -" + signal +
                 " $pid $(pgrep -P $pid)"});
}

std::string Postgres::sql(const std::string& statements) const {
    // A folder as host means the socket in it.
    return run({"psql", "-h", m_folder, "-p", std::to_string(m_port), "-U", user, "-XqAt", "-c", statements})
        .text;
}

// PostgreSQL refuses to run as root.
std::vector<std::string> Postgres::asOwner(std::vector<std::string> command) const {
    if (::geteuid() == 0) {
        const std::vector<std::string> other{"setpriv", "--reuid=postgres", "--regid=postgres",
                                             "--clear-groups"};
        command.insert(command.begin(), other.begin(), other.end());
    }
    return command;
}

}
