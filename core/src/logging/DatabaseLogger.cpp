#include "core/src/logging/DatabaseLogger.h"

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/database/Database.h"
#include "core/src/vocabulary/EventWords.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "platform/Log.h"

namespace {
const platform::Logger logger("Quillmark.CDatabaseLogger");
constexpr std::chrono::seconds pauseBetweenAttempts{2};
}

CDatabaseLogger::CDatabaseLogger() = default;

CDatabaseLogger::~CDatabaseLogger() {
    if (m_database) m_database->EndWithin(farewell);
    Close();
}

void CDatabaseLogger::Initialize(IEngineHost* core) {
    const auto config = core->GetConfig();
    if (!config) return;
    const CLogDSN& source = *config->GetLogDSN();
    if (source.GetDSN().empty()) {
        logger.warn("events go to no database: the configuration names no data source");
        return;
    }
    m_database =
        std::make_unique<database::Connection>(source.GetDSN(), source.GetUser(), source.GetPassword());
    Open();
}

bool CDatabaseLogger::OpenDatabase() {
    try {
        m_database->Open();
        m_isAway = false;
    } catch (const std::exception& error) {
        if (!m_isAway) logger.error("got ", database::ErrorText(error));
        m_isAway = true;
    }
    return !m_isAway;
}

bool CDatabaseLogger::Write(const Entry& entry) {
    // Over a fresh connection once more: the old one may have broken since the last event.
    for (int attempt = 0; attempt < 2; ++attempt) {
        while (!OpenDatabase())
            if (!Wait(pauseBetweenAttempts)) return false;
        if (Insert(entry)) return true;
    }
    return true;  // the database is there and refuses this one
}

bool CDatabaseLogger::Insert(const Entry& entry) {
    namespace text = cordelapi::text;
    try {
        m_database->Execute(
            "INSERT INTO events (tstamp, moduleid, severityid, msg, file) "
            "VALUES (:tstamp, :moduleid, :severityid, :msg, :file)",
            {event::LocalTime("%Y.%m.%d %H:%M:%S", entry.time), entry.module, entry.severity,
             text::utf8(entry.message), text::utf8(entry.file)});
        logger.debug("Database record inserted");
        return true;
    } catch (const std::exception& error) {
        logger.error("Database record could not be inserted: ", database::ErrorText(error));
        return false;
    }
}
