// Nodes that share a database: their tasks name files, which are signed in their places.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <thread>

#include "core/src/vocabulary/Msg.h"
#include "tests/core/CoreFixture.h"
#include "tests/lab/Background.h"
#include "tests/lab/FullDisk.h"
#include "tests/lab/Postgres.h"
#include "tests/lab/Server.h"

using namespace std::chrono_literals;
using testing::Contains;
using testing::Not;

namespace {

// Each test has a database of its own, with site 1, the queues 7 and 8 and engine 2, which is the
// node under test. As a member of this class the database ends before the core in the base class
// does, so a test that wants to see the core's last words in it resets m_core first.
class Node : public Core {
protected:
    Node() {
        m_postgres.sql(
            "CREATE TABLE sites (id int, name text); CREATE TABLE queues (id int, name text, comment text);"
            "CREATE TABLE engines (id int, name text, comment text, statusid int);"
            "CREATE TABLE tasks (id bigint, engineid int, queueid int, filename text, statusid int);"
            "INSERT INTO sites VALUES (1, 'Berlin'); INSERT INTO queues VALUES (7, 'Finance', 'north'), "
            "(8, 'X', NULL); INSERT INTO engines VALUES (2, 'Node', NULL, 1)");
    }

    // Writes the configuration that the core then reads, with signature placed inside its
    // signature element. An ASSERT leaves just this helper, so the callers wrap it in
    // ASSERT_NO_FATAL_FAILURE.
    void Serve(const std::string& signature = "") {
        const std::string config =
            "<configuration><core><operationmode>QMPRO</operationmode><cspmode>WINDOWS_CERTSTORE</cspmode>"
            "<signature><mapping><pdf>PDF_SIG</pdf></mapping>" +
            signature +
            "</signature><session><autostart><active>true</active><certificate>C1</certificate>"
            "<searchstrategy>VALID_FIRST_CERT</searchstrategy></autostart></session></core><quillmarkpro>"
            "<site-id>1</site-id><node-id>2</node-id><queuedatabase><dsn>" +
            m_postgres.dsn() + "</dsn><user>" + m_postgres.user + "</user><password type='none'>" +
            m_postgres.password + "</password></queuedatabase></quillmarkpro></configuration>";
        ASSERT_TRUE(platform::writeFile(m_home / "config2.xml", platform::bytesOf(config)));
        m_core->StartApp(true);
    }
    // Hands in a file.
    void Add(int id, const std::string& file) const {
        // The task is for engine 2 and queue 7 with status 1, which is ready. The name goes into
        // the statement as it is, so it mustn't contain an apostrophe.
        m_postgres.sql("INSERT INTO tasks VALUES (" + std::to_string(id) + ", 2, 7, '" + file + "', 1)");
    }
    // The page shows the name that was passed, so that the contents of two files can be told apart
    // later.
    std::string Pdf(const std::string& name) const {
        lab::writeFile(m_home / name, platform::bytesOf(lab::onePagePdf(name)));
        return m_home / name;
    }
    // Of all tasks, in their order.
    void Become(const std::string& expected) const {
        // Strings the status digits together by task id: "3412" means that task 1 has 3, task 2
        // has 4, task 3 has 1 and task 4 has 2. It waits about 10 seconds at most, and the cut
        // takes off the line break after the result.
        std::string found;
        for (int i = 0; i < 500 && found != expected; ++i) {
            std::this_thread::sleep_for(20ms);
            found = m_postgres.sql("SELECT string_agg(statusid::text, '' ORDER BY id) FROM tasks");
            found = found.substr(0, found.find('\n'));
        }
        EXPECT_EQ(found, expected);
    }

    lab::Postgres m_postgres;
};

}

