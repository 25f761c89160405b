// Documents that a front end hands in by a PostgreSQL database, reached as in an installation.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/resource.h>

#include <fstream>
#include <regex>
#include <thread>

#include "apiext/src/CertRaw.h"
#include "core/src/engines/queue/SOAPEngine.h"
#include "core/src/engines/queue/SOAPEngineWorker.h"
#include "core/src/remotesign/RemoteSignDocument.h"
#include "core/src/vocabulary/Msg.h"
#include "tests/core/CoreFixture.h"
#include "tests/lab/Background.h"
#include "tests/lab/FailingSync.h"
#include "tests/lab/FullDisk.h"
#include "tests/lab/Server.h"
#include "tests/lab/TaskQueue.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::Contains;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

std::string Text(const fs::path& file) {
    return std::string(platform::textOf(lab::readFile(file)));
}

// Counts the entry that each PDF signature has, by searching the raw octets. It doesn't check the
// signatures, so the tests combine it with a real check where the validity matters.
int SignaturesIn(const fs::path& pdf) {
    const std::string content = Text(pdf);
    int found = 0;
    for (size_t at = 0; (at = content.find("/ByteRange", at)) != content.npos; ++at) ++found;
    return found;
}

// The tests of this suite share one database server, as starting it takes time, and each makes its
// own tables in it with lab::TaskQueue. Documents lie in the folder spool of the test's home. The
// core runs in this process; a second server, where a test needs one, is a process of its own that
// can be killed.
class Queue : public Core {
protected:
    static void SetUpTestSuite() { s_postgres.emplace(); }
    static void TearDownTestSuite() { s_postgres.reset(); }

    Queue() { fs::create_directory(m_home / "spool"); }
    // Several tests shorten this static value so that the worker's pauses pass quickly. It's put
    // back here, as it would else last into the next test.
    ~Queue() override { CSOAPEngineWorker::second = 1s; }

    // With the key that auto-start finds first.
    void Serve(bool severalServers = false, const std::string& signature = "",
               const std::string& pdfMode = "PDF_SIG") {
        // The parameter signature goes inside the signature element after the mapping, and pdfMode
        // says how PDFs are signed. The queue's own settings come from lab::TaskQueue, so that
        // they fit the tables it makes.
        const std::string config =
            "<configuration><core><operationmode>SOAP</operationmode><cspmode>WINDOWS_CERTSTORE</cspmode>"
            "<signature><mapping><pdf>" +
            pdfMode + "</pdf><image>CONVERT_IMAGE</image><binary>SMIME_DETACHED</binary></mapping>" +
            signature +
            "</signature>"
            "<session><autostart><active>true</active><certificate>C1</"
            "certificate><searchstrategy>VALID_FIRST_CERT</searchstrategy>"
            "</autostart></session></core>" +
            lab::TaskQueue::settings(*s_postgres, severalServers) + "</configuration>";
        ASSERT_TRUE(platform::writeFile(m_home / "config2.xml", platform::bytesOf(config)));
        m_core->StartApp(true);
    }
    static void Reach(CSOAPNodeDescriptor& settings) {
        settings.SetDSN(s_postgres->dsn());
        settings.SetUser(lab::Postgres::user);
        settings.SetPassword(lab::Postgres::password);
    }
    // The service is reached by this gateway.
    void ServeRemotely(const lab::Background& gateway, const std::string& connector = "SIGNME") {
        // Set before the core starts, so that the worker has the short pause from its first round
        // on.
        CSOAPEngineWorker::second = 100ms;
        Serve(false, "<remotesignature><activated>true</activated><connector>" + connector +
                         "</connector><serviceendpoint><port>" + std::to_string(gateway.port()) +
                         "</port></serviceendpoint><account><username>user</username><password>secret"
                         "</password></account></remotesignature>");
    }
    std::string Sql(const std::string& statement) const { return s_postgres->sql(statement); }
    std::string Row(int id, const char* columns = "statusid") const {
        return Sql(std::string("SELECT ") + columns + " FROM tasks WHERE id = " + std::to_string(id));
    }
    // Waits for a row that isn't ready or in work any more.
    std::string Result(int id) const {
        // Gives status, process result and message in one line, such as "6|0|". A status above
        // InWork ends the waiting, which also holds for states between two steps, such as a TAN
        // that is needed; tasks that pass through those are watched with Becomes.
        for (int i = 0; i < 1000; ++i) {
            const int status = std::atoi(Row(id).c_str());
            if (status > QueueTask::InWork) return Row(id, "statusid, processresult, remotemsg");
            std::this_thread::sleep_for(20ms);
        }
        return "nothing";
    }
    // Looks every 50 ms for about 15 seconds. A state that passes more quickly can be missed, so
    // this suits states that last or that wait for the test. If it fails, the row's message is
    // shown as well.
    void Becomes(int id, int status) const {
        const std::string expected = std::to_string(status) + "\n";
        std::string now;  // the server may go on at once
        for (int i = 0; (now = Row(id)) != expected && i < 300; ++i) std::this_thread::sleep_for(50ms);
        EXPECT_EQ(now, expected) << id << ": " << Row(id, "remotemsg");
    }
    // The database doesn't take these changes of rows, until TakeAll.
    void Refuse(const std::string& changes, const std::string& state) const {
        // The condition is SQL and may name the new row, as in NEW.id = 12. Inserts still pass.
        // The state is the SQLSTATE that the server under test gets to see and may judge by.
        Sql("CREATE FUNCTION refuse() RETURNS trigger AS $$ BEGIN RAISE SQLSTATE '" + state +
            "'; END $$ LANGUAGE plpgsql;"
            "CREATE TRIGGER refusing BEFORE UPDATE ON tasks FOR EACH ROW WHEN (" +
            changes + ") EXECUTE FUNCTION refuse()");
    }
    // The trigger goes first, as PostgreSQL keeps a function that a trigger still uses.
    void TakeAll() const { Sql("DROP TRIGGER refusing ON tasks; DROP FUNCTION refuse"); }

    std::vector<std::string> HiddenFiles() const {
        std::vector<std::string> found;
        // The iterator lists names with a leading dot, too. These are the files that servers keep
        // beside the documents, so an empty result means that nothing was left behind.
        for (const auto& entry : fs::directory_iterator(m_home / "spool"))
            if (const std::string name = entry.path().filename(); name.starts_with('.'))
                found.push_back(name);
        return found;
    }

    // An optional, so that the database starts with the suite and not already when the program
    // loads.
    static inline std::optional<lab::Postgres> s_postgres;
};

}

// The columns grew with the versions, and a statement that names a missing column fails as a
// whole. So each version is read and written here with just the columns it has.
TEST_F(Queue, EachVersionOfTheSchema) {
    for (const int version : {9, 12, 14, 15, 16}) {
        SCOPED_TRACE(version);
        const lab::TaskQueue tables(*s_postgres, m_home / "spool", version);
        tables.add(1, "a.pdf", "",
                   version < 13
                       ? std::vector<std::pair<std::string, std::string>>{}
                       : std::vector<std::pair<std::string, std::string>>{{"settingsfile", "a.xml"}});
        CSOAPNodeDescriptor settings;
        Reach(settings);
        QueueDatabase queue(settings, true);
        EXPECT_EQ(queue.ReadVersion(), version);
        // Chooses the engine for the calls after it: SelectTasks and UpdateEngineStatus are given
        // no id.
        EXPECT_EQ(queue.UseEngine(7).name, wxString("Front"));
        const auto tasks = queue.SelectTasks(QueueTask::Ready, 10);
        ASSERT_EQ(tasks.size(), 1u);
        EXPECT_EQ(tasks[0].settingsFile, version < 13 ? "" : "a.xml");

        const std::string columns = std::string("statusid, starttime IS NULL") +
                                    (version >= 11 ? ", length(version)" : "") +
                                    (version >= 12 ? ", lastruntime IS NULL" : "") +
                                    (version >= 15 ? ", batchsigningsupported" : "") +
                                    (version >= 16 ? ", isremotesignengine, remotesignconnector" : "");
        const auto row = [&] { return Sql("SELECT " + columns + " FROM engines"); };
        // The version text of 120 characters is longer than its column, and the apostrophe would
        // end a literal if it weren't handled.
        const QueueDatabase::Server server{wxString('v', 120), true, true, "SIGNME.it's"};
        // Builds the row as the version has it. For 12 with "2|f" and "|t" this gives "2|f|50|t":
        // running, started, the version text cut to 50, no last run yet. For 16 it's
        // "2|f|100|t|1|1|SIGNME.it's".
        const auto expected = [&](const char* start, const char* lastRun, const char* remote) {
            return start +
                   (version < 11   ? std::string()
                    : version < 14 ? "|50"
                                   : "|100") +
                   (version < 12 ? "" : lastRun) + (version < 15 ? "" : "|1") + (version < 16 ? "" : remote) +
                   "\n";
        };
        queue.UpdateEngineStatus(QueueDatabase::Running, server);
        EXPECT_EQ(row(), expected("2|f", "|t", "|1|SIGNME.it's"));
        queue.UpdateEngineStatus(QueueDatabase::Paused, server);
        // The status update before it leaves the last run empty; this call alone fills it, which
        // turns the "|t" into "|f".
        queue.UpdateEngineLastRunTime(QueueDatabase::Paused);
        EXPECT_EQ(row(), expected("3|f", "|f", "|1|SIGNME.it's"));
        queue.UpdateEngineStatus(QueueDatabase::Stopped, server);
        // Stopping empties the start time again. The rest of the row isn't looked at.
        EXPECT_THAT(row(), StartsWith("1|t"));
    }
}

