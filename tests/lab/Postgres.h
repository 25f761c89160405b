// A PostgreSQL server of its own for a test, which is gone at its end, and ODBC data sources.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace lab {

// Makes a data source for this test program and the servers that it starts. `settings` are lines of odbc.ini.
void addDataSource(const std::string& name, const std::vector<std::string>& settings);

class Postgres {
public:
    // The password is one that careless connection texts break at.
    static constexpr const char *user = "postgres", *password = "a;b}c {d";

    Postgres();
    ~Postgres();
    Postgres(const Postgres&) = delete;

    void start();
    void stop();  // ends all connections
    // Connected, but without a word, until it goes on.
    void freeze() const { signalAll("STOP"); }
    void thaw() const { signalAll("CONT"); }

    std::string dsn() const { return "postgres" + std::to_string(m_port); }  // its data source

    // What psql says to it: one line for each row, columns separated by "|".
    std::string sql(const std::string& statements) const;

private:
    void signalAll(const std::string& signal) const;
    std::vector<std::string> asOwner(std::vector<std::string> command) const;

    std::filesystem::path m_folder;
    int m_port = 0;
};

}
