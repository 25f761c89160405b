// The log targets beside the rolling file: database, mail, and the event list of the remote console.
#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "core/src/console/CmdProcessorLogger.h"
#include "core/src/logging/EMailMessage.h"
#include "core/src/logging/LogTargetFactory.h"
#include "core/src/logging/SMTPConnector.h"
#include "platform/Net.h"
#include "tests/core/CoreFixture.h"
#include "tests/lab/FullDisk.h"
#include "tests/lab/Mailbox.h"
#include "tests/lab/Postgres.h"

namespace fs = std::filesystem;
using Quillmark::Configuration::CConfiguration;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;

namespace {

using Clock = std::chrono::steady_clock;

// The constructor starts the core, so a target opened by a test is handed a host that has its
// settings. UseDatabase and UseMailServer change these settings and are called before Open, so
// that Initialize finds them in place.
class LogTargets : public Core {
protected:
    LogTargets() { StartApp(); }

    // The target gets a bare pointer to the core. The tests keep it in a local variable, which
    // ends before the fixture and its core do.
    std::unique_ptr<ILogTarget> Open(int type) {
        auto target = CLogTargetFactory::GetLogger(type);
        target->Initialize(m_core.get());
        return target;
    }
    // User and password stay empty for a source that needs none, such as the SQLite one below.
    void UseDatabase(const std::string& dsn, const char* user = "", const char* password = "") {
        CLogDSN source;
        source.SetDSN(dsn);
        source.SetUser(user);
        source.SetPassword(password);
        Settings(*m_core).SetLogDSN(source);
    }
    void UseMailServer(int port) {
        CEmailAccountDescriptor account;
        account.SetServer("127.0.0.1");
        account.SetServerPort(port);
        account.SetUser("user");
        account.SetPasswd("secret");
        account.SetRecipient("to@example.org");
        account.SetReplyto("from@example.org");
        account.SetSenderMail("from@example.org");
        Settings(*m_core).SetEmailAccount(account);
    }
};

// The apostrophes would end an SQL literal if the text were pasted into a statement, and the rest
// would drop the table. The umlaut and the euro sign show whether the text survives its
// conversions; the euro sign isn't in Latin-1.
const wxString nasty = wxString::FromUTF8("Prüfung 'x'; DROP TABLE events; -- €");

}

// Follows one target through a refused row, an outage, its destruction with a full queue and a
// frozen server. The CHECK admits severities 0 to 3, so a Fatal event, which is 4, is always
// refused by this table.
TEST_F(LogTargets, EventsReachPostgresEvenWhenItWasAway) {
    lab::Postgres postgres;
    postgres.sql(
        "CREATE TABLE events (tstamp timestamp, moduleid int, severityid smallint CHECK (severityid < 4), "
        "msg text, file text)");
    UseDatabase(postgres.dsn(), postgres.user, postgres.password);
    auto target = Open(CConfiguration::DATABASE);
    target->LogEvent(event::Fatal, event::Signature, "", "refused, and holds up no other");
    target->LogEvent(event::Error, event::Signature, "/in/a.pdf", nasty);
    // The target writes in the background, so the table is polled, up to 200 times with pauses of
    // 100 ms, about 20 seconds. The last answer is returned even if it's wrong, so that the failed
    // comparison shows it.
    const auto rows = [&](const std::string& expected) {
        std::string found;
        for (int i = 0; i < 200 && found != expected; ++i) {
            found =
                postgres.sql("SELECT severityid, moduleid, file, msg FROM events ORDER BY severityid DESC");
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        }
        return found;
    };
    // Error is stored as 3 and Signature as 1. The Fatal event logged before it is missing, and
    // this row arrived in spite of that.
    const std::string first = "3|1|/in/a.pdf|" + nasty.utf8_string() + "\n";
    ASSERT_EQ(rows(first), first);

    // Capturing begins before the outage, so that the complaint about the refused event falls into
    // it whenever the target gets to write it.
    testing::internal::CaptureStderr();
    postgres.stop();
    target->LogEvent(event::Fatal, event::Signature, "", "refused when it is back, which is told, too");
    // Measures the caller's side alone: with the server stopped, LogEvent has to come back within
    // a second, so it can't wait for a connection.
    const auto start = Clock::now();
    target->LogEvent(event::Success, event::BaseApplication, "", "meanwhile");
    EXPECT_LT(Clock::now() - start, std::chrono::seconds(1));
    // Leaves the target half a second in which it meets the outage, before the server is back.
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    postgres.start();
    // The query sorts by falling severity, so the older Error row stays ahead of the Success row,
    // which has 0.
    const std::string both = first + "0|8||meanwhile\n";
    EXPECT_EQ(rows(both), both);
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("violates check constraint"));

    target->LogEvent(event::Success, event::BaseApplication, "", "zuletzt");
    target.reset();  // writes what is queued
    EXPECT_EQ(postgres.sql("SELECT count(*) FROM events WHERE msg = 'zuletzt'"), "1\n");

    target = Open(CConfiguration::DATABASE);
    // Gives the new target time to connect before the server freezes. A frozen server keeps its
    // connections but answers nothing, which is harder to notice than a stopped one.
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    postgres.freeze();
    for (int i = 0; i < 3; ++i) target->LogEvent(event::Success, event::BaseApplication, "", "unheard");
    const auto end = Clock::now();
    target.reset();
    // The destructor may try for a while to write the three events, but it has to give up. The
    // server is thawed only after the measurement, so it can't help.
    EXPECT_LT(Clock::now() - end, std::chrono::seconds(13));
    postgres.thaw();
}

