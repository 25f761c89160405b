/*
 * Writes events to the text file of the day and flushes after each one. Initialize takes the
 * settings, archives an undated file left from an earlier day and opens the current one. LogEvent
 * changes the file when the day has changed, or opens it again when it is closed or gone, and then
 * writes. A successful opening also writes a banner and clears out old logs. There is no lock in
 * here: the class relies on getting one event at a time.
 */
#include "core/src/logging/RollingFileLogger.h"

#include <fnmatch.h>

#include <cstring>
#include <utility>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/vocabulary/ApplicationContext.h"
#include "core/src/vocabulary/EventWords.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/Texts.h"
#include "platform/Files.h"
#include "platform/Log.h"
#include "platform/SourceFile.h"

namespace text = cordelapi::text;

namespace {

const platform::Logger logger("Quillmark.CRollingFileLogger");

std::string Day(int64_t time = platform::now().time) {
    return event::LocalTime("%Y-%m-%d", time);
}
std::string DayAndTime() {
    return event::LocalTime("%d.%m.%Y %H:%M:%S");
}

}

CRollingFileLogger::~CRollingFileLogger() {
    if (m_file.is_open()) WriteBanner("Logfile closed on " + DayAndTime());
}

void CRollingFileLogger::Initialize(IEngineHost* core) {
    const auto config = core->GetConfig();
    if (!config || config->GetLogLocation().empty()) return;
    m_folder = SettingPath(config->GetLogLocation());
    m_undated = config->GetCurrentLogFileWithoutTimestamp();
    m_keepDays = config->GetLogFileCleanUpDeadlineDays();
    m_prefix = text::path(core->GetAppContext()->GetInstanceId());
    if (m_prefix.empty()) m_prefix = "QM";
    m_version = text::utf8(core->GetVersion());
    m_date = Day();

    if (m_undated) {
        const auto facts = platform::fileFacts(FileFor("current"));
        // The last change tells which day the file belongs to. A missing file counts as today's,
        // so nothing is archived.
        const std::string lastDay = facts ? Day(facts->modified) : m_date;
        if (lastDay != m_date) Archive(lastDay, FreeArchiveFor(lastDay));
    }
    Open();
}

void CRollingFileLogger::LogEvent(event::Severity severity, event::Module module, const wxString& file,
                                  const wxString& message) {
    if (m_folder.empty()) return;
    if (const std::string today = Day(); today != m_date)
        ChangeDay(today);
    else if (!m_file.is_open() || IsGone())
        Open();  // the folder was away, or somebody has moved the file
    if (!m_file.is_open()) return;
    WriteEntry(severity, module, text::utf8(file), text::utf8(message));
}

// Asked once a second, since a document has several events.
bool CRollingFileLogger::IsGone() {
    const auto now = std::chrono::steady_clock::now();
    if (now < m_seen + std::chrono::seconds(1)) return false;
    m_seen = now;
    return !platform::fileFacts(m_path);
}

CRollingFileLogger::Path CRollingFileLogger::FileFor(const std::string& date, int index) const {
    // With the prefix "QM" and "current" as date this is "QM-current.log"; an index of 2 puts "-2"
    // before ".log".
    return m_folder / (m_prefix + "-" + date + (index ? "-" + std::to_string(index) : "") + ".log");
}

CRollingFileLogger::Path CRollingFileLogger::FreeArchiveFor(const std::string& date) const {
    int index = 0;
    while (index < 999 && platform::fileFacts(FileFor(date, index))) ++index;
    // Index 999 is returned without a look. If that name is taken, the move, which replaces
    // nothing, fails and the old file is continued.
    return FileFor(date, index);
}

// Where that fails, the file is continued.
void CRollingFileLogger::Archive(const std::string& date, const Path& archive) {
    if (!platform::moveNoReplace(FileFor("current"), archive))
        logger.error("cannot archive the log file of ", date, " as ", archive.string());
}

void CRollingFileLogger::ChangeDay(const std::string& today) {
    // m_date must change before Open, which builds a dated name from it; the old day is still
    // needed for the archive's name.
    const std::string yesterday = std::exchange(m_date, today);
    const Path next = m_undated ? FreeArchiveFor(yesterday) : FileFor(today);
    // Written before the close, as the last line of the old file: it tells the reader which name
    // that file gets or where the next message stands.
    m_file << "\n---- Switching logfile, " << (m_undated ? "renaming logfile to " : "next message on ")
           << next.string() << " ----\n\n";
    m_file.close();
    if (m_undated) Archive(yesterday, next);
    Open();
}

