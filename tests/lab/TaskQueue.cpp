#include "tests/lab/TaskQueue.h"

#include <chrono>
#include <thread>

#include "platform/Files.h"
#include "tests/lab/Lab.h"

namespace lab {

namespace {

std::string quoted(std::string text) {
    for (size_t at = 0; (at = text.find('\'', at)) != text.npos; at += 2) text.insert(at, 1, '\'');
    return "'" + text + "'";
}

}

TaskQueue::TaskQueue(const Postgres& postgres, std::filesystem::path spool, int version)
    : m_postgres(postgres), m_spool(std::move(spool)) {
    std::string tables(platform::textOf(readFile(platform::programFolder().parent_path() / "xml/queue.sql")));
    if (version < 16) tables += "ALTER TABLE engines DROP isremotesignengine, DROP remotesignconnector;";
    if (version < 15)
        tables +=
            "ALTER TABLE engines DROP batchsigningsupported;"
            "ALTER TABLE tasks DROP batchtoken, DROP batchsigning;";
    if (version < 14) tables += "ALTER TABLE engines ALTER version TYPE varchar(50);";
    if (version < 13) tables += "ALTER TABLE tasks DROP settingsfile;";
    if (version < 12) tables += "ALTER TABLE engines DROP lastruntime;";
    if (version < 11) tables += "ALTER TABLE engines DROP version;";
    m_postgres.sql(
        "SET client_min_messages = error;"
        "DROP TABLE IF EXISTS dbinfo, engines, tasks; DROP SEQUENCE IF EXISTS sq_engines;\n" +
        tables + "UPDATE dbinfo SET dbversion = " + std::to_string(version) +
        "; INSERT INTO engines (id, name, spooldir, statusid) VALUES (7, 'Front', " + quoted(m_spool) +
        ", 1)");
}

void TaskQueue::add(int id, const std::string& name, const std::string& content,
                    const std::vector<std::pair<std::string, std::string>>& columns) const {
    writeFile(m_spool / name, platform::bytesOf(content));
    std::string names = "id, engineid, statusid, localfilename, filename",
                values = std::to_string(id) + ", 7, 2, " + quoted(name) + ", " + quoted(name);
    for (const auto& [column, value] : columns) {
        names += ", " + column;
        values += ", " + quoted(value);
    }
    m_postgres.sql("INSERT INTO tasks (" + names + ") VALUES (" + values + ")");
}

int TaskQueue::count(int status) const {
    return std::atoi(
        m_postgres.sql("SELECT count(*) FROM tasks WHERE statusid = " + std::to_string(status)).c_str());
}

bool TaskQueue::finishes(int tasks, int seconds) const {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    while (count(6) != tasks) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    return true;
}

std::string TaskQueue::settings(const Postgres& postgres, bool severalServers) {
    return "<soapengine><engine-id>7</engine-id><queuedatabase><dsn>" + postgres.dsn() + "</dsn><user>" +
           Postgres::user + "</user><password type=\"none\">" + Postgres::password +
           "</password></queuedatabase><priority>1</priority><multienginemodus>" +
           (severalServers ? "true" : "false") + "</multienginemodus></soapengine>";
}

}