// One run over many kinds of task: good ones, broken ones, ones that lead out of the spool folder
// and ones that aren't this server's. Afterwards it checks pausing, and what is cleared away on
// stopping.
TEST_F(Queue, EachTaskGetsItsResult) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    const fs::path spool = m_home / "spool", certificate = m_home / "signer.cer";
    // The server puts its signing certificate at this path when it starts and takes it away when
    // it stops. Both are checked below.
    Sql("UPDATE engines SET signcertfile = '" + certificate.string() + "'");
    const std::string page = lab::onePagePdf("page");
    tables.add(1, "it's; DROP TABLE tasks.pdf", page, {{"reason", "it's"}, {"location", "Köln"}});
    tables.add(2, "letter.txt", "letter");
    // Has nothing but the header of a PDF, so it has to end as failed, with 7.
    tables.add(3, "broken.pdf", "%PDF-1.7");
    lab::writeFile(
        spool / "place.xml",
        platform::bytesOf("<signatureposition><anchor>topleft</anchor><coordinates x='50' y='150' "
                          "width='200' height='100'/><signatureappearance width='200' height='100'>"
                          "<field content='Approved' width='150' height='20'/></signatureappearance>"
                          "</signatureposition>"));
    lab::writeFile(spool / "settings.xml",
                   platform::bytesOf("<signaturesettings><documentsettings><location>Bonn</location>"
                                     "</documentsettings></signaturesettings>"));
    // Both files are named without a folder and lie in the spool folder beside the document.
    tables.add(9, "shown.pdf", page, {{"signposfilename", "place.xml"}, {"settingsfile", "settings.xml"}});
    lab::writeFile(m_home / "outside.pdf", platform::bytesOf(page));
    // Task 4 names an existing file outside the spool folder and task 5 names none; both get the
    // same answer. Task 6 belongs to engine 8, and task 7 has status 1 where 2 is ready.
    Sql("INSERT INTO tasks (id, engineid, statusid, localfilename) VALUES (4, 7, 2, '../outside.pdf'), "
        "(5, 7, 2, NULL), (6, 8, 2, 'letter.txt'), (7, 7, 1, 'letter.txt')");
    ASSERT_NO_FATAL_FAILURE(Serve());
    EXPECT_THAT(Result(1), StartsWith("6|0|"));
    EXPECT_THAT(Result(2), StartsWith("6|0|"));
    EXPECT_THAT(Result(3), StartsWith("7|"));
    EXPECT_THAT(Result(4), StartsWith("7|0|Das Dokument liegt nicht"));
    EXPECT_THAT(Result(5), StartsWith("7|0|Das Dokument liegt nicht"));
    EXPECT_EQ(Row(6) + Row(7), "2\n1\n");  // not ours, not ready

    EXPECT_TRUE(lab::pdfSignaturesValid(spool / "it's; DROP TABLE tasks.pdf"));
    EXPECT_THAT(Text(spool / "it's; DROP TABLE tasks.pdf"), HasSubstr("/Reason (it's)"));
    // The text file falls under the mapping for binaries, so the document stays as it is and its
    // signature lies beside it.
    EXPECT_TRUE(lab::cmsVerifies(spool / "letter.txt.p7s", spool / "letter.txt"));
    EXPECT_THAT(Result(9), StartsWith("6|0|"));
    EXPECT_TRUE(lab::pdfSignaturesValid(spool / "shown.pdf"));
    EXPECT_THAT(Text(spool / "shown.pdf"), HasSubstr("/Location (Bonn)"));
    // The visible signature is an annotation of the page. Flattening makes it part of the page's
    // content, where pdftotext finds its words.
    lab::run({"qpdf", "--flatten-annotations=all", spool / "shown.pdf", m_home / "flat.pdf"});
    EXPECT_THAT(lab::run({"pdftotext", m_home / "flat.pdf", "-"}).text, HasSubstr("Approved"));
    // The refused document outside is unchanged, octet for octet.
    EXPECT_EQ(Text(m_home / "outside.pdf"), page);
    EXPECT_EQ(lab::readFile(certificate), lab::get().der("rsa"));
    EXPECT_EQ(Sql("SELECT statusid, remotesignconnector <> '' FROM engines"), "2|t\n");

    m_core->Pause();
    EXPECT_EQ(Sql("SELECT statusid FROM engines"), "3\n");
    tables.add(8, "later.pdf", page);
    // Longer than the worker's pause of one second, so a server that ignored being paused would
    // have taken the task by now.
    std::this_thread::sleep_for(1500ms);
    EXPECT_EQ(Row(8), "2\n");
    m_core->Resume();
    EXPECT_THAT(Result(8), StartsWith("6|0|"));
    m_core->Stop();
    EXPECT_EQ(Sql("SELECT statusid, starttime FROM engines"), "1|\n");
    EXPECT_FALSE(fs::exists(certificate));
    EXPECT_THAT(HiddenFiles(), IsEmpty());
}

// The database may name any file for the certificate.
TEST_F(Queue, NoOtherFileGivesWayToTheCertificate) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    const fs::path key = m_home / "key.pem";
    lab::writeFile(key, platform::bytesOf("private"));
    // Points the certificate's path at a file that is there already and isn't a certificate.
    Sql("UPDATE engines SET signcertfile = '" + key.string() + "'");
    ASSERT_NO_FATAL_FAILURE(Serve());
    // Checked twice, since there are two chances to harm it: writing the certificate at the start,
    // and removing it at the stop.
    EXPECT_EQ(Text(key), "private");
    m_core->Stop();
    EXPECT_EQ(Text(key), "private");
}

// It would be trusted from then on.
TEST_F(Queue, TheCertificateDoesNotGoAmongTheAuthorities) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    const fs::path folder = m_home / "authorities";
    fs::create_directory(folder);
    // The folder is also the one from which the server takes the authorities for its certificate
    // chain.
    for (const char* name : {"root", "ca"})
        lab::writeFile(folder / (std::string(name) + ".cer"), lab::get().der(name));
    // The first name would replace an authority, the second would add one. In both cases the
    // server has to do without the file and still run.
    for (const char* name : {"ca.cer", "new.cer"}) {
        Sql("UPDATE engines SET signcertfile = '" + (folder / name).string() + "'");
        ASSERT_NO_FATAL_FAILURE(
            Serve(false, "<addcertchaintosignature>true</addcertchaintosignature><sslcapath>" +
                             folder.string() + "</sslcapath>"));
        EXPECT_EQ(m_core->GetStatus(), QuillmarkCore::Running);
        m_core->Stop();
    }
    EXPECT_EQ(lab::readFile(folder / "ca.cer"), lab::get().der("ca"));
    EXPECT_FALSE(fs::exists(folder / "new.cer"));
}

TEST_F(Queue, SeveralServersSignEachDocumentOnceThoughOneIsPausedAndOneKilled) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    const fs::path certificate = m_home / "signer.cer";
    Sql("UPDATE engines SET signcertfile = '" + certificate.string() + "'");
    // Enough that the first server is still at work when it is killed after the first result.
    constexpr int tasks = 50;
    for (int i = 0; i < tasks; ++i) tables.add(i, std::to_string(i) + ".pdf", lab::onePagePdf("page"));
    // The second server gets its settings by replacing texts in a ready configuration: the mode
    // becomes SOAP, and the queue's settings go in before the element filestoreengine.
    lab::Server other(
        {{"FILESTORE", "SOAP"},
         {"<filestoreengine>", lab::TaskQueue::settings(*s_postgres, true) + "<filestoreengine>"}});
    other.start();
    // The kill has to come in the middle: after one document is processed, so that the server is
    // surely signing, and before all are.
    for (int i = 0; tables.count(QueueTask::Processed) == 0 && i < 1000; ++i)
        std::this_thread::sleep_for(5ms);
    // SIGKILL leaves no time to put anything in order, so rows in work and claim files stay behind
    // for the others to pick up.
    other.stop(SIGKILL);
    ASSERT_NO_FATAL_FAILURE(Serve(true));
    other.start();
    // While this server pauses, the restarted one goes on alone. Documents in work at that moment
    // mustn't be taken up by both.
    m_core->Pause();
    std::this_thread::sleep_for(300ms);
    m_core->Resume();
    EXPECT_TRUE(tables.finishes(tasks))
        << Sql("SELECT id, statusid, remotemsg FROM tasks WHERE statusid <> 6");
    for (int i = 0; i < tasks; ++i) {
        const fs::path pdf = m_home / "spool" / (std::to_string(i) + ".pdf");
        // The count shows a document that two servers signed one after the other, which a mere
        // check of validity would let pass.
        EXPECT_EQ(SignaturesIn(pdf), 1) << pdf;
        EXPECT_TRUE(lab::pdfWholeAndSigned(pdf)) << pdf;
    }

    // Their row and the certificate's file are there until the last one stops.
    const char* row = "SELECT statusid, starttime IS NULL, remotesignconnector IS NULL FROM engines";
    // The row still says running, with a start time and a connector, since this core is on the
    // same engine.
    EXPECT_EQ(other.stop(SIGTERM), 0);
    EXPECT_EQ(Sql(row), "2|f|f\n");
    EXPECT_TRUE(fs::exists(certificate));
    m_core->Stop();
    EXPECT_EQ(Sql(row), "1|t|t\n");
    EXPECT_FALSE(fs::exists(certificate));
}