// The CHECK refuses messages of 200 characters or more. The first message has exactly 200 and is
// refused as it is; the expected row shows that it arrives as 100 question marks instead. The
// second one is short enough and keeps its umlaut and euro sign.
TEST_F(LogTargets, EventsReachSqlite) {
    const std::string file = m_home / "events.db";
    lab::run({"sqlite3", file,
              "CREATE TABLE events (file, msg CHECK (length(msg) < 200), tstamp, moduleid, severityid)"});
    lab::addDataSource("sqlite", {"Driver=SQLite3", "Database=" + file});
    UseDatabase("sqlite");
    auto target = Open(CConfiguration::DATABASE);
    target->LogEvent(event::Info, event::Signature, "", wxString(200, L'\u00FC'));  // holds up no other
    target->LogEvent(event::Fatal, event::Kcp, "", nasty);
    target.reset();
    EXPECT_EQ(lab::run({"sqlite3", file, "SELECT severityid, moduleid, file, msg FROM events"}).text,
              "1|1||" + std::string(100, '?') + "\n4|17||" + nasty.utf8_string() + "\n");
}

TEST_F(LogTargets, EventsWaitForADatabaseThatIsLockedOrFull) {
    const fs::path folder = m_home / "small";
    fs::create_directory(folder);
    const lab::FullDisk disk(folder);
    if (!disk) GTEST_SKIP() << "needs a disk of its own";
    // The disk starts out full, and the table needs some room before the test can begin.
    disk.makeRoom();
    const std::string file = folder / "events.db";
    lab::run({"sqlite3", file, "CREATE TABLE events (file, msg, tstamp, moduleid, severityid)"});
    // The lock below is held for 3 seconds. With a timeout this short the driver reports the lock
    // instead of sitting it out, so the target itself has to try again.
    lab::addDataSource("small", {"Driver=SQLite3", "Database=" + file, "Timeout=100"});
    UseDatabase("small");
    auto target = Open(CConfiguration::DATABASE);
    // Each message has more than 200 characters, so 100 of them are over 20,000, which don't fit
    // into the pages that the small table already has.
    const auto log = [&](const std::string& name, int count) {
        for (int i = 0; i < count; ++i)
            target->LogEvent(event::Info, event::Signature, name, nasty + std::string(200, 'x'));
    };
    const auto sql = [&](const std::string& text) { return lab::run({"sqlite3", file, text}).text; };
    // Asks for 5 MiB to use up the disk; what doesn't fit is dropped without an error here. The
    // temporary stream is closed at the end of this statement, so the disk is full before the
    // first event is logged.
    std::ofstream(folder / ".rest") << std::string(5 << 20, 'x');
    log("full", 100);
    std::this_thread::sleep_for(std::chrono::seconds(3));
    disk.makeRoom();
    // The count is compared exactly: a lost event would leave it too low, and one written twice by
    // a repeated attempt would make it too high.
    const auto arrive = [&](const std::string& expected) {
        for (int i = 0; i < 100 && sql("SELECT count(*) FROM events") != expected; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        EXPECT_EQ(sql("SELECT count(*) FROM events"), expected);
    };
    arrive("100\n");
    // The lock lasts as long as the shell command sleeps and goes when sqlite3 ends. The half
    // second after it makes sure that the lock is held before anything is logged.
    std::jthread locking([&] { lab::run({"sqlite3", file, "BEGIN EXCLUSIVE", ".shell sleep 3"}); });
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    log("locked", 10);
    locking.join();
    arrive("110\n");
}

TEST_F(LogTargets, ErrorsArriveAsOneMailEach) {
    const lab::Mailbox mailbox;
    // Starts the core once more with the mail settings in its configuration, so that the core sets
    // up the mail target itself and the events take the usual way through it.
    StartApp(
        "<logging><emailsettings><server>127.0.0.1</server><port>" + std::to_string(mailbox.port()) +
        "</port><recipient>to@example.org</recipient><replyto>from@example.org</replyto><user>user</user>"
        "<passwd>secret</passwd></emailsettings></logging>");
    m_core->LogEvent(event::Warning, event::Signature, "below the threshold");
    // In an SMTP dialogue a line with a single dot ends the text, and the lines after it would be
    // read as commands. The checks below expect the line breaks as blanks, in the subject as well
    // as in the text.
    m_core->LogEvent(event::Error, event::Signature, "/in/a.pdf", "broken\n.\nQUIT\nRCPT TO:<x@y.z>");
    // Two octets per character in UTF-8 make 10,000 octets in one message without a line break. It
    // has to arrive as the second mail.
    m_core->LogEvent(event::Fatal, event::Signature, "", wxString(5000, L'\u00FC'));
    m_core.reset();  // sends what is queued
    const auto mails = mailbox.mails(2);
    ASSERT_THAT(mails, SizeIs(2));
    EXPECT_THAT(mails[0], HasSubstr("from@example.org>to@example.org\nTo: \"\" <to@example.org>\r\n"));
    EXPECT_THAT(mails[0], HasSubstr("\r\nSubject:QM: broken . QUIT RCPT TO:<x@y.z>\r\n\r\nEvent: "));
    EXPECT_THAT(
        mails[0],
        HasSubstr("[ERROR] [Signatur]\r\nFile: /in/a.pdf\r\nMessage: broken . QUIT RCPT TO:<x@y.z>\r\n"));
}

TEST_F(LogTargets, SilentMailServerDelaysNobody) {
    // Nothing ever calls accept here. The system still completes the connection, so the client
    // waits for a greeting that doesn't come.
    platform::TcpListener silent;
    ASSERT_EQ(silent.listen(0), platform::NetError::none);
    UseMailServer(silent.port());
    auto target = Open(CConfiguration::EMAIL);
    const auto start = Clock::now();
    for (int i = 0; i < 1000; ++i) target->LogEvent(event::Error, event::Signature, "", "error");
    EXPECT_LT(Clock::now() - start, std::chrono::seconds(1));
    target.reset();
    // The time runs from before the first event, so the 13 seconds cover the logging and the
    // destructor with its 1000 queued errors. Waiting for each of them in turn would take far
    // longer.
    EXPECT_LT(Clock::now() - start, std::chrono::seconds(13));
}

// What a mail server may say, in pieces as they arrive, and what the client has said until it gives up.
TEST(SMTPConnector, StopsAtTheFirstRefusal) {
    const std::string hello = "EHLO localhost\r\n", login = "AUTH LOGIN\r\n", name = "dXNlcg==\r\n",
                      password = "c2VjcmV0\r\n", from = "MAIL FROM: <f@x.y>\r\n", to = "RCPT TO:<t@x.y>\r\n";
    // In a reply of several lines a hyphen after the code says that more follows, and a blank
    // marks the last line. The client has to read up to the 250 with the blank before it answers.
    const std::string offer = "250-x\r\n250-AUTH PLAIN LOGIN\r\n250 8BITMIME\r\n";
    // Each case has the server's answers in turn, the last being the one at which the client gives
    // up, then the expected result and all that the client has said. In the second case the server
    // offers PLAIN alone, so the client stops after its EHLO without trying to log in.
    const struct {
        std::vector<std::string> answers;
        int result;
        std::string said;
    } cases[] = {
        {{"554 no\r\n"}, SMTPConnector::NoMailServer, ""},
        {{"220 a\r\n", "250-AUTH PLAIN\r\n250 x\r\n"}, SMTPConnector::NoLogin, hello},
        {{"220 a\r\n", offer, "504 no\r\n"}, SMTPConnector::Done, hello + login},
        {{"220 a\r\n", offer, "334 \r\n", "334 \r\n", "535 no\r\n"},
         SMTPConnector::WrongPassword,
         hello + login + name + password},
        {{"220-a\r\n220 b\r\n", offer, "334 \r\n", "334 \r\n", "235 \r\n", "250 \r\n", "550 no\r\n"},
         SMTPConnector::NoSuchRecipient,
         hello + login + name + password + from + to},
    };
    for (const auto& one : cases) {
        platform::TcpListener listener;
        ASSERT_EQ(listener.listen(0), platform::NetError::none);
        std::string said;
        std::jthread server([&] {
            constexpr std::chrono::seconds patience{10};
            auto client = listener.accept(patience);
            if (!client) return;
            for (const std::string& answer : one.answers) {
                // Sends one octet at a time, so that a reply never arrives whole in one read and
                // the client has to collect it up to its end.
                for (const char octet : answer) {
                    client->writeAll(std::string_view(&octet, 1), patience);
                    std::this_thread::sleep_for(std::chrono::milliseconds(1));
                }
                // The client's words pile up in said across the answers. After the last answer
                // this read waits for the client to close, which is why the connector below has a
                // scope of its own.
                if (client->readSome(said, patience) != platform::NetError::none) return;
            }
        });
        CEmailAccountDescriptor account;
        account.SetServer("127.0.0.1");
        account.SetServerPort(listener.port());
        account.SetUser("user");
        account.SetPasswd("secret");
        account.SetSenderMail("f@x.y");
        {
            SMTPConnector connector(account);
            EXPECT_FALSE(connector.SendEmail(EMailMessage("t@x.y", "subject", "text")));
            EXPECT_EQ(connector.GetResult(), one.result) << one.answers.back();
        }
        // Has to come before said is read, as the server's thread writes to it until then.
        server.join();
        EXPECT_EQ(said, one.said);
    }
}

TEST_F(LogTargets, ConsoleListHoldsTheLatestEvents) {
    CmdProcessorLogger list;
    list.Initialize(m_core.get());
    EXPECT_EQ(list.GetLastEventId(), -1);
    // Events of the remote connector don't enter the list and use up no id: the 500 events that
    // follow get the ids 1 to 500, as the message "500" under id 500 shows.
    list.LogEvent(event::Error, event::RemoteConnector, "", "of the console itself");
    for (int i = 1; i <= 500; ++i) list.LogEvent(event::Info, event::Signature, "", wxString() << i);
    EXPECT_EQ(list.GetFirstEventId(), 1);
    list.LogEvent(event::Info, event::Signature, "", "501");
    // The 501st event makes the list drop its oldest 201 at once, so 300 remain, from 202 to 501.
    // Ids aren't given anew, so a client can go on asking from the last one it knows.
    EXPECT_EQ(list.GetFirstEventId(), 202);
    EXPECT_EQ(list.GetLastEventId(), 501);
    // The range may reach beyond the end: of 500 to 600 there are just 500 and 501.
    const auto events = list.GetEvents(500, 600);
    ASSERT_THAT(events, SizeIs(2));
    EXPECT_EQ(events[0].id, 500);
    EXPECT_EQ(events[0].message, "500");

    // The threshold is changed after Initialize and still counts for the next event, which gets no
    // id.
    Settings(*m_core).GetRemoteConnDescriptor()->SetEvtThreshold(event::Error);
    list.LogEvent(event::Warning, event::Signature, "", "below the threshold");
    EXPECT_EQ(list.GetLastEventId(), 501);
}
