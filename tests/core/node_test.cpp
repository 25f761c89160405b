// Nodes that share a database: their tasks name files, which are signed in their places.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <thread>

#include "core/src/vocabulary/Msg.h"
#include "tests/core/CoreFixture.h"
#include "tests/lab/Postgres.h"
#include "tests/lab/Server.h"

using namespace std::chrono_literals;
using testing::Contains;

TEST_F(Core, NodesSignTheFilesThatTheirTasksName) {
    lab::Postgres postgres;
    const auto pdf = [this](const char* name) { return (m_home / name).string(); };
    for (const char* name : {"a.pdf", "b.pdf", "c.pdf"})
        lab::writeFile(pdf(name), platform::bytesOf(lab::onePagePdf(name)));
    ::chmod(pdf("a.pdf").c_str(), 0640);
    postgres.sql(
        "CREATE TABLE sites (id int, name text); CREATE TABLE queues (id int, name text, comment text);"
        "CREATE TABLE engines (id int, name text, comment text, statusid int);"
        "CREATE TABLE tasks (id bigint, engineid int, queueid int, filename text, statusid int);"
        "INSERT INTO sites VALUES (1, 'Berlin'); INSERT INTO queues VALUES (7, 'Finance', 'north'), (8, 'X', "
        "NULL);"
        "INSERT INTO engines VALUES (2, 'Node', NULL, 1);"
        "INSERT INTO tasks VALUES (1, 2, 7, '" +
        pdf("a.pdf") + "', 1), (2, 2, 9, '" + pdf("missing.pdf") + "', 1), (3, 3, 7, '" + pdf("b.pdf") +
        "', 1), (4, 2, 7, '" + pdf("b.pdf") + "', 2)");
    const auto statuses = [&](const std::string& expected) {
        std::string found;
        for (int i = 0; i < 500 && found != expected; ++i) {
            std::this_thread::sleep_for(20ms);
            found = postgres.sql("SELECT string_agg(statusid::text, '' ORDER BY id) FROM tasks");
            found = found.substr(0, found.find('\n'));
        }
        EXPECT_EQ(found, expected);
    };
    const std::string config =
        "<configuration><core><operationmode>QMPRO</operationmode><cspmode>WINDOWS_CERTSTORE</cspmode>"
        "<signature><mapping><pdf>PDF_SIG</pdf></mapping></signature><session><autostart><active>true</"
        "active>"
        "<searchstrategy>VALID_FIRST_CERT</searchstrategy></autostart></session></core><quillmarkpro>"
        "<site-id>1</site-id><node-id>2</node-id><queuedatabase><dsn>" +
        postgres.dsn() + "</dsn><user>" + postgres.user + "</user><password type='none'>" +
        postgres.password + "</password></queuedatabase></quillmarkpro></configuration>";
    ASSERT_TRUE(platform::writeFile(m_home / "config2.xml", platform::bytesOf(config)));
    m_core->StartApp(true);
    ASSERT_EQ(m_core->GetStatus(), QuillmarkCore::Running);
    statuses("3412");
    EXPECT_TRUE(lab::pdfSignaturesValid(pdf("a.pdf")));
    EXPECT_EQ(std::filesystem::status(pdf("a.pdf")).permissions(), std::filesystem::perms(0640));

    // Away for a while, and then it refuses what became of a document: it's signed once.
    postgres.stop();
    std::this_thread::sleep_for(2500ms);
    postgres.start();
    postgres.sql(
        "CREATE FUNCTION refuse() RETURNS trigger AS $$ BEGIN RAISE 'no'; END $$ LANGUAGE plpgsql;"
        "CREATE TRIGGER refusing BEFORE UPDATE ON tasks EXECUTE FUNCTION refuse();"
        "INSERT INTO tasks VALUES (5, 2, 7, '" +
        pdf("c.pdf") + "', 1)");
    for (int i = 0; !lab::pdfWholeAndSigned(pdf("c.pdf")) && i < 100; ++i) std::this_thread::sleep_for(100ms);
    std::this_thread::sleep_for(2500ms);
    postgres.sql("DROP TRIGGER refusing ON tasks");
    statuses("34123");
    EXPECT_TRUE(lab::pdfSignaturesValid(pdf("c.pdf"), 1));

    m_core->Pause();
    EXPECT_EQ(postgres.sql("SELECT statusid FROM engines"), "4\n");
    m_core->Stop();
    EXPECT_EQ(postgres.sql("SELECT statusid FROM engines"), "3\n");
    m_core.reset();
    EXPECT_EQ(postgres.sql("SELECT statusid FROM engines"), "1\n");
    EXPECT_THAT(m_events.messages, Contains(CMsg::Format(msg::TaskReceived, "Finance(north)", 1)));
    EXPECT_THAT(m_events.messages, Contains(CMsg::Format(msg::TaskReceived, "<unknown>", 2)));
    EXPECT_EQ(std::ranges::count(m_events.messages, CMsg::Text(msg::NodeDatabaseError)), 1);
}