// A server was killed when the signed document stood in its place and the row didn't say so yet.
TEST_F(Queue, DocumentsOfKilledServersAreNotSignedAgain) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    const fs::path spool = m_home / "spool";
    tables.add(1, "signed.pdf", "signed");
    tables.add(2, "unsigned.pdf", lab::onePagePdf("page"));
    tables.add(3, "busy.pdf", lab::onePagePdf("page"));
    // Each pass plays a server that announces a copy as the signed document and then dies. For
    // signed.pdf the copy has got its place; for unsigned.pdf it is thrown away, so the file there
    // isn't the announced one. The claim is given up at the end of each pass.
    for (const char* name : {"signed.pdf", "unsigned.pdf"}) {
        TaskClaim claim(spool, name[0] == 's' ? 1 : 2);
        fs::copy_file(spool / name, spool / ".copy");
        ASSERT_TRUE(claim.Announce(spool / ".copy", spool / name, spool / name));
        if (name[0] == 's') fs::rename(spool / ".copy", spool / name);
        fs::remove(spool / ".copy");
    }
    // Front ends have deleted the row of one, and the other was killed when its row said all.
    const fs::path pdf = spool / "signed.pdf";
    // Two claims that serve nobody: task 98 has no row, and the row of 99 says processed. Both
    // have to be cleared away.
    for (const int task : {98, 99}) ASSERT_TRUE(TaskClaim(spool, task).Announce(pdf, pdf, pdf));
    Sql("INSERT INTO tasks (id, engineid, statusid) VALUES (99, 7, 6)");
    // Held until the test ends, like the claim of a server that is still at work. So task 3 is
    // left alone, and its claim is the one hidden file that remains.
    const TaskClaim alive(spool, 3);
    Sql("UPDATE tasks SET statusid = 4 WHERE id < 3; UPDATE tasks SET statusid = 3 WHERE id = 3");
    ASSERT_NO_FATAL_FAILURE(Serve());
    // The content is no PDF and couldn't be signed, so a good result without a message can come
    // only from the announcement.
    EXPECT_EQ(Result(1), "6|0|\n");
    EXPECT_THAT(Result(2), StartsWith("6|0|"));
    EXPECT_EQ(Text(spool / "signed.pdf"), "signed");
    // Here the announced copy never got its place, so the document had to be signed after all.
    EXPECT_EQ(SignaturesIn(spool / "unsigned.pdf"), 1);
    EXPECT_EQ(Row(3), "3\n");
    m_core->Stop();
    EXPECT_EQ(HiddenFiles(), std::vector<std::string>{".task-3.claim"});
}

// Two servers had read the row as ready. One was killed with it, and then the other tries to claim it.
TEST_F(Queue, LateClaimsLeaveWhatAKilledServerHasSigned) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    const fs::path spool = m_home / "spool";
    tables.add(1, "a.pdf", "signed");
    {
        // Announces the document itself as the signed one. The end of the scope gives up the claim
        // but leaves what was announced.
        TaskClaim killed(spool, 1);
        ASSERT_TRUE(killed.Announce(spool / "a.pdf", spool / "a.pdf", spool / "a.pdf"));
    }
    // A trigger before the update that returns NULL makes PostgreSQL skip the row without an
    // error, as if another server had been quicker. The sequence counts the attempts, since its
    // value outlasts a rollback.
    Sql("CREATE SEQUENCE tries; CREATE FUNCTION skip() RETURNS trigger AS "
        "$$ BEGIN PERFORM nextval('tries'); RETURN NULL; END $$ LANGUAGE plpgsql;"
        "CREATE TRIGGER skipping BEFORE UPDATE ON tasks FOR EACH ROW EXECUTE FUNCTION skip()");
    CSOAPEngineWorker::second = 50ms;
    ASSERT_NO_FATAL_FAILURE(Serve(true));
    // As soon as the sequence was used once, the server has tried to claim the row and got
    // nothing.
    for (int i = 0; Sql("SELECT is_called FROM tries") == "f\n" && i < 1000; ++i)
        std::this_thread::sleep_for(10ms);
    m_core->Stop();
    // Now the row says in work, as the killed server left it. What that server announced must have
    // survived the failed claim, or the document would be signed again.
    Sql("DROP TRIGGER skipping ON tasks; DROP FUNCTION skip; DROP SEQUENCE tries;"
        "UPDATE tasks SET statusid = 4");
    m_core->Start(true);
    EXPECT_EQ(Result(1), "6|0|\n");
    EXPECT_EQ(Text(spool / "a.pdf"), "signed");
}

TEST_F(Queue, GoesOnWhenTheDatabaseIsBackAndEndsWhenItStaysAway) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    CSOAPEngineWorker::second = 100ms;
    ASSERT_NO_FATAL_FAILURE(Serve());
    // The outage lasts a few of the worker's rounds, which are 100 ms here, and has to end without
    // help from outside.
    s_postgres->stop();
    std::this_thread::sleep_for(300ms);
    s_postgres->start();
    tables.add(1, "a.pdf", lab::onePagePdf("page"));
    EXPECT_THAT(Result(1), StartsWith("6|0|"));

    // A frozen database answers nothing and closes nothing, so Stop has to give up on it by a
    // limit of time.
    s_postgres->freeze();
    std::this_thread::sleep_for(300ms);
    const auto start = std::chrono::steady_clock::now();
    m_core->Stop();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 13s);
    s_postgres->thaw();
    ASSERT_EQ(m_core->Start(true), QuillmarkCore::Success);

    // The server's patience is counted in this unit, so with 1 ms it's used up within the test.
    CSOAPEngineWorker::second = 1ms;
    s_postgres->stop();
    for (int i = 0; m_core->GetStatus() == QuillmarkCore::Running && i < 2000; ++i)
        std::this_thread::sleep_for(10ms);
    EXPECT_EQ(m_core->GetStatus(), QuillmarkCore::Stopped);
    // Stopped for the moment, but the core knows that it is to start again; a successful start
    // ends this.
    EXPECT_TRUE(m_core->IsWaiting());
    s_postgres->start();
    EXPECT_EQ(m_core->Start(true), QuillmarkCore::Success);
    EXPECT_FALSE(m_core->IsWaiting());
    // Ends the threads of the core before its messages are read.
    m_core.reset();
    // The message carries a detail of the database after its fixed beginning, so only the
    // beginning is compared.
    EXPECT_TRUE(std::ranges::any_of(m_events.messages, [](const wxString& message) {
        return message.StartsWith(CMsg::Format(msg::QueueError, ""));
    }));
}

TEST_F(Queue, ServersOutlastTheirDatabaseButNotAWrongConfiguration) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    tables.add(1, "a.pdf", lab::onePagePdf("page"));
    const std::string settings = lab::TaskQueue::settings(*s_postgres);
    // The queue's settings are put in before filestoreengine, as the configuration at hand is one
    // for that mode.
    const auto changes = [](const std::string& queue) {
        return std::vector<std::pair<std::string, std::string>>{
            {"FILESTORE", "SOAP"}, {"<filestoreengine>", queue + "<filestoreengine>"}};
    };
    // Both servers start without a database. For one it's merely away, so it has to wait; the
    // other asks for a data source whose name has a "no" before it, which waiting can't mend.
    s_postgres->stop();
    lab::Server server(changes(settings)),
        misled(changes(std::regex_replace(settings, std::regex("<dsn>"), "<dsn>no")));
    server.start();
    misled.start();
    // No signal is sent, so the exit code 1 is the server's own.
    EXPECT_EQ(misled.stop(0), 1) << misled.output();  // by itself
    while (server.output().find("could not be established") == std::string::npos)
        std::this_thread::sleep_for(20ms);
    s_postgres->start();
    EXPECT_TRUE(tables.finishes(1)) << server.output();
    EXPECT_EQ(server.stop(SIGTERM), 0);
}

