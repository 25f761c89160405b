// A queue of documents in a database, as front ends make it: the tables, one engine with the id 7, and tasks.
#pragma once

#include "tests/lab/Postgres.h"

namespace lab {

class TaskQueue {
public:
    // The schema has exactly the columns of its version.
    TaskQueue(const Postgres& postgres, std::filesystem::path spool, int version = 16);

    // Puts a document into the spool folder and hands it in. `columns` are more of its row: {"reason", "x"}.
    void add(int id, const std::string& name, const std::string& content,
             const std::vector<std::pair<std::string, std::string>>& columns = {}) const;
    // How many tasks there are in a status.
    int count(int status) const;
    bool finishes(int tasks, int seconds = 60) const;  // with the status "processed"

    // What a configuration says to take its documents from here.
    static std::string settings(const Postgres& postgres, bool severalServers = false);

private:
    const Postgres& m_postgres;
    const std::filesystem::path m_spool;
};

}
