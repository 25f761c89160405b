#pragma once

#include <memory>

#include "core/src/config/LogDSN.h"
#include "core/src/logging/QueuedLogTarget.h"

namespace database {
class Connection;
}

// Writes each event as a row of the table `events`, which must exist:
//     tstamp (text or timestamp), moduleid, severityid, msg, file
// While the database takes none, as when it is away, full or locked, events wait. One that it refuses is
// lost.
class CDatabaseLogger : public QueuedLogTarget {
public:
    CDatabaseLogger();
    ~CDatabaseLogger() override;

    void Initialize(IEngineHost* core) override;

private:
    bool Write(const Entry& entry) override;
    bool Insert(const Entry& entry);

    std::unique_ptr<database::Connection> m_database;
    bool m_isWaiting = false, m_isRefused = false;
};