// A result that the database refuses is told later; the document is not signed again meanwhile, unless a
// client has put another one in its place.
TEST_F(Queue, SignsOnceWhatTheDatabaseDoesNotTakeBack) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    // Refuses each change of a row, so a signed document goes on looking ready to the server in
    // each round.
    Refuse("TRUE", "P0001");
    CSOAPEngineWorker::second = 50ms;
    const fs::path spool = m_home / "spool";
    tables.add(1, "a.pdf", lab::onePagePdf("page"));
    tables.add(2, "b.pdf", lab::onePagePdf("older"));
    tables.add(3, "c.txt", "older");
    ASSERT_NO_FATAL_FAILURE(Serve());
    const auto areSigned = [&] {
        return SignaturesIn(spool / "a.pdf") > 0 && SignaturesIn(spool / "b.pdf") > 0 &&
               fs::exists(spool / "c.txt.p7s");
    };
    for (int i = 0; !areSigned() && i < 1000; ++i) std::this_thread::sleep_for(10ms);
    // Ten rounds of 50 ms in which a server that believes the row alone would sign the documents
    // again.
    std::this_thread::sleep_for(500ms);
    EXPECT_EQ(Row(1), "2\n");
    // Replaces two of the three signed documents before their results are told. The one for a.pdf
    // still holds, while b.pdf and c.txt have to be signed in their newer form.
    lab::writeFile(spool / "b.pdf", platform::bytesOf(lab::onePagePdf("newer")));
    lab::writeFile(spool / "c.txt", platform::bytesOf("newer"));
    TakeAll();
    for (const int id : {1, 2, 3}) EXPECT_THAT(Result(id), StartsWith("6|0|"));
    EXPECT_EQ(SignaturesIn(spool / "a.pdf"), 1);
    EXPECT_EQ(SignaturesIn(spool / "b.pdf"), 1);
    EXPECT_THAT(Text(spool / "b.pdf"), HasSubstr("newer"));
    // The signature file from the older text would still be there, but it wouldn't fit the newer
    // one.
    EXPECT_TRUE(lab::cmsVerifies(spool / "c.txt.p7s", spool / "c.txt"));
}

// The row can't say so when the server ends.
TEST_F(Queue, ConvertedImagesOfKilledServersAreNotSignedAgain) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    const fs::path pdf = m_home / "spool/a.tif.pdf";
    // A grey image of 20 by 20 pixels, one octet each, hence the 400. From it ppm2tiff makes the
    // TIFF that the task hands in.
    lab::writeFile(m_home / "page.pgm", platform::bytesOf("P5 20 20 255\n" + std::string(400, 'x')));
    ASSERT_EQ(lab::run({"ppm2tiff", m_home / "page.pgm", m_home / "page.tif"}).code, 0);
    tables.add(1, "a.tif", Text(m_home / "page.tif"));
    // With updates refused the PDF gets its place while the row still says nothing of it.
    Refuse("TRUE", "P0001");
    ASSERT_NO_FATAL_FAILURE(Serve());
    for (int i = 0; !fs::exists(pdf) && i < 1000; ++i) std::this_thread::sleep_for(10ms);
    m_core->Stop();
    EXPECT_TRUE(TaskClaim(m_home / "spool", 1));  // others may go on with it
    TakeAll();
    // Taken before the second start and compared after the result: equal facts show that the PDF
    // wasn't written again.
    const auto before = platform::fileFacts(pdf);
    m_core->Start(true);
    EXPECT_EQ(Result(1), "6|0|\n");
    EXPECT_EQ(before, platform::fileFacts(pdf));
    m_core->Stop();
    EXPECT_THAT(HiddenFiles(), IsEmpty());
    // The name a.tif.pdf is the result; the image mustn't get a detached signature on top of it.
    EXPECT_FALSE(fs::exists(m_home / "spool/a.tif.p7s"));
}

// An image may come again under the same name.
TEST_F(Queue, ConvertedImagesLieBesideTheirSignatures) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    const fs::path image = m_home / "spool/a.tif", pdf = m_home / "spool/a.tif.pdf";
    // With detached signatures for PDFs the image is still converted first, and the signature
    // belongs to the PDF made from it, not to the image.
    ASSERT_NO_FATAL_FAILURE(Serve(false, "", "SMIME_DETACHED"));
    for (int id = 1; id <= 2; ++id) {
        // The pixels differ in each pass, so the PDF differs as well, and a signature left from
        // the first pass wouldn't verify in the second.
        lab::writeFile(m_home / "page.pgm", platform::bytesOf("P5 20 20 255\n" + std::string(400, char(id))));
        ASSERT_EQ(lab::run({"ppm2tiff", m_home / "page.pgm", m_home / "page.tif"}).code, 0);
        tables.add(id, "a.tif", Text(m_home / "page.tif"));
        EXPECT_THAT(Result(id), StartsWith("6|0|"));
        EXPECT_TRUE(lab::cmsVerifies(pdf.native() + ".p7s", pdf)) << id;
    }
    EXPECT_FALSE(fs::exists(image.native() + ".p7s"));
}

// Whoever may write to the spool folder would have a document taken for signed, or keep the server from it.
TEST_F(Queue, OnlyTheServerSaysWhatIsSigned) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    const fs::path spool = m_home / "spool";
    tables.add(1, "a.pdf", lab::onePagePdf("page"));
    tables.add(2, "b.pdf", lab::onePagePdf("page"));
    // Imitates the mark of a finished task with a link to the unsigned document itself, so even
    // the inode is the same. The server mustn't take it for its own word.
    fs::create_hard_link(spool / "a.pdf", spool / ".task-1.signed");
    fs::copy_file(spool / "b.pdf", spool / ".task-2.claim");
    // Holds locks on the folder and on the imitated claim. A server that waited for either of them
    // would never get to its tasks.
    const platform::Descriptor folder(spool.c_str(), O_RDONLY | O_DIRECTORY),
        claim((spool / ".task-2.claim").c_str(), O_RDONLY);
    ASSERT_EQ(::flock(folder, LOCK_EX), 0);
    ASSERT_EQ(::flock(claim, LOCK_EX), 0);
    const TaskClaim another(spool, 3);  // of a server that is at work
    // Puts a claim that is being held where a file named .servers is expected. The check of the
    // engine's row at the end shows that the server doesn't count it as a colleague that is still
    // running.
    fs::rename(spool / ".task-3.claim", spool / ".servers");
    CSOAPEngineWorker::second = 100ms;
    ASSERT_NO_FATAL_FAILURE(Serve());
    for (const int id : {1, 2}) EXPECT_THAT(Result(id), StartsWith("6|0|"));
    // One signature each: neither zero, from believing the marks, nor two.
    for (const char* name : {"a.pdf", "b.pdf"}) EXPECT_EQ(SignaturesIn(spool / name), 1) << name;
    m_core->Stop();
    EXPECT_EQ(Sql("SELECT statusid FROM engines"), "1\n");
}

// While they are being signed, one gets a newer version, and one is taken back.
TEST_F(Queue, SignsDocumentsAsTheyAreByThen) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    const fs::path spool = m_home / "spool";
    // Plays the front end from within the log call, so the change falls between the hashing of a
    // document and the placing of its signed copy.
    struct Client : ILogTarget {
        fs::path newer;
        std::set<wxString> seen;
        void Initialize(IEngineHost*) override {}
        void LogEvent(event::Severity, event::Module, const wxString& file,
                      const wxString& message) override {
            const bool isOpened = message.StartsWith(CMsg::Text(msg::DocumentHash).BeforeFirst('%'));
            // The message has its values filled in, so it's recognised by the text before the
            // first placeholder. Each file is changed the first time only; a second round has to
            // meet it at rest.
            if (!isOpened || !seen.insert(file).second) return;
            if (file.EndsWith("/a.pdf"))
                fs::rename(newer, file.utf8_string());
            else
                fs::remove(file.utf8_string());
        }
    } client;
    client.newer = m_home / "newer.pdf";
    lab::writeFile(client.newer, platform::bytesOf(lab::onePagePdf("newer")));
    tables.add(1, "a.pdf", lab::onePagePdf("older"));
    tables.add(2, "b.pdf", lab::onePagePdf("page"));
    m_core->RegisterEventLogger(&client);
    CSOAPEngineWorker::second = 100ms;
    ASSERT_NO_FATAL_FAILURE(Serve());
    EXPECT_THAT(Result(1), StartsWith("6|0|"));
    EXPECT_THAT(Text(spool / "a.pdf"), HasSubstr("newer"));
    EXPECT_TRUE(lab::pdfSignaturesValid(spool / "a.pdf", 1));
    // The withdrawn document fails and must not come back as a signed copy.
    EXPECT_THAT(Result(2), StartsWith("7|"));
    EXPECT_FALSE(fs::exists(spool / "b.pdf"));
    // The first attempt at a.pdf was given up and the task queued a second time, for the newer
    // version.
    EXPECT_EQ(std::ranges::count(m_events.messages, CMsg::Format(msg::TaskQueued, "a.pdf", 1)), 2);
    // The core holds a pointer to client, which ends with this test.
    m_core.reset();
}

