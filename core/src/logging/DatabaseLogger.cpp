#include "core/src/logging/DatabaseLogger.h"

#include <utility>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/database/Database.h"
#include "core/src/vocabulary/EventWords.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "platform/Log.h"

namespace {
const platform::Logger logger("Quillmark.CDatabaseLogger");
constexpr std::chrono::seconds pauseBetweenAttempts{2};

wxString Plain(const wxString& text) {
    constexpr size_t shortest = 100;  // of the columns that such a table may have
    return wxString::FromAscii(text.Left(shortest).ToAscii('?'));
}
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

bool CDatabaseLogger::Write(const Entry& entry) {
    const Entry plain{entry.severity, entry.module, Plain(entry.file), Plain(entry.message), entry.time};
    for (;;) {
        // Over a fresh connection once more: the old one may have broken since the last event, or the
        // database lacks a character.
        if (Insert(entry) || Insert(entry)) return true;
        // What is refused for another reason goes there short and plain, so that it doesn't hold up all
        // others.
        if (Insert(plain)) {
            Insert(entry);  // the database may just have come back
            return true;
        }
        if (m_isRefused) {
            m_isWaiting = false;  // so that the next reason is told, too
            return true;
        }
        if (!Wait(pauseBetweenAttempts)) return false;
    }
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
        m_isWaiting = false;
        return true;
    } catch (const std::exception& error) {
        const bool wasRefused = std::exchange(m_isRefused, database::IsRefused(error));
        if (!std::exchange(m_isWaiting, true) || m_isRefused != wasRefused)
            logger.error("Database record could not be inserted: ", database::ErrorText(error));
        return false;
    }
}
