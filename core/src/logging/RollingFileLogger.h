#pragma once

#include <chrono>
#include <filesystem>
#include <fstream>
#include <string>

#include "core/src/logging/ILogTarget.h"

// Plain-text log files, a new one each day; old ones are removed after a number of days. It writes nothing
// while there is no log folder.
class CRollingFileLogger : public ILogTarget {
public:
    ~CRollingFileLogger() override;

    void Initialize(IEngineHost* core) override;
    void LogEvent(event::Severity severity, event::Module module, const wxString& file,
                  const wxString& message) override;

private:
    using Path = std::filesystem::path;

    Path FileFor(const std::string& date, int index = 0) const;
    Path FreeArchiveFor(const std::string& date) const;
    void Archive(const std::string& date, const Path& archive);
    void ChangeDay(const std::string& today);
    void Open();
    bool IsGone();
    void RemoveOldFiles();
    void WriteBanner(const std::string& firstLine, const std::string& secondLine = {});
    void WriteEntry(event::Severity severity, event::Module module, const std::string& file,
                    const std::string& message);

    Path m_folder;
    std::string m_prefix;
    std::string m_version;
    bool m_undated = false;  // today's file is called "current" and gets its date when the day is over
    int m_keepDays = 0;      // 0: for ever
    std::string m_date;      // the day of the open file
    Path m_path;             // of the open file
    std::ofstream m_file;
    std::chrono::steady_clock::time_point m_seen;  // when it stood in its place
    bool m_complete = true;                        // the last entry could be written
};