TEST_F(Queue, DocumentsWaitForRoom) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    const fs::path spool = m_home / "spool";
    const lab::FullDisk disk(spool);
    if (!disk) GTEST_SKIP() << "needs a disk of its own";
    // The disk starts out full through this file. It goes for a moment, so that the documents can
    // be written, and then takes up the room again.
    fs::remove(spool / ".rest");
    for (int i = 0; i < 15; ++i) tables.add(i, std::to_string(i) + ".pdf", lab::onePagePdf("page"));
    std::ofstream(spool / ".rest") << std::string(5 << 20, 'x');
    CSOAPEngineWorker::second = 100ms;
    ASSERT_NO_FATAL_FAILURE(Serve());
    // About ten rounds in which the tasks have to stay ready: a full disk isn't the fault of the
    // document.
    std::this_thread::sleep_for(1s);
    EXPECT_EQ(tables.count(QueueTask::Failed), 0);
    EXPECT_EQ(tables.count(QueueTask::Processed), 0);
    disk.makeRoom();
    EXPECT_TRUE(tables.finishes(15));
    // Fifteen documents met the full disk several times, and it was told once.
    EXPECT_EQ(std::ranges::count(m_events.messages, CMsg::Text(msg::DiskFull)), 1);

    // There is room for the document, but not for its signature.
    m_core->Pause();
    tables.add(20, "large.pdf", lab::onePagePdf(std::string((1 << 20) - 4096, 'x')));
    // Leaves 1 MiB free. The page's text alone has 4096 octets less than that, so a copy of the
    // document just about fits, but not with a signature added.
    std::ofstream(spool / ".rest") << std::string(fs::space(spool).available - (1 << 20), 'x');
    m_core->Resume();
    std::this_thread::sleep_for(1s);
    EXPECT_EQ(Row(20), "2\n") << Row(20, "remotemsg");
    disk.makeRoom();
    // The fifteen from before and this one.
    EXPECT_TRUE(tables.finishes(16));
}

TEST_F(Queue, DocumentsOfRemoteSignersWaitForRoom) {
    const lab::Background gateway("gateway.py", {lab::get().file("").string(), m_home / "requests"});
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    const lab::FullDisk disk(m_home / "spool");
    if (!disk) GTEST_SKIP() << "needs a disk of its own";
    fs::remove(m_home / "spool/.rest");
    tables.add(1, "a.pdf", lab::onePagePdf("page"),
               {{"remotesignemail", "user"}, {"remotesignpwdata", "secret"}});
    tables.add(2, "b.pdf", lab::onePagePdf("page"), {{"batchtoken", "b"}});
    // Row 3 stands for the whole batch and names no file. Its documents are the rows with the same
    // batch token and status 20, here row 2.
    Sql("UPDATE tasks SET statusid = 20 WHERE id = 2; INSERT INTO tasks (id, engineid, statusid, batchtoken, "
        "batchsigning, remotesignlogin, remotesignpwdata) VALUES (3, 7, 2, 'b', 1, 'user', 'secret')");
    std::ofstream(m_home / "spool/.rest") << std::string(5 << 20, 'x');
    // It was tried, and is ready again.
    const auto waits = [this](int id) {
        // Status 2 alone would also be true of a row that nobody has touched yet, so the time in
        // processed has to be set as well.
        const auto row = [&] { return Row(id, "statusid, processed IS NOT NULL"); };
        for (int i = 0; row() != "2|t\n" && i < 300; ++i) std::this_thread::sleep_for(50ms);
        return row() == "2|t\n";
    };
    ASSERT_NO_FATAL_FAILURE(ServeRemotely(gateway));
    EXPECT_TRUE(waits(3)) << Row(3, "remotemsg");
    // The document of the batch is back at 20 together with its batch row, so the batch can be
    // tried again as a whole.
    EXPECT_EQ(Row(1) + Row(2), "2\n20\n") << Row(1, "remotemsg");
    disk.makeRoom();
    Becomes(1, QueueTask::Processed);
    Becomes(3, QueueTask::Processed);

    // Where they are prepared. One that is needs nothing there any more.
    fs::create_directory(m_home / "temp");
    // A second full disk, for the folder of temporary files. Task 4 is still prepared in the usual
    // one, since TMPDIR is changed only after it waits for its TAN.
    const lab::FullDisk temp(m_home / "temp");
    tables.add(4, "waiting.pdf", lab::onePagePdf("page"),
               {{"token", "tan"}, {"remotesignemail", "user"}, {"remotesignpwdata", "secret"}});
    Becomes(4, QueueTask::TanNeeded);
    ::setenv("TMPDIR", (m_home / "temp").c_str(), 1);
    tables.add(5, "c.pdf", lab::onePagePdf("page"),
               {{"remotesignemail", "user"}, {"remotesignpwdata", "secret"}});
    // Preparing task 5 needs a temporary file, finds no room and puts the task back as ready.
    EXPECT_TRUE(waits(5)) << Row(5, "remotemsg");
    // Task 4 was prepared before, so it has to finish while the temporary folder is still full.
    Sql("UPDATE tasks SET remotesigntan = '1234', statusid = 14 WHERE id = 4");
    Becomes(4, QueueTask::Processed);
    temp.makeRoom();
    Becomes(5, QueueTask::Processed);
    ::unsetenv("TMPDIR");
}

TEST_F(Queue, LockedRowsHoldUpNoOthers) {
    for (const bool severalServers : {false, true}) {
        SCOPED_TRACE(severalServers);
        const lab::TaskQueue tables(*s_postgres, m_home / "spool");
        constexpr int tasks = 14;
        for (int i = 1; i <= tasks; ++i) tables.add(i, std::to_string(i) + ".pdf", lab::onePagePdf("page"));
        // A front end that keeps its transaction open and with it the locks on the rows 3 to 14.
        // It would sleep for 100 seconds, far beyond the rest of the test.
        const auto frontEnd = std::async(std::launch::async, [this] {
            Sql("BEGIN; UPDATE tasks SET reason = 'x' WHERE id > 2; SELECT pg_sleep(100)");
        });
        // When the sleep shows among the activities, the update before it has run, so the locks
        // are surely held before the server starts.
        const std::string sleeping = "FROM pg_stat_activity WHERE wait_event = 'PgSleep'";
        while (Sql("SELECT 1 " + sleeping).empty()) std::this_thread::sleep_for(10ms);
        ASSERT_NO_FATAL_FAILURE(Serve(severalServers));
        for (const int id : {1, 2}) EXPECT_THAT(Result(id), StartsWith("6|0|"));
        // The 12 locked rows are still ready. A server that waited for their locks would have
        // stopped before or among them.
        EXPECT_EQ(tables.count(QueueTask::Ready), tasks - 2);
        m_core->Stop();
        // Ends the front end's session, which rolls back its change and frees the rows. The
        // future's destructor waits for the thread, so without this the pass would last the full
        // 100 seconds.
        Sql("SELECT pg_terminate_backend(pid) " + sleeping);
        m_core->Start(true);
        EXPECT_TRUE(tables.finishes(tasks));
        // Samples from both groups: task 2 was signed before the restart, 3 and 14 after their
        // locks had gone.
        for (const int id : {2, 3, 14})
            EXPECT_EQ(SignaturesIn(m_home / "spool" / (std::to_string(id) + ".pdf")), 1) << id;
        m_core->Stop();
    }
}

TEST_F(Queue, DocumentsThatWaitHideNoOthers) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    tables.add(1, "a.pdf", "");
    // Forty-nine rows that name the same document, far more than the ten asked for below.
    Sql("INSERT INTO tasks (id, engineid, statusid, localfilename) SELECT i, 7, 2, 'b.pdf' FROM "
        "generate_series(2, 50) i");
    m_core->LoadConfig(true);
    Reach(*Settings(*m_core).GetSOAPDescriptor());
    Settings(*m_core).GetSOAPDescriptor()->SetEngineId(7);
    // Makes the protected LetWait callable, so that the test needs no full disk to set a document
    // aside.
    struct Engine : CSOAPEngine {
        using DatabaseEngine::LetWait;
    } engine;
    ASSERT_EQ(engine.Initialize(&*m_core), EngineSuccess);
    engine.LetWait(m_home / "spool/b.pdf");
    // If the waiting rows counted towards the ten, they could fill the whole answer in each round,
    // and task 1 would never have its turn.
    const auto tasks = engine.NextTasks(10);
    ASSERT_EQ(tasks.size(), 1u);
    EXPECT_EQ(tasks[0].id, 1);
}

