#include "core/src/logging/DatabaseLogger.h"

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/database/Database.h"
#include "core/src/logging/EventWords.h"
#include "platform/Log.h"

namespace {
const platform::Logger logger("Quillmark.CDatabaseLogger");
constexpr std::chrono::seconds pauseBetweenAttempts{2};
}

CDatabaseLogger::CDatabaseLogger() = default;

CDatabaseLogger::~CDatabaseLogger() {
    Close();
}

void CDatabaseLogger::Initialize(QuillmarkCore* core) {
    const auto config = core->GetConfig();
    if (!config) return;
    m_source = *config->GetLogDSN();
    if (m_source.GetDSN().empty())
        logger.warn("events go to no database: the configuration names no data source");
    else
        Open();
}

bool CDatabaseLogger::OpenDatabase() {
    try {
        m_session = database::Open(m_source.GetDSN(), m_source.GetUser(), m_source.GetPassword());
        m_isAway = false;
    } catch (const std::exception& error) {
        if (!m_isAway) logger.error("got ", database::ErrorText(error));
        m_isAway = true;
    }
    return m_session != nullptr;
}

bool CDatabaseLogger::Write(const Entry& entry) {
    // Over a fresh connection once more: the old one may have broken since the last event.
    for (const bool again : {true, false}) {
        while (!m_session && !OpenDatabase())
            if (!Wait(pauseBetweenAttempts)) return false;
        if (Insert(entry)) return true;
        if (again) m_session.reset();
    }
    return true;  // the database is there and refuses this one
}

bool CDatabaseLogger::Insert(const Entry& entry) {
    namespace text = cordelapi::text;
    const std::string time = event::LocalTime("%Y.%m.%d %H:%M:%S", entry.time);
    const int module = entry.module, severity = entry.severity;
    const std::string message = text::utf8(entry.message), file = text::utf8(entry.file);
    try {
        *m_session << "INSERT INTO events (tstamp, moduleid, severityid, msg, file) "
                      "VALUES (:tstamp, :moduleid, :severityid, :msg, :file)",
            soci::use(time, "tstamp"), soci::use(module, "moduleid"), soci::use(severity, "severityid"),
            soci::use(message, "msg"), soci::use(file, "file");
        logger.debug("Database record inserted");
        return true;
    } catch (const std::exception& error) {
        logger.error("Database record could not be inserted: ", database::ErrorText(error));
        return false;
    }
}