void CRollingFileLogger::Open() {
    m_path = FileFor(m_undated ? "current" : m_date);
    m_file.close();
    // Closing a stream that has no open file sets its failbit; this removes it, along with flags
    // left by earlier writes.
    m_file.clear();
    platform::createExclusive(m_path);
    // Others may write to this folder, too: opening a pipe would wait for its reader.
    const platform::SourceFile file(m_folder, m_path);
    if (file) m_file.open(file.content(), std::ios::app);
    if (!m_file.is_open()) {
        const bool isOther = errno == EINVAL || errno == ELOOP;
        const char* reason = isOther ? "it is no regular file" : std::strerror(errno);
        // Reported only for the first failure in a row: m_complete stays false until an entry has
        // been written in full.
        if (std::exchange(m_complete, false))
            logger.error("cannot open the log file ", m_path.string(), ": ", reason);
        return;
    }
    WriteBanner("Logfile created / reopened on " + DayAndTime(), "Version " + m_version);
    // Comes last, since each removal is itself logged to the file just opened.
    RemoveOldFiles();
}

void CRollingFileLogger::RemoveOldFiles() {
    if (m_keepDays <= 0) return;
    // For 30 days this lies 2,592,000 seconds back. The 64-bit factor keeps a large number of days
    // from overflowing an int.
    const int64_t oldest = platform::now().time - int64_t(m_keepDays) * 24 * 60 * 60;
    const std::string dated = "-[0-9][0-9][0-9][0-9]-[0-9][0-9]-[0-9][0-9]";
    const auto isLog = [&](const Path& file) {
        const std::string name = file.filename();
        if (!name.starts_with(m_prefix)) return false;
        const char* rest = name.c_str() + m_prefix.size();
        // A full date must follow the prefix, so "-current.log" doesn't match and stays. The
        // second pattern takes the numbered archives.
        return ::fnmatch((dated + ".log").c_str(), rest, 0) == 0 ||
               ::fnmatch((dated + "-*.log").c_str(), rest, 0) == 0;
    };
    for (const Path& file : platform::listFolder(m_folder, platform::Listing::files, 0, isLog)) {
        const auto facts = platform::fileFacts(file);
        std::error_code error;
        // The last change decides about the age, not the date in the name.
        if (facts && facts->modified < oldest && std::filesystem::remove(file, error))
            WriteEntry(event::Info, event::BaseApplication, file, text::utf8(CMsg::Text(msg::OldLogDeleted)));
    }
}

void CRollingFileLogger::WriteBanner(const std::string& firstLine, const std::string& secondLine) {
    const std::string rule(85, '-');
    const auto line = [&](const std::string& content) {
        std::string start = "|   " + content + " ";
        // Padded to 84 characters, so that the closing bar is the 85th and ends level with the
        // rule. Longer text pushes the bar out.
        if (start.size() < 84) start.resize(84, ' ');
        m_file << start << "|\n";
    };
    m_file << "\n" << rule << "\n";
    line(" ");
    line(firstLine);
    if (!secondLine.empty()) line(secondLine);
    line(" ");
    m_file << rule << "\n\n" << std::flush;
}

void CRollingFileLogger::WriteEntry(event::Severity severity, event::Module module, const std::string& file,
                                    const std::string& message) {
    m_file.clear();  // a full disk may have room again
    m_file << DayAndTime() << " [" << event::SeverityWord(severity) << "] ["
           << text::utf8(event::ModuleWord(module)) << "]\n";
    if (!file.empty()) m_file << "File: " << platform::oneLine(file) << "\n";
    m_file << "Message: " << platform::oneLine(message) << "\n\n" << std::flush;
    // While the state stays the same there is nothing to tell. It flips on the first failure,
    // which is reported, and on the next success, which is not.
    if (m_file.good() == m_complete) return;
    m_complete = !m_complete;
    if (!m_complete) logger.error("events are missing from the log file: the disk may be full");
}