TEST_F(Queue, DocumentsShareTheSyncsOfABusyDisk) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    constexpr int tasks = 30;
    for (int i = 1; i <= tasks; ++i) tables.add(i, std::to_string(i) + ".pdf", lab::onePagePdf("page"));
    // Each sync takes 600 ms from here on. If the documents waited for theirs one by one, 30 of
    // them would need 18 seconds and more.
    lab::millisecondsForSync = 600;
    const int before = lab::syncs;
    ASSERT_NO_FATAL_FAILURE(Serve());
    EXPECT_TRUE(tables.finishes(tasks));
    // Fewer than 15 syncs for 30 documents is possible only if one sync serves several of them.
    EXPECT_LT(lab::syncs - before, tasks / 2);
    // The delay is global and would slow down the tests that follow.
    lab::millisecondsForSync = 0;
}

TEST_F(Queue, WaitsForItsSpoolFolder) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    // The folder goes after the tables have been made with its path, so the engine's row names a
    // folder that isn't there.
    fs::rename(m_home / "spool", m_home / "away");
    ASSERT_NO_FATAL_FAILURE(Serve());
    EXPECT_TRUE(m_core->IsWaiting());
    EXPECT_THAT(m_events.messages,
                Contains(CMsg::Format(msg::SpoolFolderMissing, (m_home / "spool").string())));
    fs::rename(m_home / "away", m_home / "spool");
    // Tries at once what the core would else do by itself after a while; with the folder back it
    // has to succeed.
    m_core->TryAgain();
    EXPECT_EQ(m_core->GetStatus(), QuillmarkCore::Running);
}

TEST_F(Queue, BatchesThatTheServiceDoesNotTakeSayWhy) {
    const lab::Background gateway("gateway.py", {lab::get().file("").string(), m_home / "requests"});
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    tables.add(1, "a.pdf", lab::onePagePdf("page"), {{"batchtoken", "b"}});
    // Row 2 is the batch and row 1 its one document, with status 20.
    Sql("UPDATE tasks SET statusid = 20; INSERT INTO tasks (id, engineid, statusid, batchtoken, "
        "batchsigning) VALUES (2, 7, 2, 'b', 1)");
    ASSERT_NO_FATAL_FAILURE(ServeRemotely(gateway, "SWISSCOM"));
    const std::string reason = CMsg::Text(msg::RemoteTakesNoBatches).utf8_string();
    EXPECT_THAT(Result(2), HasSubstr(reason));
    // The document fails with its batch and has the same reason in its own row, where a client
    // that looks at this document finds it.
    Becomes(1, QueueTask::BatchFailed);
    EXPECT_EQ(Row(1, "remotemsg"), reason + "\n");
}

// The client would send it again, and get a second signature.
TEST_F(Queue, WhatHasItsPlaceIsNotReportedAsFailed) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    tables.add(1, "a.pdf", lab::onePagePdf("page"));
    // Lets one sync succeed and the next one fail. By then the signed document has its place, so
    // the task has to be reported as processed in spite of the error.
    lab::goodSyncs = 1;
    ASSERT_NO_FATAL_FAILURE(Serve());
    EXPECT_THAT(Result(1), StartsWith("6|0|"));
    // Shows that the failing sync was really reached; the test would else prove nothing.
    EXPECT_EQ(lab::goodSyncs, -1);
    EXPECT_EQ(SignaturesIn(m_home / "spool/a.pdf"), 1);
}

TEST_F(Queue, MessagesReachDatabasesThatLackTheirCharacters) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    tables.add(1, "a.pdf", "");
    // 22P05 is PostgreSQL's state for a character that the database's encoding lacks. The trigger
    // plays such a database, for one letter.
    Refuse("NEW.remotemsg LIKE '%ł%'", "22P05");
    CSOAPNodeDescriptor settings;
    Reach(settings);
    QueueDatabase queue(settings, false);
    const wxString message = wxString::FromUTF8("Fehler für Michał");
    // The first attempt fails and is passed on to the caller. The object remembers it, so the same
    // call succeeds the second time with a plain l in place of the missing letter; the ü, which
    // the database has, is kept.
    EXPECT_ANY_THROW(queue.UpdateDocumentStatus(1, QueueTask::Failed, 0, message));
    queue.UpdateDocumentStatus(1, QueueTask::Failed, 0, message);
    EXPECT_EQ(Row(1, "statusid, remotemsg"), "7|Fehler für Michal\n");
    TakeAll();
}

// The token of a task says what its signer does.
TEST_F(Queue, RemoteSignersAreAskedStepByStep) {
    const lab::Background gateway("gateway.py", {lab::get().file("").string(), m_home / "requests"});
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    const std::string page = lab::onePagePdf("page");
    // Adds a task whose token tells the gateway how to behave, such as asking for a TAN or hanging
    // up. With a batch token it becomes a document of that batch as soon as its status is 20.
    const auto add = [&](int id, const std::string& token, const std::string& batch = "") {
        tables.add(id, std::to_string(id) + ".pdf", page,
                   {{"token", token},
                    {"remotesignemail", "user"},
                    {"remotesignpwdata", "secret"},
                    {"batchtoken", batch}});
    };
    // Plays the front end, which writes the signer's TAN into the row and moves its status on.
    const auto answer = [&](int id, int status, const char* tan) {
        Sql("UPDATE tasks SET remotesigntan = '" + std::string(tan) +
            "', statusid = " + std::to_string(status) + " WHERE id = " + std::to_string(id));
    };
    add(1, "");
    add(2, "wait");
    add(3, "tan");
    add(4, "hangup");
    // Two documents of the batch that is signed below, and one of another batch that never gets a
    // row of its own to start it.
    for (int item : {11, 12, 13}) add(item, "", item == 13 ? "other" : "mine");
    Sql("UPDATE tasks SET statusid = 20 WHERE id > 10");
    Sql("INSERT INTO tasks (id, engineid, statusid, token, batchtoken, batchsigning, remotesignlogin, "
        "remotesignpwdata) VALUES (10, 7, 2, 'tan', 'mine', 1, 'user', 'secret')");
    // A server was killed when it had signed this batch and its rows didn't say so yet.
    add(21, "", "killed");
    const fs::path signedPdf = m_home / "spool/21.pdf";
    // Says that the unsigned page is the signed document. If the server believes it, as it should,
    // the file stays as it is, which the last check looks for.
    ASSERT_TRUE(TaskClaim(m_home / "spool", 21).Announce(signedPdf, signedPdf, signedPdf));
    // A temporary that ends at once: it leaves the claim's file without a holder, as a killed
    // server does.
    TaskClaim(m_home / "spool", 20);
    Sql("UPDATE tasks SET statusid = 20 WHERE id = 21");
    Sql("INSERT INTO tasks (id, engineid, statusid, batchtoken, batchsigning) VALUES (20, 7, 4, 'killed', "
        "1)");
    ASSERT_NO_FATAL_FAILURE(ServeRemotely(gateway));
    EXPECT_THAT(Sql("SELECT batchsigningsupported, isremotesignengine, remotesignconnector FROM engines"),
                StartsWith("1|1|SIGNME."));
    Becomes(1, QueueTask::Processed);
    Becomes(2, QueueTask::Processed);
    // The hash is written as hexadecimal digits, two for each octet, so 64 stand for 32 octets.
    // The row keeps it through the later steps.
    EXPECT_EQ(Row(2, "length(remotesignhashhexstr)"), "64\n");  // of the first step
    Becomes(4, QueueTask::Failed);
    Becomes(3, QueueTask::TanNeeded);
    answer(3, QueueTask::TanReceived, "9999");
    Becomes(3, QueueTask::NewTanNeeded);
    // The wrong TAN is taken out of the row, so that it can't be sent a second time.
    EXPECT_EQ(Row(3, "remotesigntan"), "\n");
    // A server was killed with the wish for a new one, before the service heard of it, and another after
    // that.
    const auto leave = [&] {
        // Leaves task 3 in work with a claim that nobody holds. The server has to find from the
        // rest of the row which step the task was at.
        TaskClaim(m_home / "spool", 3);
        answer(3, QueueTask::InWork, "");
    };
    leave();
    // The rejected TAN isn't forgotten through the kill: the signer is still told to ask for a new
    // one.
    Becomes(3, QueueTask::NewTanNeeded);
    answer(3, QueueTask::NewTanWanted, "");
    Becomes(3, QueueTask::TanNeeded);
    leave();
    // This time the new TAN was already on its way, so the task waits for it instead of asking for
    // yet another.
    Becomes(3, QueueTask::TanNeeded);
    answer(3, QueueTask::TanReceived, "1234");
    Becomes(3, QueueTask::Processed);
    // One TAN for all documents of a batch, and none of another one.
    Becomes(10, QueueTask::TanNeeded);
    Becomes(11, QueueTask::BatchWaiting);
    // Their rows tell the result together, or not yet.
    Sql("CREATE SEQUENCE tries; CREATE FUNCTION refuse() RETURNS trigger AS "
        "$$ BEGIN PERFORM nextval('tries'); RAISE 'no'; END $$ LANGUAGE plpgsql;"
        "CREATE TRIGGER refusing BEFORE UPDATE ON tasks FOR EACH ROW WHEN (NEW.id = 12) "
        "EXECUTE FUNCTION refuse()");
    answer(10, QueueTask::TanReceived, "1234");
    for (int i = 0; Sql("SELECT is_called FROM tries") == "f\n" && i < 300; ++i)
        std::this_thread::sleep_for(50ms);
    // The trigger refuses row 12 alone, but its error undoes the whole transaction. So the batch
    // stays in work with 4 and both documents at 21, though 10 and 11 could have been written.
    EXPECT_EQ(Row(10) + Row(11) + Row(12), "4\n21\n21\n");
    Sql("DROP TRIGGER refusing ON tasks; DROP FUNCTION refuse; DROP SEQUENCE tries");
    Becomes(10, QueueTask::Processed);
    for (const int item : {11, 12}) Becomes(item, QueueTask::BatchProcessed);
    // Still at 20: the TAN for the batch "mine" doesn't count for the batch "other".
    Becomes(13, QueueTask::BatchReady);
    Becomes(20, QueueTask::Processed);
    Becomes(21, QueueTask::BatchProcessed);
    for (const char* name : {"1.pdf", "2.pdf", "3.pdf", "11.pdf", "12.pdf"})
        EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "spool" / name)) << name;
    // The failed task, the document of the batch that wasn't started and the one announced as
    // signed all have their original content.
    for (const char* name : {"4.pdf", "13.pdf", "21.pdf"})
        EXPECT_EQ(Text(m_home / "spool" / name), page) << name;
}