TEST_F(Node, SignsTheFilesThatItsTasksName) {
    const std::string a = Pdf("a.pdf"), b = Pdf("b.pdf"), c = Pdf("c.pdf");
    ::chmod(a.c_str(), 0640);
    // Task 1 can be signed. Task 2 names a missing file and a queue without a row, task 3 belongs
    // to engine 3, and task 4 isn't ready. So the first becomes 3, the second 4, and the others
    // keep their 1 and 2.
    m_postgres.sql("INSERT INTO tasks VALUES (1, 2, 7, '" + a + "', 1), (2, 2, 9, '" +
                   (m_home / "missing.pdf").string() + "', 1), (3, 3, 7, '" + b + "', 1), (4, 2, 7, '" + b +
                   "', 2)");
    ASSERT_NO_FATAL_FAILURE(Serve());
    ASSERT_EQ(m_core->GetStatus(), QuillmarkCore::Running);
    Become("3412");
    EXPECT_TRUE(lab::pdfSignaturesValid(a));
    // The signed file has to keep the mode that the original was given above.
    EXPECT_EQ(std::filesystem::status(a).permissions(), std::filesystem::perms(0640));

    // Away for a while, and then it refuses what became of a document: it's signed once.
    m_postgres.stop();
    std::this_thread::sleep_for(2500ms);
    m_postgres.start();
    // The trigger refuses updates but no inserts, so task 5 gets in and its result doesn't.
    m_postgres.sql(
        "CREATE FUNCTION refuse() RETURNS trigger AS $$ BEGIN RAISE 'no'; END $$ LANGUAGE plpgsql;"
        "CREATE TRIGGER refusing BEFORE UPDATE ON tasks EXECUTE FUNCTION refuse();"
        "INSERT INTO tasks VALUES (5, 2, 7, '" +
        c + "', 1)");
    // The row can't tell that the document is signed, so the file is watched instead. The 2.5
    // seconds after that leave time for a second signature, if the server wrongly took the task
    // for untouched.
    for (int i = 0; !lab::pdfWholeAndSigned(c) && i < 100; ++i) std::this_thread::sleep_for(100ms);
    std::this_thread::sleep_for(2500ms);
    m_postgres.sql("DROP TRIGGER refusing ON tasks");
    Become("34123");
    EXPECT_TRUE(lab::pdfSignaturesValid(c, 1));

    // The engine's row goes to 4 when paused, to 3 when stopped and to 1 when the core is gone.
    // It's read without waiting, so each call has to have written it before it returns.
    m_core->Pause();
    EXPECT_EQ(m_postgres.sql("SELECT statusid FROM engines"), "4\n");
    m_core->Stop();
    EXPECT_EQ(m_postgres.sql("SELECT statusid FROM engines"), "3\n");
    m_core.reset();
    EXPECT_EQ(m_postgres.sql("SELECT statusid FROM engines"), "1\n");
    EXPECT_THAT(m_events.messages, Contains(CMsg::Format(msg::TaskReceived, "Finance(north)", 1)));
    // Task 2 names queue 9, which has no row, so its message has a substitute for the queue's
    // name.
    EXPECT_THAT(m_events.messages, Contains(CMsg::Format(msg::TaskReceived, "<unknown>", 2)));
    // The outage and the repeated refusals together are told once, not at each attempt.
    EXPECT_EQ(std::ranges::count(m_events.messages, CMsg::Text(msg::NodeDatabaseError)), 1);
}

// A share that is away comes back; other folders that aren't there don't.
TEST_F(Node, PathsThatLeadNowhereFail) {
    namespace fs = std::filesystem;
    // The folder share is there but empty, as a mount point is while nothing is mounted. That sets
    // task 4 apart from task 2, whose folder has no such parent and which fails at once.
    fs::create_directories(m_home / "share");
    fs::create_directories(m_home / "real");
    fs::create_symlink(m_home / "real", m_home / "link");
    Pdf("real/a.pdf");
    Add(1, "a.pdf");
    Add(2, m_home / "nowhere/a.pdf");
    Add(3, m_home / "link/a.pdf");
    Add(4, m_home / "share/new/a.pdf");
    Add(5, "");
    // A folder may be a link, a document may not. None leads to the server's own keys.
    fs::create_symlink(m_home / "real/a.pdf", m_home / "b.pdf");
    fs::create_symlink(lab::get().store(), m_home / "store");
    fs::create_symlink(m_home / "unmounted", m_home / "volume");
    const fs::path key = *fs::directory_iterator(m_home / "store/MY");
    Add(6, m_home / "b.pdf");
    Add(7, key);
    Add(8, m_home / "link/../real/a.pdf");
    Add(9, m_home / "volume/a.pdf");
    ASSERT_NO_FATAL_FAILURE(Serve());
    // Task 3 is signed through the linked folder. Tasks 4 and 9 stay at 1, since the empty share
    // and the target of the dangling link may still come. The relative, empty and missing paths,
    // the linked document, the key and the path with ".." fail with 4.
    Become("443144441");
    // Leaves time for several more looks at the waiting tasks, which mustn't be announced again
    // each time, as the count below checks.
    std::this_thread::sleep_for(3s);
    const auto messages = m_events.messages;
    EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "real/a.pdf", 1));
    EXPECT_FALSE(fs::exists(key.string() + ".p7s"));
    for (int id = 1; id <= 9; ++id)
        EXPECT_LE(std::ranges::count(messages, CMsg::Format(msg::TaskReceived, "Finance(north)", id)), 1);
    EXPECT_EQ(std::ranges::count(messages, CMsg::Text(msg::TaskLeadsNowhere)), 5);
    // Now the folder of task 4 appears, and the fourth digit goes from 1 to 3 without a new task.
    // Task 9 goes on waiting.
    fs::create_directories(m_home / "share/new");
    Pdf("share/new/a.pdf");
    Become("443344441");
}

