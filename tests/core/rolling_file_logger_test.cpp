/*
 * Checks the rolling log target against real files in a temporary folder. The fixture gives a core
 * that folder as its log location, Open attaches a fresh target, Log sends an entry, and Text and
 * Files read back what reached the disk. A change of day is produced by switching the process's
 * time zone, so an expected file name has to be computed with Day while the matching zone is set.
 * Tests change the settings before they call Open.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <thread>

#include "core/src/config/Configuration.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/logging/LogTargetFactory.h"
#include "core/src/vocabulary/ApplicationContext.h"
#include "platform/Files.h"
#include "platform/Time.h"
#include "tests/core/CoreFixture.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::UnorderedElementsAre;

namespace {

constexpr int64_t day = 24 * 60 * 60;

class RollingFileLogger : public testing::Test {
protected:
    RollingFileLogger() {
        // mkdtemp replaces the X's in place, so this has to be a writable array and not a pointer
        // to a literal.
        char folder[] = "/tmp/log.XXXXXX";
        m_home = mkdtemp(folder);
        m_context.emplace("App", "1.0", m_home.string());
        m_core.emplace(&*m_context);
        m_core->LoadConfig(false);
        Settings(*m_core).SetLogLocation((m_home / "log").string());
        platform::makeFolders(m_home / "log");
    }
    // The zone belongs to the whole process, so what GoTo set would otherwise leak into later
    // tests.
    ~RollingFileLogger() override {
        ::setenv("TZ", "Europe/Berlin", 1);
        ::tzset();
        std::filesystem::remove_all(m_home);
    }

    std::unique_ptr<ILogTarget> Open() {
        auto logger = CLogTargetFactory::GetLogger(Quillmark::Configuration::CConfiguration::ROLLINGFILE);
        logger->Initialize(&*m_core);
        return logger;
    }
    static void Log(ILogTarget& logger, const wxString& message) {
        logger.LogEvent(event::Warning, event::BaseApplication, "/in/a.pdf", message);
    }

    // Two places whose dates always differ: going west turns the calendar back.
    static void GoTo(const char* zone) {
        ::setenv("TZ", zone, 1);
        ::tzset();
    }
    // POSIX counts these offsets westwards: XXX11 is UTC-11 and XXX-14 is UTC+14, 25 hours apart.
    // At 10:30 UTC on the 5th it is 23:30 on the 4th in the first and 00:30 on the 6th in the
    // second.
    static constexpr const char *samoa = "XXX11", *kiribati = "XXX-14";

    // The default time is taken anew at each call and read in the zone then set, so the same call
    // gives another date after GoTo.
    static std::string Day(int64_t time = platform::now().time) {
        const std::tm fields = platform::localTime(time);
        char text[16];
        return {text, std::strftime(text, sizeof text, "%Y-%m-%d", &fields)};
    }
    // The age in seconds goes into the modification time, independently of any date in the name.
    void Make(const std::string& name, int64_t age) {
        const auto file = m_home / "log" / name;
        platform::writeFile(file, platform::bytesOf("old"));
        std::filesystem::last_write_time(
            file, std::filesystem::file_time_type::clock::now() - std::chrono::seconds(age));
    }
    // A missing file and an empty one both give an empty text. The name may also lead out of the
    // log folder, as "../other" does.
    std::string Text(const std::string& name) {
        const auto data = platform::readFile(m_home / "log" / name);
        return data ? std::string(data->begin(), data->end()) : "";
    }
    std::vector<std::string> Files() {
        std::vector<std::string> names;
        for (const auto& file : platform::listFolder(m_home / "log", platform::Listing::files))
            names.push_back(file.filename());
        return names;
    }

    platform::Path m_home;
    std::optional<ApplicationContext> m_context;
    // Declared after m_context, to which it was given a pointer, so that it is destroyed first.
    std::optional<QuillmarkCore> m_core;
};

}

TEST_F(RollingFileLogger, WritesEntriesWholeAndAtOnce) {
    m_context->SetInstanceId("A");
    const auto logger = Open();
    // The percent sign must come out literally, which fails if the message is ever used as a
    // format string. The target is still open when the file is read, so the entry can't be waiting
    // in a buffer.
    Log(*logger, wxString::FromUTF8("Prüfung %s für 5 €"));
    const std::string text = Text("A-" + Day() + ".log");
    EXPECT_THAT(text,
                EndsWith(" [WARNING] [Basisanwendung]\nFile: /in/a.pdf\nMessage: Prüfung %s für 5 €\n\n"));
    EXPECT_THAT(text, HasSubstr("|   Logfile created / reopened on "));

    // A document's name can't write an event of its own.
    Log(*logger, "a\r\n\n01.01.2026 10:00:00 [SUCCESS] [Signatur]\nMessage: forged");
    EXPECT_THAT(Text("A-" + Day() + ".log"),
                EndsWith("Message: a   01.01.2026 10:00:00 [SUCCESS] [Signatur] Message: forged\n\n"));
}

TEST_F(RollingFileLogger, GoesOnAfterTheDiskWasFull) {
    const auto logger = Open();
    rlimit before;
    ::getrlimit(RLIMIT_FSIZE, &before);
    // Writing beyond the size limit raises SIGXFSZ, which ends the process by default. Ignored, it
    // lets the write fail with an error instead.
    const auto standard = ::signal(SIGXFSZ, SIG_IGN);
    // The limit is the file's present size, so not one more byte fits. The hard limit stays as it
    // was, or the soft one could not be raised again.
    const rlimit full{Text("QM-" + Day() + ".log").size(), before.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &full);
    for (int i = 0; i < 1000; ++i) Log(*logger, "into the void");
    ::setrlimit(RLIMIT_FSIZE, &before);
    Log(*logger, "room again");
    Log(*logger, "and more");
    ::signal(SIGXFSZ, standard);
    // The last entry alone is checked; whether "room again" arrives is left open.
    EXPECT_THAT(Text("QM-" + Day() + ".log"), EndsWith("Message: and more\n\n"));
}

TEST_F(RollingFileLogger, GoesOnWhereTheFolderWasAwayOrTheFileWasMoved) {
    std::filesystem::remove(m_home / "log");
    const auto logger = Open();
    Log(*logger, "nowhere");
    for (const char* message : {"back", "moved"}) {
        // The first turn brings back a folder that was missing at the start. The second deletes a
        // file in use, where a target that kept its old handle would go on writing to a file
        // without a name.
        std::filesystem::remove_all(m_home / "log");
        platform::makeFolders(m_home / "log");
        std::this_thread::sleep_for(std::chrono::milliseconds(1100));  // it looks once a second
        Log(*logger, message);
        EXPECT_THAT(Text("QM-" + Day() + ".log"), EndsWith("Message: " + std::string(message) + "\n\n"));
    }
}

// Opening a pipe would wait for its reader, and what a link leads to is no log.
TEST_F(RollingFileLogger, WritesOnlyToRegularFiles) {
    GoTo(samoa);
    const platform::Path first = m_home / "log" / ("QM-" + Day() + ".log");
    ASSERT_EQ(::mkfifo(first.c_str(), 0600), 0);
    const auto logger = Open();
    Log(*logger, "yesterday");
    GoTo(kiribati);
    const std::string second = "QM-" + Day() + ".log";
    platform::writeFile(m_home / "other", platform::bytesOf("old"));
    // A relative link target is resolved from the link's own folder, so this leads to the file
    // "other" beside the log folder.
    std::filesystem::create_symlink("../other", m_home / "log" / second);
    Log(*logger, "today");
    EXPECT_EQ(Text("../other"), "old");
    // With the link gone the name is free, and the same target has to create a regular file there
    // without being opened again.
    std::filesystem::remove(m_home / "log" / second);
    Log(*logger, "and more");
    EXPECT_THAT(Text(second), EndsWith("Message: and more\n\n"));
}

TEST_F(RollingFileLogger, NewFileForANewDay) {
    GoTo(samoa);
    const std::string first = "QM-" + Day() + ".log";
    const auto logger = Open();
    Log(*logger, "yesterday");
    GoTo(kiribati);
    const std::string second = "QM-" + Day() + ".log";
    Log(*logger, "today");
    // The old file closes with the full path of its successor, so a reader can follow the log
    // across days.
    EXPECT_THAT(Text(first), EndsWith("next message on " + (m_home / "log" / second).string() + " ----\n\n"));
    EXPECT_THAT(Text(second), HasSubstr("Message: today"));
    EXPECT_THAT(Text(second), Not(HasSubstr("yesterday")));
}

TEST_F(RollingFileLogger, UndatedFileGetsItsDateWhenTheDayIsOver) {
    Settings(*m_core).SetCurrentLogFileWithoutTimestamp(true);
    GoTo(samoa);
    const std::string date = Day();
    Make("QM-" + date + ".log", 0);  // the name is taken
    const auto logger = Open();
    Log(*logger, "yesterday");
    GoTo(kiribati);
    Log(*logger, "today");
    // The archive name for that day exists already, so a counter is appended and the older file
    // keeps its content.
    EXPECT_THAT(Text("QM-" + date + "-1.log"), HasSubstr("Message: yesterday"));
    EXPECT_THAT(Text("QM-current.log"), HasSubstr("Message: today"));
    EXPECT_EQ(Text("QM-" + date + ".log"), "old");

    // Going back to the first zone is one more change of day, now with no current file to rename.
    // That must not cost the new entry.
    std::filesystem::remove(m_home / "log/QM-current.log");
    GoTo(samoa);
    Log(*logger, "although somebody took the file away");
    EXPECT_THAT(Text("QM-current.log"), HasSubstr("Message: although"));
}

TEST_F(RollingFileLogger, UndatedFileOfAnEarlierRunIsArchivedAtStart) {
    Settings(*m_core).SetCurrentLogFileWithoutTimestamp(true);
    Make("QM-current.log", 3 * day);
    // The archive is named after the day the file was last changed, here three days ago, and not
    // after the day of the start.
    const std::string archive = "QM-" + Day(platform::now().time - 3 * day) + ".log";
    Open();
    Open();  // today's is continued
    EXPECT_THAT(Files(), UnorderedElementsAre("QM-current.log", archive));
    EXPECT_EQ(Text(archive), "old");
}

TEST_F(RollingFileLogger, RemovesOnlyItsOwnOldFiles) {
    Settings(*m_core).SetLogFileCleanUpDeadlineDays(2);
    // With a deadline of two days, the two dated files aged three days go, counter or not. The age
    // comes from the modification time: QM-2020-01-02.log is one day old and stays despite its
    // name. The undated file and the one with another prefix stay at three days.
    Make("QM-2020-01-01.log", 3 * day);
    Make("QM-2020-01-01-12.log", 3 * day);
    Make("QM-2020-01-02.log", day);
    Make("QM-current.log", 3 * day);
    Make("QMX-2020-01-01.log", 3 * day);
    Open();
    EXPECT_THAT(Files(), UnorderedElementsAre("QM-2020-01-02.log", "QM-current.log", "QMX-2020-01-01.log",
                                              "QM-" + Day() + ".log"));
    // The removal is itself logged, with the deleted file's path in the entry's File line.
    EXPECT_THAT(Text("QM-" + Day() + ".log"),
                HasSubstr("QM-2020-01-01-12.log\nMessage: Alte Protokolldatei"));
}