// All are open at the same time, and the usual limit is low.
TEST_F(Queue, RemoteBatchesMayBeLarge) {
    const lab::Background gateway("gateway.py", {lab::get().file("").string(), m_home / "requests"});
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    constexpr int documents = 40;
    for (int i = 1; i <= documents; ++i)
        tables.add(i, std::to_string(i) + ".pdf", lab::onePagePdf("page"), {{"batchtoken", "b"}});
    Sql("UPDATE tasks SET statusid = 20; INSERT INTO tasks (id, engineid, statusid, batchtoken, "
        "batchsigning, remotesignlogin, remotesignpwdata) VALUES (100, 7, 2, 'b', 1, 'user', 'secret')");
    // A process of its own, since the limit below must hit the server and not the test with its
    // database and gateway.
    lab::Server server(
        {{"FILESTORE", "SOAP"},
         {"<active>true</active>", "<active>true</active><certificate>C1</certificate>"},
         {"</signature>", "<remotesignature><activated>true</activated><serviceendpoint><port>" +
                              std::to_string(gateway.port()) +
                              "</port></serviceendpoint><account><username>user</username><password>secret"
                              "</password></account></remotesignature></signature>"},
         {"<filestoreengine>", lab::TaskQueue::settings(*s_postgres) + "<filestoreengine>"}});
    rlimit before{};
    ::getrlimit(RLIMIT_NOFILE, &before);
    // Lowers the soft limit to 96 and leaves the hard one, so the server may raise its own again.
    // Forty open documents with their further files would come close to 96 or go beyond it.
    const rlimit low{96, before.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &low);
    // The child inherits the limit at its start, and the test's own is put back right after that.
    server.start();
    ::setrlimit(RLIMIT_NOFILE, &before);
    Becomes(100, QueueTask::Processed);
    EXPECT_EQ(tables.count(QueueTask::BatchProcessed), documents) << server.output();
}

// The answer to it got lost. The server asks before it sends one again, and goes on after a restart.
TEST_F(Queue, ATanIsSentOnce) {
    const lab::Background gateway("gateway.py", {lab::get().file("").string(), m_home / "requests"});
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    tables.add(1, "a.pdf", lab::onePagePdf("page"),
               {{"token", "losttan"}, {"remotesignemail", "user"}, {"remotesignpwdata", "secret"}});
    ASSERT_NO_FATAL_FAILURE(ServeRemotely(gateway));
    Becomes(1, QueueTask::TanNeeded);
    // The signer was on holiday, which makes nothing abandoned.
    const auto old = fs::file_time_type::clock::now() - std::chrono::hours(24 * 8);
    m_core->Stop();
    // What the stopped server keeps in the folder for the waiting task, two files as checked
    // below.
    const std::vector<std::string> waiting = HiddenFiles();
    // Makes the files eight days old. A server that cleared them away by age alone would lose the
    // prepared signature.
    for (const std::string& name : waiting) fs::last_write_time(m_home / "spool" / name, old);
    m_core->Start(true);
    std::this_thread::sleep_for(300ms);
    EXPECT_EQ(waiting.size(), 2u);
    for (const std::string& name : waiting) EXPECT_TRUE(fs::exists(m_home / "spool" / name)) << name;

    Sql("UPDATE tasks SET remotesigntan = '1234', statusid = 14");
    // The TAN was sent but no answer came back, so the task waits for the signature and doesn't
    // ask for another TAN.
    Becomes(1, QueueTask::SignatureAwaited);
    m_core->Stop();
    {
        // Plays a server that is killed at this point: its row says in work, and its claim has no
        // holder after the scope. The next start has to go on by asking the service.
        TaskClaim killed(m_home / "spool", 1);
        Sql("UPDATE tasks SET statusid = 4");
    }
    m_core->Start(true);
    Becomes(1, QueueTask::Processed);
    EXPECT_EQ(SignaturesIn(m_home / "spool/a.pdf"), 1);
}

// A service that signs at once has nothing to fetch later, and each new signature may cost money.
TEST_F(Queue, WhatFindsNoRoomForItsRemoteSignatureIsSignedAnewAfterAPause) {
    const lab::Background gateway("gateway.py", {lab::get().file("").string(), m_home / "requests"});
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    const lab::FullDisk disk(m_home / "spool");
    if (!disk) GTEST_SKIP() << "needs a disk of its own";
    disk.makeRoom();
    std::vector<std::chrono::steady_clock::time_point> prepared;
    Colleague client, administrator;
    // The listener fills the disk as soon as the document is prepared, so the signature comes back
    // to a folder without room. At the message about the full disk the second listener makes room
    // again.
    client.event = CMsg::Text(msg::RemotePrepared);
    client.act = [&] {
        prepared.push_back(std::chrono::steady_clock::now());
        if (prepared.size() == 1) std::ofstream(m_home / "spool/.rest") << std::string(5 << 20, 'x');
    };
    administrator.event = CMsg::Text(msg::DiskFull);
    administrator.act = [&] { disk.makeRoom(); };
    tables.add(1, "a.pdf", lab::onePagePdf("page"),
               {{"token", "once"}, {"remotesignemail", "user"}, {"remotesignpwdata", "secret"}});
    for (Colleague* one : {&client, &administrator}) m_core->RegisterEventLogger(one);
    ServeRemotely(gateway, "SWISSCOM");
    Becomes(1, QueueTask::Processed);
    // Ends the core before the times are read, and before the two listeners end, to which it holds
    // pointers.
    m_core.reset();
    // Two preparations mean one wasted signature and no more, although the worker's rounds last
    // just 100 ms here.
    ASSERT_EQ(prepared.size(), 2u);
    // The pause has a length of its own and doesn't shrink with the worker's shortened second.
    EXPECT_GE(prepared[1] - prepared[0], 5s);
    EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "spool/a.pdf"));
}

// The signer is asked once more, and nobody asks for what he has confirmed before.
TEST_F(Queue, WhatAClientTakesIsPreparedAnew) {
    const lab::Background gateway("gateway.py", {lab::get().file("").string(), m_home / "requests"});
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    tables.add(1, "a.pdf", lab::onePagePdf("page"),
               {{"token", "tan"}, {"remotesignemail", "user"}, {"remotesignpwdata", "secret"}});
    ASSERT_NO_FATAL_FAILURE(ServeRemotely(gateway));
    std::string process;
    // After the first pass the TAN meets a task whose files are gone, so it's prepared anew and
    // asks again; after the second pass the TAN is accepted.
    for (const char* taken : {"", "nothing"}) {
        Becomes(1, QueueTask::TanNeeded);
        // Compares the process with that of the pass before and keeps the new one for the next. A
        // different id shows that the old process wasn't simply taken up again.
        EXPECT_NE(Row(1, "remotesignprocessid"), std::exchange(process, Row(1, "remotesignprocessid")));
        for (const fs::path& file : platform::hiddenFiles(m_home / "spool", taken)) fs::remove(file);
        Sql("UPDATE tasks SET remotesigntan = '1234', statusid = 14");
    }
    Becomes(1, QueueTask::Processed);
    EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "spool/a.pdf"));
}