// Who changes them meanwhile would else bring one document to the place of another.
TEST_F(Node, LinksAreFollowedOnce) {
    namespace fs = std::filesystem;
    for (const char* folder : {"one", "two"}) {
        fs::create_directory(m_home / folder);
        Pdf(std::string(folder) + "/a.pdf");
    }
    fs::create_directory_symlink("one", m_home / "link");
    Add(1, m_home / "link/a.pdf");
    // Acts when task 1 is announced, so the link changes its target between the first look at the
    // path and the signing. The server has to stay with the file in folder one that it found at
    // first.
    Colleague colleague;
    colleague.event = CMsg::Format(msg::TaskReceived, "Finance(north)", 1);
    colleague.act = [&] {
        fs::remove(m_home / "link");
        fs::create_directory_symlink("two", m_home / "link");
    };
    m_core->RegisterEventLogger(&colleague);
    ASSERT_NO_FATAL_FAILURE(Serve());
    Become("3");
    // The core holds a pointer to this local object, so it's taken out before the object ends.
    m_core->UnregisterEventLogger(&colleague);
    EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "one/a.pdf", 1));
    // The other document has to be the same octet for octet, not merely unsigned.
    EXPECT_EQ(platform::textOf(lab::readFile(m_home / "two/a.pdf")), lab::onePagePdf("two/a.pdf"));
}

// Another server has signed the others since the tasks were read, and one was fetched with its folder.
TEST_F(Node, TasksAreTakenAsTheyAreByThen) {
    // Changes the rows from within the log call for task 1, when the server has already read the
    // list but hasn't come to the later tasks. It has to look at their rows again before it signs
    // them.
    struct Other : ILogTarget {
        const lab::Postgres* postgres = nullptr;
        void Initialize(IEngineHost*) override {}
        void LogEvent(event::Severity, event::Module, const wxString&, const wxString& message) override {
            if (message == CMsg::Format(msg::TaskReceived, "Finance(north)", 1))
                postgres->sql("UPDATE tasks SET statusid = 3 WHERE id > 1");
        }
    } other;
    other.postgres = &m_postgres;
    Add(1, Pdf("a.pdf"));
    Add(2, Pdf("b.pdf"));
    Add(3, m_home / "fetched/c.pdf");
    m_core->RegisterEventLogger(&other);
    ASSERT_NO_FATAL_FAILURE(Serve());
    Become("333");
    // The first check may be met by the update above alone. A second later the server has had time
    // to spoil it, for instance by failing task 3, whose file isn't there.
    std::this_thread::sleep_for(1s);
    Become("333");
    // Ends the core before other, to which it holds a pointer.
    m_core.reset();
    EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "a.pdf", 1));
    EXPECT_FALSE(lab::pdfSignaturesValid(m_home / "b.pdf", 1));
}

TEST_F(Node, WhatAKilledServerWasReplacingComesBack) {
    const std::string file = Pdf("a.pdf");
    // Leaves the folder as a server does that dies between moving the original aside and putting
    // the signed copy in its place: nothing has the proper name, and the hidden name is built from
    // path and inode.
    std::filesystem::rename(file, platform::hiddenName(file, platform::fileFacts(file)->inode));
    Add(1, file);
    ASSERT_NO_FATAL_FAILURE(Serve());
    Become("3");
    EXPECT_TRUE(lab::pdfSignaturesValid(file));
}

// Which is added by writing the signed copy once more.
TEST_F(Node, WaitsWhileThereIsNoRoomForProof) {
    std::filesystem::create_directory(m_home / "disk");
    const lab::FullDisk disk(m_home / "disk");
    if (!disk) GTEST_SKIP() << "needs a disk of its own";
    disk.makeRoom();
    // Remounting changes the size of the disk while its files stay in place.
    const auto resize = [&](const char* size) {
        ::mount("tmpfs", (m_home / "disk").c_str(), "tmpfs", MS_REMOUNT, size);
    };
    // The document has a little over 5 MB. With 12 MiB there is room for it and for one signed
    // copy, but not for a third file of this size, which the addition needs; 40 MiB hold them all.
    resize("size=12m");
    const std::string file = m_home / "disk/a.pdf";
    lab::writeFile(file, platform::bytesOf(lab::onePagePdf(std::string(5'000'000, 'x'))));
    Add(1, file);
    const std::string properties =
        "<properties><pdfsignature><adddssinfos>true</adddssinfos></pdfsignature></properties>";
    ASSERT_NO_FATAL_FAILURE(Serve(properties));
    // The status is still 1 after two seconds, so the lack of room makes the task wait and not
    // fail.
    std::this_thread::sleep_for(2s);
    Become("1");
    resize("size=40m");
    Become("3");
    EXPECT_THAT(m_events.messages, Contains(CMsg::Text(msg::DiskFull)));
}

TEST_F(Node, SaysWhyItSignsNothingRemotely) {
    const lab::Background gateway("gateway.py", {lab::get().file("").string(), m_home / "requests"});
    ASSERT_NO_FATAL_FAILURE(
        Serve("<remotesignature><activated>true</activated><serviceendpoint><port>" +
              std::to_string(gateway.port()) +
              "</port></serviceendpoint><account><username>user</username><password>secret"
              "</password></account></remotesignature>"));
    EXPECT_NE(m_core->GetStatus(), QuillmarkCore::Running);
    EXPECT_THAT(m_events.messages, Contains(CMsg::Text(msg::OnlySignsLocally)));
    // The log gives the particular reason; the general message about a session that didn't start
    // would hide it.
    EXPECT_THAT(m_events.messages, Not(Contains(CMsg::Text(msg::SessionNotStarted))));
}