// It is away while the signature is fetched, and once more while the document gets its place.
TEST_F(Queue, RemoteSignaturesOutlastTheirFolder) {
    const lab::Background gateway("gateway.py", {lab::get().file("").string(), m_home / "requests"});
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    tables.add(1, "a.pdf", lab::onePagePdf("page"),
               {{"remotesignemail", "user"}, {"remotesignpwdata", "secret"}});
    Colleague leaves, comes;
    leaves.event = CMsg::Text(msg::RemotePrepared);
    comes.event = CMsg::Text(msg::OutputPathNotMade);
    wxString next = CMsg::Text(msg::CheckingSignature);
    // The first listener takes the folder away twice: when the document is prepared, and when its
    // signature is checked. After that its event is empty.
    leaves.act = [&] {
        fs::rename(m_home / "spool", m_home / "away");
        leaves.event = std::exchange(next, "");
    };
    // The second one brings the folder back, first when the output path can't be made, then at the
    // message about a locked document. So the order is away, back, away, back, and then the task
    // has to succeed.
    comes.act = [&] {
        fs::rename(m_home / "away", m_home / "spool");
        comes.event = CMsg::Text(msg::DocumentLocked);
    };
    for (Colleague* one : {&leaves, &comes}) m_core->RegisterEventLogger(one);
    ASSERT_NO_FATAL_FAILURE(ServeRemotely(gateway));
    Becomes(1, QueueTask::Processed);
    m_core.reset();
    EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "spool/a.pdf"));
}

// It isn't taken for withdrawn, so its signer's word still counts.
TEST_F(Queue, WhatAKilledServerWasReplacingComesBack) {
    const lab::Background gateway("gateway.py", {lab::get().file("").string(), m_home / "requests"});
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    tables.add(1, "a.pdf", lab::onePagePdf("page"),
               {{"token", "tan"}, {"remotesignemail", "user"}, {"remotesignpwdata", "secret"}});
    ASSERT_NO_FATAL_FAILURE(ServeRemotely(gateway));
    Becomes(1, QueueTask::TanNeeded);
    m_core->Stop();
    const fs::path file = m_home / "spool/a.pdf";
    // The document has only its hidden name now, as if a server had been killed between moving it
    // aside and placing the signed copy.
    fs::rename(file, platform::hiddenName(file, platform::fileFacts(file)->inode));
    // A document that is missing under its own name could look withdrawn. What was prepared for it
    // has to survive this call, or the TAN below would belong to nothing.
    RemoteSignDocument::DiscardWithdrawn(m_home / "spool");  // as each new server does first
    Sql("UPDATE tasks SET remotesigntan = '1234', statusid = 14");
    m_core->Start(true);
    Becomes(1, QueueTask::Processed);
    EXPECT_TRUE(lab::pdfSignaturesValid(file));
}

// Each server ends as soon as a document has its place, before anything else says so.
TEST_F(Queue, RemoteSignaturesCountThoughTheServerWasKilledRightAfter) {
    struct Killer : ILogTarget {
        std::set<wxString> placed;
        void Initialize(IEngineHost*) override {}
        void LogEvent(event::Severity, event::Module, const wxString& file,
                      const wxString& message) override {
            // The message alone isn't enough: the file has to contain a signature already, so the
            // exception strikes right after the signed document got its place.
            const bool isPlaced = message.StartsWith(CMsg::Text(msg::TaskDoneIn).BeforeFirst('%')) &&
                                  SignaturesIn(file.utf8_string()) > 0;
            // Thrown once for each document, so that the next attempt can report the result of the
            // one before.
            if (isPlaced && placed.insert(file).second) throw std::runtime_error("killed");
        }
    } killer;
    const lab::Background gateway("gateway.py", {lab::get().file("").string(), m_home / "requests"});
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    // Four documents: 1 and 2 on their own, 11 and 12 in the batch of row 10. Task 2 and the batch
    // get the token "wait", so both ways of getting a signature are covered, alone and in a batch.
    for (const int id : {1, 2, 11, 12})
        tables.add(id, std::to_string(id) + ".pdf", lab::onePagePdf("page"),
                   {{"token", id == 2 ? "wait" : ""},
                    {"remotesignemail", "user"},
                    {"remotesignpwdata", "secret"},
                    {"batchtoken", "b"}});
    Sql("UPDATE tasks SET statusid = 20 WHERE id > 10;"
        "INSERT INTO tasks (id, engineid, statusid, token, batchtoken, batchsigning, remotesignlogin, "
        "remotesignpwdata) VALUES (10, 7, 2, 'wait', 'b', 1, 'user', 'secret')");
    m_core->RegisterEventLogger(&killer);
    ServeRemotely(gateway);
    for (const int id : {1, 2, 10}) Becomes(id, QueueTask::Processed);
    for (const int id : {11, 12}) Becomes(id, QueueTask::BatchProcessed);
    m_core->Stop();
    // Shows that the exception struck for each of the four and that the test didn't pass without
    // it.
    EXPECT_EQ(killer.placed.size(), 4u);
    for (const int id : {1, 2, 11, 12}) {
        const fs::path pdf = m_home / "spool" / (std::to_string(id) + ".pdf");
        EXPECT_EQ(SignaturesIn(pdf), 1) << pdf;
        EXPECT_TRUE(lab::pdfSignaturesValid(pdf)) << pdf;
    }
    // Nothing else is left.
    EXPECT_EQ(std::distance(fs::directory_iterator(m_home / "spool"), fs::directory_iterator()), 4);
    // The core must go before killer, as it would else keep a pointer to an object that has ended.
    m_core.reset();
}

// Two tasks look abandoned. One has gone on to its next step since, the other has its result.
TEST_F(Queue, AbandonedTasksAreTakenAsTheyAreByThen) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    for (const int id : {1, 2}) {
        tables.add(id, std::to_string(id) + ".pdf", lab::onePagePdf("page"));
        // Leaves a claim without a holder. Together with status 4, set below, the task looks like
        // one of a killed server.
        TaskClaim(m_home / "spool", id);
    }
    Sql("UPDATE tasks SET statusid = 4");
    m_core->LoadConfig(true);
    m_core->SetUseRemoteSign(true);
    Reach(*Settings(*m_core).GetSOAPDescriptor());
    Settings(*m_core).GetSOAPDescriptor()->SetEngineId(7);
    CSOAPEngine engine;
    ASSERT_EQ(engine.Initialize(&*m_core), EngineSuccess);
    const auto tasks = engine.NextTasks(10);
    ASSERT_EQ(tasks.size(), 2u);
    // The rows change after the engine has read them, as another server could do it. The list in
    // tasks is now out of date.
    Sql("UPDATE tasks SET remotesignprocessid = 'p' WHERE id = 1; UPDATE tasks SET statusid = 6 WHERE id = "
        "2");
    // It isn't started, so it puts back what it takes.
    for (const QueueTask& task : tasks) EXPECT_EQ(engine.SignDocument(task), task.id == 1);
    engine.FinishDocuments();
    // Task 1 goes back as 15 and not as 2, since its row had a process id by then and a fresh
    // start would lose that step. The 6 of task 2 isn't overwritten.
    EXPECT_EQ(Row(1) + Row(2), "15\n6\n");
}

TEST_F(Queue, MakesItsOwnEngine) {
    const lab::TaskQueue tables(*s_postgres, m_home / "spool");
    m_core->LoadConfig(true);
    auto& settings = *Settings(*m_core).GetSOAPDescriptor();
    Reach(settings);
    // No engine id has been set, and none may be made yet, so the message names the default of -1.
    CSOAPEngine without;
    EXPECT_EQ(without.Initialize(&*m_core), EngineMisconfigured);
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Text(msg::NoQueueConnector) + " (engine-id -1)"));

    auto& create = *settings.GetSelfCreateEngineSetting();
    create.setActivated(true);
    create.setEngineName("O'Neill");
    create.setSpoolFolder((m_home / "spool").string());
    create.setS3Seckertkey("it's secret");
    // The first pass makes the engine and the second, with the same settings, has to find it by
    // its name. The apostrophe in the name has to hold both in the insert and in the search.
    for (const unsigned found : {msg::QueueEngineMade, msg::QueueEngineFound}) {
        CSOAPEngine engine;
        EXPECT_EQ(engine.Initialize(&*m_core), EngineSuccess);
        EXPECT_THAT(m_events.Take(), Contains(CMsg::Format(found, "O'Neill")));
    }
    // Leaves out engine 7, which the tables have from the start. A single further row shows that
    // the second pass made no second engine.
    EXPECT_EQ(Sql("SELECT id, name, s3secretkey, statusid FROM engines WHERE id <> 7"),
              "100|O'Neill|it's secret|1\n");
    // One below 9, the oldest version that the test of the schemas uses. The message names the
    // version needed and the one found.
    Sql("UPDATE dbinfo SET dbversion = 8");
    CSOAPEngine old;
    EXPECT_EQ(old.Initialize(&*m_core), EngineMisconfigured);
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Format(msg::QueueVersionWrong, 9, 8)));
}
