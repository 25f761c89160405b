/*
 * Drives remote signatures against a local gateway script and checks the result states, the
 * documents and what lies beside them after each step. Sign() makes a task for a file in the spool
 * folder, hands the process kept in m_result to the engine through Next(), and overwrites m_result
 * with the answer, so the steps of one document build on each other. Calls of SignRemote() with
 * just a task and a result leave it to the engine to find a waiting process by what is noted
 * beside the document. Restart() puts a new engine in place of the old one but keeps m_result.
 * Disturbances come in through the token, through callbacks on logged events, or through
 * beforePlaced.
 */
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>
#include <future>
#include <thread>

#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/core/RemoteSignAccount.h"
#include "core/src/engines/BaseEngine.h"
#include "core/src/engines/filestore/FilestoreEngine.h"
#include "core/src/engines/filestore/FilestoreWorker.h"
#include "core/src/remotesign/IRemoteSignConnector.h"
#include "core/src/signing/RemoteSigner.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Note.h"
#include "tests/core/CoreFixture.h"
#include "tests/lab/Background.h"
#include "tests/lab/FullDisk.h"
#include "tests/lab/Server.h"

// Signatures by a remote service, through the lab's gateway. The token of a task says what its signer does.

namespace fs = std::filesystem;
using namespace std::string_literals;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using Remote = CRemoteSignDescriptor;
using Step = CRemoteSignTaskDescriptor;

namespace {

struct PlainEngine : CBaseEngine {
    wxString GetEngineName() override { return "Plain"; }
    // As if the server ended between the signature and the document's place.
    bool ends = false;
    void AfterSignature() override {
        // Leaves SignRemote() as an exception, which the test about the lost signature expects.
        // Restart() builds a new engine, so the flag is false again afterwards.
        if (ends) throw std::runtime_error("the end");
    }
};

// Gives each test its own gateway process, spool folder and running engine. m_home comes from the
// base class, so it is there when the gateway's arguments are made.
class RemoteSign : public Core {
protected:
    // The gateway is started in the initializer list because its port has to go into the settings
    // below. The second path is where it writes what it was asked, which Requests() reads. The
    // final Restart() comes after all settings, so that the first engine starts with them.
    RemoteSign() : m_gateway("gateway.py", {lab::get().file("").string(), (m_home / "requests").string()}) {
        fs::create_directory(m_home / "spool");
        StartApp();
        m_core->SetTimestampInstance(false);
        m_core->SetUseRemoteSign(true);
        auto* settings = Settings(*m_core).GetRemoteSignDescriptor();
        settings->SetPortA(m_gateway.port());
        settings->SetUser("user");
        settings->SetPassword("secret");
        Settings(*m_core).GetSignatureMode()->SetPDFMode(CSignatureModeDescriptor::PDF_SIG);
        Settings(*m_core).GetSignatureMode()->SetCheckSignature(true);
        m_core->SetRemoteSignCertInfo(std::make_shared<CRemoteSignCertInfo>());
        Restart();
    }

    // What a new process knows: the folders, and what the caller has kept of the last result.
    void Restart(int connector = Remote::SIGNME) {
        // Set before the engine exists, so that Initialize() already finds the wanted connector.
        // m_result is left alone on purpose: tests continue a process with it.
        Settings(*m_core).GetRemoteSignDescriptor()->SetConnectorType(connector);
        m_engine = std::make_unique<PlainEngine>();
        ASSERT_EQ(m_engine->Initialize(m_core.get()), EngineSuccess);
        ASSERT_EQ(m_engine->Start(true, {}), EngineSuccess);
        // Drops what the start has logged, so that a test that takes the events sees those of its
        // own steps.
        m_events.Take();
    }

    // Documents are signed in their own place, as those of a queue are.
    CTaskDescriptor Task(const std::string& name, const std::string& token) {
        const fs::path file = m_home / "spool" / name;
        // An existing file is kept, so a second step works on the same document, even if a test
        // has changed or signed it. To choose the text, call DropBill() before the first step.
        if (!fs::exists(file)) lab::writeFile(file, platform::bytesOf(lab::onePagePdf(name)));
        CTaskDescriptor task;
        task.document.setSourcedir(Path("spool"));
        task.document.setDestdir(Path("spool"));
        // Tests that choose another target folder call setDocumentFile() once more after
        // setDestdir(), and new ones should keep to that order.
        task.setDocumentFile(Path("spool/" + name));
        task.token = token;
        return task;
    }
    // Does one step of the dialogue and returns the engine's answer, while the state of the
    // process is in m_result. The two differ: a wrong TAN, for example, is answered with
    // EngineSuccess and the state WrongTan.
    int Sign(const std::string& name, const std::string& token, int step = Step::PROCESS_SIGN,
             const wxString& tan = {}) {
        CTaskDescriptor task = Task(name, token);
        // Has to come before m_result is emptied below, since Next() copies the process from
        // there. The other way round every step would begin without a process.
        Step remote = Next(step);
        remote.tan = tan;
        m_result = {};
        const int answer = m_engine->SignRemote(&task, &remote, &m_result);
        // The engine writes the hash into the step, which ends with this call, so it is kept for
        // the test.
        m_hash = remote.hashValue;
        return answer;
    }
    // Joins a step to the process of the last result. After a test has worked on another document,
    // m_result belongs to that one, so a copy has to be put back first, as is done with "waiting"
    // in two tests.
    Step Next(int step) {
        Step next;
        next.step = step;
        next.processId = m_result.processId;
        next.processMode = m_result.processMode;
        next.userSessionSalt = m_result.userSessionSalt;
        next.userSessionContent = m_result.userSessionContent;
        return next;
    }

    wxString Path(const std::string& name) { return cordelapi::text::fromUtf8((m_home / name).native()); }
    // The second check is made only if the first one holds, so a failure tells the first thing
    // that was wrong.
    testing::AssertionResult IsSigned(const std::string& name) {
        const auto valid = lab::pdfSignaturesValid(m_home / "spool" / name);
        return valid ? lab::pdfMessageVerifies(m_home / "spool" / name) : valid;
    }
    // How many signatures, and whether nothing else lies beside the documents.
    int Signatures(const std::string& name) {
        // Works on the raw bytes and counts the /ByteRange entries that signatures bring along. 0
        // means the document is still unsigned, 2 would mean that it was signed twice.
        const auto data = lab::readFile(m_home / "spool" / name);
        const std::string_view text = platform::textOf(data);
        int count = 0;
        // Goes one byte past each hit, as find() would otherwise return the same place forever.
        for (size_t at = 0; (at = text.find("/ByteRange", at)) != text.npos; ++at) ++count;
        return count;
    }
    size_t FilesInSpool() {
        // Counts hidden entries as well, so 1 means that the document is alone and no working file
        // was left behind.
        return size_t(std::distance(fs::directory_iterator(m_home / "spool"), fs::directory_iterator()));
    }
    // In all files that begin like this, hidden ones too: a text for another one of the same length.
    void Rewrite(const std::string& name, const std::string& from, const std::string& to) {
        // Changes the first occurrence in each matching file and skips files without it. With
        // "a.pdf" as the name, "a.pdf.pam" is looked at too.
        for (const auto& file : fs::directory_iterator(m_home / "spool")) {
            if (!file.path().filename().native().starts_with(name)) continue;
            auto data = lab::readFile(file);
            const auto at = std::search(data.begin(), data.end(), from.begin(), from.end());
            if (at == data.end()) continue;
            // Overwrites in place. A text of another length would shift or spoil the bytes behind
            // it, and with them the offsets inside the PDF, and a longer one could run past the
            // end of the data.
            std::copy(to.begin(), to.end(), at);
            // The data was read completely before the stream empties the file. It stays the same
            // file with new content, unlike a document that is removed and dropped again.
            std::ofstream(file.path(), std::ios::binary) << platform::textOf(data);
        }
    }
    // Callers take the first one with at(0), which throws if there is none, so a missing working
    // file fails the test instead of passing unnoticed.
    std::vector<fs::path> Hidden(const char* ending) {
        return platform::hiddenFiles(m_home / "spool", ending);
    }
    // Writes the document even if one of that name is there, while Task() would keep the old one.
    void DropBill(const std::string& name, const std::string& text) {
        lab::writeFile(m_home / "spool" / name, platform::bytesOf(lab::onePagePdf(text)));
    }
    std::string TextOf(const std::string& name) {
        return lab::run({"pdftotext", m_home / "spool" / name, "-"}).text;
    }
    // Returns the whole log since the fixture began. Two equal copies, from before and after a
    // step, show that the service wasn't asked in between.
    std::string Requests() {
        const auto data = lab::readFile(m_home / "requests");
        return std::string(platform::textOf(data));
    }

    // Declared before the engine and therefore destroyed after it, so the service is still there
    // while the engine ends.
    lab::Background m_gateway;
    std::unique_ptr<PlainEngine> m_engine;
    SignResultDescriptor m_result;
    wxString m_hash;
};

}

// At the start of the server. A wrong password doesn't mend itself.
TEST(RemoteSignCodes, HaveWordsOnlyWhenTheyAreKnown) {
    // An unknown name and an unknown number are told apart: the name becomes Unknown, which is
    // written as "?", while the number 4 gives an empty text.
    EXPECT_EQ(CRemoteSignSignMode::decode("no such mode"), CRemoteSignSignMode::Unknown);
    EXPECT_EQ(CRemoteSignSignMode::encode(CRemoteSignSignMode::Unknown), "?");
    EXPECT_EQ(CRemoteSignSignMode::encode(4), "");
}

// Goes through three tries: nobody listens on the port, then the service refuses the password,
// then all is right. Only the first failure may leave the core waiting, because time can mend it.
TEST_F(RemoteSign, AutoStartWaitsForAServiceThatIsAway) {
    auto& config = Settings(*m_core);
    auto& service = *config.GetRemoteSignDescriptor();
    config.SetOperationMode(Quillmark::Configuration::CConfiguration::NETWORK);
    config.GetNetworkConnectorEngineProperties()->SetInputdir(Path("spool"));
    config.GetNetworkConnectorEngineProperties()->SetBackupDocuments(false);
    config.SetAutostartCertificate("C1");
    // The fixture's constructor has set one, and this start has to do without it.
    m_core->SetRemoteSignCertInfo(nullptr);
    service.SetPortA(lab::freePort());
    m_events.Take();
    m_core->TryAgain();
    EXPECT_TRUE(m_core->IsWaiting());
    // Take() empties the list, so the events are kept here for both checks.
    const std::vector<wxString> told = m_events.Take();
    EXPECT_THAT(told, Contains(CMsg::Text(msg::GatewayNotConnected)));
    EXPECT_THAT(told, Not(Contains(CMsg::Text(msg::SocketIoError))));
    service.SetPortA(m_gateway.port());
    // The port is right by now, so this try fails at the login and not at the connection.
    service.SetPassword("wrong");
    m_core->TryAgain();
    EXPECT_FALSE(m_core->IsWaiting());
    service.SetPassword("secret");
    m_core->TryAgain();
    EXPECT_EQ(m_core->GetStatus(), QuillmarkCore::Running);
}

TEST_F(RemoteSign, SignsAtOnceInBothDialects) {
    for (const int connector : {Remote::SIGNME, Remote::SWISSCOM}) {
        const std::string name = "Prüfung " + std::to_string(connector) + ".pdf";
        Restart(connector);
        ASSERT_EQ(Sign(name, ""), EngineSuccess) << m_result.message;
        EXPECT_EQ(m_result.signedFile, Path("spool/" + name));
        EXPECT_EQ(m_hash.length(), 64u);
        EXPECT_TRUE(IsSigned(name));
        // With what proves the certificate later.
        EXPECT_THAT(lab::run({"qpdf", "--json", m_home / "spool" / name}).text, HasSubstr("/DSS"));
        // One document is added per round and the first connector has the value 0: after round 0
        // there is 0 + 1 = 1 file, after round 1 there are 2. A forgotten working file would raise
        // the count.
        EXPECT_EQ(FilesInSpool(), size_t(connector + 1));
    }
    // Restart() made a new engine for the second round, so its count starts at 0 and holds just
    // that one signature.
    EXPECT_EQ(m_engine->GetTotalSuccess(), 1);
    // The request is written in Latin-1, where the ü is the single byte FC. The literal is split
    // because the "f" of "fung" would otherwise be read as one more hex digit of the escape.
    EXPECT_THAT(Requests(), HasSubstr("<name>Pr\xFC"
                                      "fung 0.pdf</name>"));
}

TEST_F(RemoteSign, ShowsWhoSigned) {
    Settings(*m_core).GetSignatureMode()->SetPDFMode(CSignatureModeDescriptor::PDF_VISIBLE_SIG);
    // The fixture has already started an engine with the other mode, so a new one is started with
    // this setting.
    Restart();
    ASSERT_EQ(Sign("a.pdf", ""), EngineSuccess) << m_result.message;
    EXPECT_TRUE(IsSigned("a.pdf"));
    const std::string page = m_home / "page.pdf";
    // The visible signature is an annotation. Flattening draws it into the page itself, where
    // pdftotext finds its words. The result goes to another file, as rewriting the signed one
    // would break its signature.
    lab::run({"qpdf", "--flatten-annotations=all", m_home / "spool/a.pdf", page});
    EXPECT_THAT(lab::run({"pdftotext", page, "-"}).text, HasSubstr("Test Signer RSA"));
}

TEST_F(RemoteSign, WaitsForTheSignerOverRestarts) {
    for (const int connector : {Remote::SIGNME, Remote::SWISSCOM}) {
        const std::string name = std::to_string(connector) + ".pdf";
        Restart(connector);
        ASSERT_EQ(Sign(name, "wait"), EngineSuccess) << m_result.message;
        // For "wait" the service answers once that the signer is still awaited and then delivers.
        // Round 0 finds the state of the first call and polls, round 1 finds it still waiting and
        // polls again, and that answer completes the document.
        for (int poll = 0; poll < 2; ++poll) {
            EXPECT_EQ(m_result.remoteState, RemoteWaiting);
            EXPECT_EQ(m_result.result, AwaitsSigner);
            EXPECT_EQ(Signatures(name), 0);
            // The process survives in m_result and the prepared copy on the disk; the engine's
            // memory is gone.
            Restart(connector);
            ASSERT_EQ(Sign(name, "wait", Step::WAITING_SIGN), EngineSuccess) << m_result.message;
        }
        EXPECT_EQ(m_result.remoteState, RemoteComplete);
        EXPECT_TRUE(IsSigned(name));
        EXPECT_THAT(lab::run({"qpdf", "--json", m_home / "spool" / name}).text, HasSubstr("/DSS"));

        // Once more doesn't sign it twice.
        EXPECT_NE(Sign(name, "wait", Step::WAITING_SIGN), EngineSuccess);
        EXPECT_EQ(m_result.result, Failed);
        EXPECT_EQ(Signatures(name), 1);
    }
    EXPECT_THAT(Requests(), HasSubstr("<use2faapp>true</use2faapp>"));
    EXPECT_THAT(Requests(), Not(HasSubstr("not asked for")));
    // Just the two signed documents, one for each connector.
    EXPECT_EQ(FilesInSpool(), 2u);
}

TEST_F(RemoteSign, SignatureIsFetchedAgainWhenItGotLost) {
    ASSERT_EQ(Sign("a.pdf", "late"), EngineSuccess) << m_result.message;
    EXPECT_EQ(m_result.remoteState, RemoteWaiting);

    // Sign() empties m_result before it calls the engine, so the process would be lost with the
    // exception. The copy stands for what a caller had stored before the end.
    const SignResultDescriptor waiting = m_result;
    m_engine->ends = true;
    EXPECT_THROW(Sign("a.pdf", "late", Step::WAITING_SIGN), std::runtime_error);
    // The exception comes after the signature has arrived but before the document is replaced, so
    // the old one must still be whole.
    EXPECT_EQ(Signatures("a.pdf"), 0);
    Restart();
    m_result = waiting;
    ASSERT_EQ(Sign("a.pdf", "late", Step::WAITING_SIGN), EngineSuccess) << m_result.message;
    EXPECT_EQ(m_result.remoteState, RemoteComplete);
    EXPECT_TRUE(IsSigned("a.pdf"));
    EXPECT_EQ(Signatures("a.pdf"), 1);
    EXPECT_EQ(FilesInSpool(), 1u);
}

// A client takes the target folder away in the middle, or what is hidden there or beside the document. Only
// what has a process can be fetched later, and only while its prepared copy is there.
TEST_F(RemoteSign, DocumentsWaitForWhatClientsTake) {
    // The result expected for each kind of service if the prepared copy survives the client.
    // AwaitsSigner means that the signature can be fetched later, LeftInPlace that the document
    // has to be signed anew.
    const struct {
        std::string token;
        bool isSynchronous;
        int result;
    } services[] = {{"once", false, LeftInPlace}, {"", true, LeftInPlace}, {"", false, AwaitsSigner}};
    const auto takeFolder = [&] { fs::rename(m_home / "out", m_home / "taken"); };
    // Takes the folder into the returned function by value, since that function is called long
    // after this one has returned.
    const auto takeHidden = [&](const char* folder) {
        return [folder = m_home / folder] {
            for (const fs::path& file : platform::hiddenFiles(folder, "")) fs::remove(file);
        };
    };
    // The moment is a logged message: the action runs inside the engine's own step, between two of
    // its operations. With three services and four clients there are twelve rounds.
    const struct {
        unsigned moment;
        std::function<void()> act;
        bool isPrepared;
    } clients[] = {{msg::RemotePrepared, takeFolder, true},
                   {msg::RemoteInserted, takeFolder, true},
                   {msg::RemotePrepared, takeHidden("spool"), false},
                   {msg::RemoteInserted, takeHidden("out"), true}};
    for (const auto& [token, isSynchronous, result] : services)
        for (const auto& [moment, act, isPrepared] : clients) {
            SCOPED_TRACE(token + " " + std::to_string(isSynchronous) + " " + std::to_string(moment));
            Restart(Remote::SWISSCOM);
            m_core->SetRemoteSignSynchronRequest(isSynchronous);
            fs::create_directories(m_home / "out");
            CTaskDescriptor task = Task("a.pdf", token);
            task.document.setDestdir(Path("out"));
            task.setDocumentFile(Path("spool/a.pdf"));
            Colleague client;
            client.event = CMsg::Text(moment);
            client.act = act;
            m_core->RegisterEventLogger(&client);
            m_result = {};
            EXPECT_NE(m_engine->SignRemote(&task, &m_result), EngineNotRunning);
            m_core->UnregisterEventLogger(&client);
            // Without its prepared copy a document can't be completed, whatever the service, so
            // LeftInPlace is expected in all three cases.
            EXPECT_EQ(m_result.result, isPrepared ? result : int(LeftInPlace)) << m_result.message;
            // A folder that has vanished must not be reported as a lack of room.
            EXPECT_THAT(m_events.Take(), Not(Contains(CMsg::Text(msg::DiskFull))));

            fs::remove_all(m_home / "taken");
            fs::create_directories(m_home / "out");
            // Up to two more steps, because a document may first have to be fetched or begun anew.
            // The result is emptied each time, so the engine has to go by what it has noted
            // itself.
            for (int step = 0; step < 2 && m_result.result != Signed; ++step)
                m_engine->SignRemote(&task, &(m_result = {}));
            EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "out/a.pdf")) << m_result.message;
            // The next round needs an empty place, or it would find this document and pass without
            // a signature.
            fs::remove(m_home / "out/a.pdf");
        }
}

// The server was killed while it deleted what had led to the signature, and a client has the document.
TEST_F(RemoteSign, WhatWasDeliveredBeforeAKillIsNotSignedAgain) {
    const fs::path in = m_home / "in", kept = m_home / "kept", document = in / "a.pdf";
    for (const char* folder : {"in", "out", "err", "kept"}) fs::create_directory(m_home / folder);
    auto& settings = *Settings(*m_core).GetFilestoreProperties();
    settings.SetInputdir(Path("in"));
    settings.SetOutputdir(Path("out"));
    settings.SetErrordir(Path("err"));
    settings.SetBackupDocuments(false);
    // Builds an engine of its own for each call, so the second scan knows no more than a restarted
    // server: what lies in the folders.
    const auto scan = [&] {
        FilestoreEngine engine;
        engine.SetRest({});
        ASSERT_EQ(engine.Initialize(m_core.get()), EngineSuccess);
        ASSERT_EQ(engine.Start(true, {}), EngineSuccess);
        FilestoreWorker::Settings folder;
        folder.input = in;
        folder.batchSize = 1;
        FilestoreWorker(engine, BlockedFolders(*m_core, in, m_home / "out"), folder).Scan();
    };
    struct Killer : ILogTarget {
        std::function<void()> act;
        void Initialize(IEngineHost*) override {}
        void LogEvent(event::Severity, event::Module, const wxString&, const wxString& message) override {
            // The message is a pattern with values in it, so only the words before the first
            // placeholder are compared.
            if (message.StartsWith(CMsg::Text(msg::TaskDoneIn).BeforeFirst('%'))) act();
        }
    } killer;
    // Keeps the input folder as it was when the task was reported as done, before the rest is
    // deleted. A hard link is enough for files that are merely removed later, but one that is
    // rewritten in place would change under the link too. The prepared copy is left out, as if its
    // deletion had come just before the kill.
    killer.act = [&] {
        for (const auto& file : fs::directory_iterator(in)) {
            const std::string name = file.path().filename();
            if (name == ".unfinished")  // which is rewritten in place
                fs::copy_file(file, kept / name);
            else if (!name.ends_with(".prepared"))
                fs::create_hard_link(file, kept / name);
        }
    };
    lab::writeFile(document, platform::bytesOf(lab::onePagePdf("a")));
    m_core->RegisterEventLogger(&killer);
    scan();
    m_core->UnregisterEventLogger(&killer);
    // Proves that the first scan has delivered the document, and plays the client who takes it.
    ASSERT_TRUE(fs::remove(m_home / "out/a.pdf"));
    // Proves that the snapshot was made. With an empty folder the second scan would have nothing
    // to do, and the checks below would hold for no reason.
    ASSERT_TRUE(fs::exists(kept / "a.pdf"));
    fs::remove_all(in);
    fs::rename(kept, in);

    const std::string asked = Requests();
    scan();
    // The document is in the input folder again and the output folder is empty, yet the service
    // must not be asked. The notes have to tell that it was delivered.
    EXPECT_EQ(Requests(), asked);
    for (const char* folder : {"in", "out", "err"}) EXPECT_TRUE(fs::is_empty(m_home / folder)) << folder;
}

TEST_F(RemoteSign, WaitingForASignerNeedsNoRoom) {
    const lab::FullDisk disk(m_home / "spool");
    if (!disk) GTEST_SKIP() << "needs a disk of its own";
    disk.makeRoom();
    fs::create_directory(m_home / "out");
    CTaskDescriptor task = Task("a.pdf", "wait");
    task.document.setDestdir(Path("out"));
    task.setDocumentFile(Path("spool/a.pdf"));
    // The result is emptied for each step and returned through the comma operator. The engine's
    // own answer is dropped on purpose.
    const auto step = [&] { return m_engine->SignRemote(&task, &(m_result = {})), m_result.result; };
    // 5 << 20 is 5242880 bytes. The stream's errors aren't looked at, so what no longer fits is
    // simply not written.
    const auto fill = [&] { std::ofstream(m_home / "spool/.rest") << std::string(5 << 20, 'x'); };
    // Where not even the first answer can be noted, he is asked anew: he hasn't refused.
    Colleague client;
    client.event = CMsg::Text(msg::RemotePrepared);
    // Fills the disk when the document has been prepared, before the answer of the service can be
    // noted.
    client.act = fill;
    m_core->RegisterEventLogger(&client);
    step();
    m_core->UnregisterEventLogger(&client);
    disk.makeRoom();
    ASSERT_EQ(step(), AwaitsSigner) << m_result.message;
    fill();
    // The disk is full again, and the wait must neither fail nor be forgotten. The signed document
    // then goes to "out", which lies outside the filled folder.
    EXPECT_EQ(step(), AwaitsSigner) << m_result.message;
    EXPECT_EQ(step(), Signed) << m_result.message;
}

TEST_F(RemoteSign, AccountIsTestedAndWholeDocumentsAreSigned) {
    auto* connector = m_engine->GetRemoteSignConnector();
    CRemoteSignInput input;
    CRemoteSignResult result;
    EXPECT_EQ(connector->TestLogin(input, result), EngineSuccess);
    // Changes the login of this connector alone; the settings keep the right password.
    connector->SetLogin({"user", {}, "wrong", {}, {}});
    EXPECT_NE(connector->TestLogin(input, result), EngineSuccess);
    EXPECT_EQ(result.errorcode, -303);

    input.documentname = "a.txt";
    input.documentdata = {'a', 'b', 'c'};
    ASSERT_EQ(connector->Sign(input, result), EngineSuccess) << result.errormessage;
    EXPECT_EQ(result.signfile, "signed/a.txt");
    // The three bytes "abc" are YWJj in Base64, so the whole document was sent and not just its
    // hash.
    EXPECT_THAT(Requests(), HasSubstr("<data>YWJj</data>"));
}

TEST_F(RemoteSign, AsksForATan) {
    ASSERT_EQ(Sign("a.pdf", "tan"), EngineSuccess) << m_result.message;
    EXPECT_EQ(m_result.remoteState, TanAwaited);
    // A wrong TAN isn't an error of the engine: the step succeeds, and the process stays open for
    // another try.
    ASSERT_EQ(Sign("a.pdf", "tan", Step::TAN_RECIEVED, "9999"), EngineSuccess);
    EXPECT_EQ(m_result.remoteState, WrongTan);
    Restart();
    ASSERT_EQ(Sign("a.pdf", "tan", Step::REQUEST_TAN), EngineSuccess);
    EXPECT_EQ(m_result.remoteState, TanAwaited);
    ASSERT_EQ(Sign("a.pdf", "tan", Step::TAN_RECIEVED, "1234"), EngineSuccess) << m_result.message;
    EXPECT_TRUE(IsSigned("a.pdf"));
    // A TAN must not get into the log. Restart() has dropped the older events, so these are the
    // ones of the last two steps.
    for (const wxString& event : m_events.Take()) EXPECT_FALSE(event.Contains("1234"));
}

// Its answer got lost. A second one would be refused, or cost one of the signer's tries.
TEST_F(RemoteSign, ATanIsSentOnce) {
    // In the first round the service has got the TAN though its answer was lost, so the engine
    // mustn't send it again. In the second it was never sent, so the waiting step has to hand it
    // in. The same call must get both right.
    for (const bool hasArrived : {true, false}) {
        const char *name = hasArrived ? "a.pdf" : "b.pdf", *token = hasArrived ? "losttan" : "tan";
        ASSERT_EQ(Sign(name, token), EngineSuccess) << m_result.message;
        if (hasArrived) {
            EXPECT_NE(Sign(name, token, Step::TAN_RECIEVED, "1234"), EngineSuccess);
            EXPECT_EQ(m_result.remoteState, RemoteWaiting);
        }
        ASSERT_EQ(Sign(name, token, Step::WAITING_SIGN, "1234"), EngineSuccess) << m_result.message;
        EXPECT_TRUE(IsSigned(name));
    }
}

// Engines without a front end can't ask for one, so nobody waits for it.
TEST_F(RemoteSign, DocumentsThatNeedATanFailWhereNobodyIsAsked) {
    for (const char* token : {"tan", "latetan"}) {
        CTaskDescriptor task = Task("a.pdf", token);
        int answer = m_engine->SignRemote(&task, &m_result);
        // With "latetan" the service asks for the TAN only at the second step, with "tan" at the
        // first. Both have to end in the same failure.
        if (m_result.result == AwaitsSigner) answer = m_engine->SignRemote(&task, &m_result);
        EXPECT_NE(answer, EngineSuccess) << token;
        EXPECT_EQ(m_result.result, Failed) << token;
        EXPECT_EQ(m_result.message, CMsg::Text(msg::RemoteTanNotAsked)) << token;
        EXPECT_THAT(m_events.Take().back(), HasSubstr(m_result.message)) << token;
        EXPECT_EQ(Signatures("a.pdf"), 0) << token;

        // Not again while its engine finds no other place for it.
        const std::string asked = Requests();
        // The refusal is noted beside the document, so another step repeats the failure without
        // asking the service. EndDialogue() deletes that note, and just the document remains.
        m_engine->SignRemote(&task, &m_result);
        EXPECT_EQ(m_result.result, Failed) << token;
        EXPECT_EQ(Requests(), asked) << token;
        RemoteSigner::EndDialogue(task);
        EXPECT_EQ(FilesInSpool(), 1u) << token;
    }
}

// Somebody who had been on holiday. Meanwhile another document is the first of the day.
TEST_F(RemoteSign, SignersMayTakeMoreThanAWeek) {
    CTaskDescriptor task = Task("a.pdf", "wait");
    m_engine->SignRemote(&task, &m_result);
    ASSERT_EQ(m_result.result, AwaitsSigner) << m_result.message;
    // Makes all working files 24 * 8 = 192 hours old, but not the document. Signing b.pdf in the
    // same folder must then not clear them away as leftovers.
    for (const auto& file : fs::directory_iterator(m_home / "spool"))
        if (file.path().filename() != "a.pdf")
            fs::last_write_time(file, fs::file_time_type::clock::now() - std::chrono::hours(24 * 8));
    Restart();
    ASSERT_EQ(Sign("b.pdf", ""), EngineSuccess) << m_result.message;
    task = Task("a.pdf", "wait");
    for (int poll = 0; poll < 2; ++poll) m_engine->SignRemote(&task, &m_result);
    EXPECT_EQ(m_result.result, Signed) << m_result.message;
    EXPECT_TRUE(IsSigned("a.pdf"));
}

// Which kept it beside the place of the signed document.
TEST_F(RemoteSign, SignersMayConfirmWhatAnOlderVersionHasPrepared) {
    fs::create_directory(m_home / "out");
    CTaskDescriptor task = Task("a.pdf", "wait");
    task.document.setDestdir(Path("out"));
    task.setDocumentFile(Path("spool/a.pdf"));
    m_engine->SignRemote(&task, &m_result);
    ASSERT_EQ(m_result.result, AwaitsSigner) << m_result.message;
    // Both files are looked up before one is moved, as their names are the pattern for the new
    // ones. From ".x.prepared" come ".x.processing" for the copy and ".dialogue.x.processing" for
    // its note.
    const fs::path copy = Hidden(".prepared").at(0), note = Hidden(".dialogue").at(0);
    const std::string name = copy.stem().native() + ".processing";
    fs::rename(copy, m_home / "out" / name);
    platform::writeNote(m_home / "out" / (".dialogue" + name), *platform::readNote(note));
    fs::remove(note);
    for (int poll = 0; poll < 2; ++poll) m_engine->SignRemote(&task, &m_result);
    EXPECT_EQ(m_result.result, Signed) << m_result.message;
    // The option -A lists hidden files too, so the moved copy and its note have to be gone.
    EXPECT_EQ(lab::run({"ls", "-A", m_home / "out"}).text, "a.pdf\n");
    EXPECT_EQ(FilesInSpool(), 1u);
}

// Only theirs: other signers are still awaited, and a document may have the extension of our files.
TEST_F(RemoteSign, WhatWaitedForWithdrawnDocumentsGoes) {
    for (const char* name : {"a.pdf", "b.pdf", "c.pdf"})
        ASSERT_EQ(Sign(name, "wait"), EngineSuccess) << m_result.message;
    // The result of the last document in the loop, c.pdf, which is the one that is polled below.
    const SignResultDescriptor waiting = m_result;
    lab::writeFile(m_home / "spool/letter.pam", platform::bytesOf("Dear Ada,"));
    // The first document leaves its .pam file behind, the second just its hidden files. Both kinds
    // of rest have to go.
    for (const char* name : {"a.pdf", "b.pdf", "b.pdf.pam"}) fs::remove(m_home / "spool" / name);
    // Those that can't be read now count, too: the process may have just one file left to open.
    const int last = ::dup(STDERR_FILENO);
    ::close(last);
    rlimit usual;
    ::getrlimit(RLIMIT_NOFILE, &usual);
    // dup() returned the lowest free descriptor, and descriptors must be smaller than the limit.
    // If it was 7, the limit is 8, and exactly one more file can be open at a time.
    const rlimit few{rlim_t(last + 1), usual.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &few);
    // A note that can't be opened for want of a descriptor mustn't make its files look abandoned.
    // The second call, with the usual limit, does the clearing.
    RemoteSignDocument::DiscardWithdrawn(m_home / "spool");
    ::setrlimit(RLIMIT_NOFILE, &usual);
    RemoteSignDocument::DiscardWithdrawn(m_home / "spool");
    // What stays is c.pdf with its .pam file, its prepared copy and its note, and letter.pam,
    // which belongs to nobody's signature. After c.pdf is signed, two are left.
    EXPECT_EQ(FilesInSpool(), 5u);
    for (int poll = 0; poll < 2; ++poll) {
        // Both polls start from the same stored process, the first of them to hear that the signer
        // is still awaited.
        m_result = waiting;
        ASSERT_EQ(Sign("c.pdf", "wait", Step::WAITING_SIGN), EngineSuccess) << m_result.message;
    }
    EXPECT_TRUE(IsSigned("c.pdf"));
    EXPECT_EQ(FilesInSpool(), 2u);
}

// Nobody has been asked to sign, so the document stays as it is.
TEST_F(RemoteSign, StopsWhileTheServiceIsSilent) {
    CTaskDescriptor task = Task("a.pdf", "silent");
    // The future is destroyed before the task it uses, and its destructor waits for the thread, so
    // the task outlives the call.
    auto signing = std::async(std::launch::async, [&] { return m_engine->SignRemote(&task, &m_result); });
    while (Requests().find("CREATE_SIGN_PROCESS") == std::string::npos)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    const auto start = std::chrono::steady_clock::now();
    // Comes after the request has arrived at the gateway, so it has to break off a wait that has
    // really begun. The result then tells that the document was left alone, and no timeout may be
    // logged.
    m_engine->Stop();
    EXPECT_EQ(signing.get(), EngineNotRunning);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
    EXPECT_EQ(m_result.result, LeftInPlace);
    EXPECT_EQ(FilesInSpool(), 1u);
    for (const wxString& event : m_events.Take()) EXPECT_FALSE(event.Contains("expired")) << event;

    const lab::Background silent("gateway.py", {lab::get().file("").string(), m_home / "asked", "silent"});
    Settings(*m_core).GetRemoteSignDescriptor()->SetPortA(silent.port());
    auto offer = std::async(std::launch::async, [&] {
        return remotesign::AskService(*m_core, {"user", {}, "secret", {}, {}}, true);
    });
    // Shows that the question is still open after a second, or the check after Stop() would prove
    // nothing.
    EXPECT_EQ(offer.wait_for(std::chrono::seconds(1)), std::future_status::timeout);
    m_core->Stop();
    EXPECT_EQ(offer.wait_for(std::chrono::seconds(2)), std::future_status::ready);
}

// The document stays as it is, and can be signed the next time.
TEST_F(RemoteSign, FailuresLeaveTheDocumentWhole) {
    // One failed step on a.pdf with all that must hold afterwards: the reason is told, nothing is
    // signed and no working file remains. That makes the calls below independent of each other.
    const auto fails = [&](const char* token, const wxString& reason, int step = Step::PROCESS_SIGN) {
        EXPECT_NE(Sign("a.pdf", token, step), EngineSuccess) << token;
        EXPECT_EQ(m_result.result, Failed) << token;
        EXPECT_EQ(m_result.message, reason) << token;
        EXPECT_EQ(Signatures("a.pdf"), 0) << token;
        EXPECT_EQ(FilesInSpool(), 1u) << token;
    };
    fails("garbage", CMsg::Text(msg::GatewayReplyUnreadable));
    fails("hangup", CMsg::Text(msg::GatewayReplyEmpty));
    fails("flood", CMsg::Text(msg::GatewayReplyUnreadable));
    fails("other", m_core->GetSignatureProvider()->status(-1035).getErrorDescription());
    fails("stranger", CMsg::Text(msg::RemoteOtherSigner));
    // The refusal comes with the second step, so the first one has to succeed and leave its
    // process in m_result.
    ASSERT_EQ(Sign("a.pdf", "cancel"), EngineSuccess);
    fails("cancel", CMsg::Text(msg::RemoteCancelled), Step::WAITING_SIGN);

    // Who may write beside the document could have had a file of ours copied there.
    fs::create_directory(m_home / "private");
    lab::writeFile(m_home / "private/key", platform::bytesOf(lab::onePagePdf("key")));
    ASSERT_EQ(Sign("a.pdf", "wait"), EngineSuccess) << m_result.message;
    const fs::path prepared = Hidden(".prepared").at(0);
    fs::remove(prepared);
    // The link has the name of the prepared copy but leads to a file elsewhere. It must not be
    // followed, or the content of that file could end up in the signed document.
    fs::create_symlink(m_home / "private/key", prepared);
    // The service still answers that the signer is awaited, so this result isn't checked. The copy
    // is needed at the next step, which has to fail.
    Sign("a.pdf", "wait", Step::WAITING_SIGN);
    fails("wait", CMsg::Text(msg::RemoteNoLongerPrepared), Step::WAITING_SIGN);

    Settings(*m_core).GetRemoteSignDescriptor()->SetPassword("wrong");
    fails("", CMsg::Text(msg::SignMeInvalidLogin));
    Settings(*m_core).GetRemoteSignDescriptor()->SetPassword("secret");
    Restart(Remote::VLSIGN);
    fails("", CMsg::Format(msg::NoRemoteConnector, "VLSIGN"));

    // A document that only has the name of our file.
    lab::writeFile(m_home / "spool/a.pdf.pam", platform::bytesOf("Palm image"));
    EXPECT_NE(Sign("a.pdf", ""), EngineSuccess);
    // "Palm image" has 10 bytes, so the file is untouched. A name alone doesn't make it ours, and
    // the document isn't signed over it.
    EXPECT_EQ(lab::readFile(m_home / "spool/a.pdf.pam").size(), 10u);

    // Of a process that was killed in the middle.
    lab::writeFile(m_home / "spool/a.pdf.pam", platform::bytesOf("1\r\n2\r\n"));
    Restart();
    // This time the content of the .pam file looks like the server's own, so it counts as a
    // leftover and doesn't stand in the way.
    EXPECT_EQ(Sign("a.pdf", ""), EngineSuccess) << m_result.message;
    EXPECT_TRUE(IsSigned("a.pdf"));
}

// Others may write beside the documents, also while the server works there.
TEST_F(RemoteSign, ChangedTextIsNeverSigned) {
    DropBill("a.pdf", "Pay 100");
    Colleague colleague;
    colleague.event = CMsg::Text(msg::RemotePrepared);
    // Changes the working copy after it was prepared, while the signature is on its way. The
    // signature would belong to other bytes, so the engine has to compare before it completes the
    // document.
    colleague.act = [&] { Rewrite(".remote-", "Pay 100", "Pay 999"); };
    m_core->RegisterEventLogger(&colleague);
    EXPECT_NE(Sign("a.pdf", ""), EngineSuccess);
    EXPECT_EQ(m_result.message, CMsg::Text(msg::RemoteNoLongerPrepared));
    EXPECT_EQ(Signatures("a.pdf"), 0);
    m_core->UnregisterEventLogger(&colleague);

    // At the last moment: the newer text stays, and can be signed the next time.
    CTaskDescriptor task = Task("a.pdf", "");
    // Called when the signed document is about to take its place. The original has changed by
    // then, and replacing it would lose the newer text.
    task.beforePlaced = [&](const fs::path&) { Rewrite("a.pdf", "Pay 100", "Pay 200"); };
    m_engine->SignRemote(&task, &m_result);
    EXPECT_EQ(m_result.result, LeftInPlace);
    EXPECT_THAT(TextOf("a.pdf"), HasSubstr("Pay 200"));
    EXPECT_EQ(FilesInSpool(), 1u);
}

// Neither does the old version take the place of a newer document, nor do others say what completes it.
TEST_F(RemoteSign, WhatChangesWhileTheSignerIsAwaitedIsNotCompleted) {
    // The final check of signatures is off, so it can't be what notices a mix-up; the comparison
    // with what was noted has to do it.
    Settings(*m_core).GetSignatureMode()->SetCheckSignature(false);
    Restart();
    const auto step = [this](const char* name) {
        CTaskDescriptor task = Task(name, "wait");
        m_result = {};
        m_engine->SignRemote(&task, &m_result);
    };
    // Another document whose signer is awaited, with all that the server has noted, under the first one's
    // names.
    const auto exchange = [&] {
        // The names of the first document's files are taken before the second has any; afterwards
        // the two couldn't be told apart.
        const fs::path own = Hidden(".prepared").at(0), ownNote = Hidden(".dialogue").at(0);
        DropBill("b.pdf", "Pay 999");
        step("b.pdf");
        for (const fs::path& file : Hidden(".prepared"))
            if (file != own) fs::rename(file, own);
        for (const fs::path& file : Hidden(".dialogue"))
            if (file != ownNote) fs::rename(file, ownNote);
        // With this the first document has a prepared copy, a note and a .pam file that fit
        // together but all belong to the other one. Only a comparison with the document itself can
        // tell.
        fs::rename(m_home / "spool/b.pdf.pam", m_home / "spool/a.pdf.pam");
        fs::remove(m_home / "spool/b.pdf");
    };
    // The text is what the document must show in the end. It stays "Pay 100" where only the files
    // beside it are changed.
    const struct {
        std::string what;
        std::function<void()> change;
        std::string text = "Pay 100";
    } cases[] = {
        {"rewritten", [&] { Rewrite("a.pdf", "Pay 100", "Pay 200"); }, "Pay 200"},
        {"replaced", [&] { fs::remove(m_home / "spool/a.pdf"), DropBill("a.pdf", "Pay 300"); }, "Pay 300"},
        {"room", [&] { Rewrite("a.pdf.pam", "\r\n3", "\r\n2"); }},
        {"note", exchange},
    };
    for (const auto& [what, change, text] : cases) {
        // Engines that keep nothing between the steps begin anew, with what is there now.
        DropBill("a.pdf", "Pay 100 to " + what);
        step("a.pdf");
        ASSERT_EQ(m_result.result, AwaitsSigner) << what;
        change();
        // Three steps are enough: one begins anew, one hears that the signer is awaited, one
        // completes. The text checked below shows that the present document was signed and not the
        // earlier one.
        for (int i = 0; i < 3 && Signatures("a.pdf") == 0; ++i) step("a.pdf");
        EXPECT_EQ(m_result.result, Signed) << what << m_result.message;
        EXPECT_TRUE(IsSigned("a.pdf")) << what;
        EXPECT_THAT(TextOf("a.pdf"), HasSubstr(text)) << what;

        // A database only has the process.
        DropBill("a.pdf", "Pay 100 for " + what);
        ASSERT_EQ(Sign("a.pdf", "wait"), EngineSuccess) << what;
        change();
        // Here the caller names the process, so the engine may not begin another one by itself. It
        // has to fail, at the latest at the second step, when the signature is there.
        for (int i = 0; i < 2 && m_result.result != Failed; ++i) Sign("a.pdf", "wait", Step::WAITING_SIGN);
        EXPECT_EQ(m_result.message, CMsg::Text(msg::RemoteNoLongerPrepared)) << what;
        EXPECT_EQ(Signatures("a.pdf"), 0) << what;
        EXPECT_THAT(TextOf("a.pdf"), HasSubstr(text)) << what;
        EXPECT_EQ(FilesInSpool(), what == "note" ? 2u : 1u) << what;  // which isn't ours, and stays
    }
}

TEST_F(RemoteSign, BatchIsSignedWithOneTan) {
    CRemoteSignBatch batch;
    batch.task.token = "tan";
    // Each document has a task of its own, while the token that counts for the service is that of
    // the batch.
    for (const char* name : {"a.pdf", "b.pdf"}) batch.items.emplace_back().task = Task(name, "tan");
    ASSERT_EQ(m_engine->SignRemoteBatch(&batch, &m_result), EngineSuccess) << m_result.message;
    EXPECT_EQ(m_result.remoteState, TanAwaited);

    Restart();
    batch.remoteTask = Next(Step::TAN_RECIEVED);
    batch.remoteTask.tan = "1234";
    // Takes away what the second document needs for its completion. The batch still succeeds as a
    // whole, and the failure is found in its item.
    fs::remove(m_home / "spool/b.pdf.pam");
    ASSERT_EQ(m_engine->SignRemoteBatch(&batch, &m_result), EngineSuccess) << m_result.message;
    EXPECT_TRUE(IsSigned("a.pdf"));
    EXPECT_EQ(batch.items[0].signedFile, Path("spool/a.pdf"));
    // The other one fares for itself.
    EXPECT_TRUE(batch.items[1].HasError());
    EXPECT_EQ(Signatures("b.pdf"), 0);
    // Just the two documents: the working files of the failed one are cleared away as well.
    EXPECT_EQ(FilesInSpool(), 2u);

    // One that the service refuses as a whole.
    batch.remoteTask = {};
    batch.task.token = "garbage";
    // The first document is signed already, so b.pdf moves up and is items[0] in the check below.
    batch.items.erase(batch.items.begin());
    EXPECT_NE(m_engine->SignRemoteBatch(&batch, &m_result), EngineSuccess);
    EXPECT_EQ(batch.items[0].errorDescr, CMsg::Text(msg::GatewayReplyUnreadable));

    Restart(Remote::SWISSCOM);
    EXPECT_EQ(m_engine->SignRemoteBatch(&batch, &m_result), EngineUnsupported);
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Text(msg::RemoteTakesNoBatches)));
}

// The front end may take a document back while the signer is asked. The service doesn't hear of it.
TEST_F(RemoteSign, BatchGetsItsOwnSignaturesThoughADocumentIsGone) {
    Settings(*m_core).GetSignatureMode()->SetCheckSignature(false);
    Restart();
    CRemoteSignBatch batch;
    batch.task.token = "tan";
    for (const char* name : {"a.pdf", "b.pdf", "c.pdf"}) batch.items.emplace_back().task = Task(name, "tan");
    ASSERT_EQ(m_engine->SignRemoteBatch(&batch, &m_result), EngineSuccess) << m_result.message;

    // Moves b.pdf to position 0 and c.pdf to 1, while the service still answers for three.
    // Counting by position would give b.pdf the signature of a.pdf, so signatures have to be
    // matched with their documents in another way.
    batch.items.erase(batch.items.begin());
    batch.remoteTask = Next(Step::TAN_RECIEVED);
    batch.remoteTask.tan = "1234";
    ASSERT_EQ(m_engine->SignRemoteBatch(&batch, &m_result), EngineSuccess) << m_result.message;
    EXPECT_EQ(Signatures("a.pdf"), 0);
    for (const char* name : {"b.pdf", "c.pdf"}) EXPECT_TRUE(IsSigned(name)) << name;
}

// The service answers for a batch as a whole, so no document may drop out before all have their places.
TEST_F(RemoteSign, BatchIsCompletedThoughTheServerStoppedInTheMiddle) {
    const auto newBatch = [this] {
        CRemoteSignBatch batch;
        for (const char* name : {"a.pdf", "b.pdf"}) {
            CTaskDescriptor& task = batch.items.emplace_back().task;
            task = Task(name, "");
            task.document.setDestdir(Path("out"));
            task.setDocumentFile(Path("spool/"s + name));
        }
        return batch;
    };
    fs::create_directories(m_home / "out/b.pdf");  // in the way, so the server tries for a while
    std::future<int> stopped;
    CRemoteSignBatch interrupted = newBatch();
    interrupted.items[1].task.beforePlaced = [&](const fs::path&) {
        // Runs on a thread of its own, since this callback is part of the call that Stop() wants
        // to end and could otherwise wait for itself.
        stopped = std::async(std::launch::async, [&] { return m_engine->Stop(); });
    };
    ASSERT_EQ(m_engine->SignRemoteBatch(&interrupted, &m_result), EngineSuccess) << m_result.message;
    // The batch can still be fetched as a whole, so no item may be reported as signed, not even
    // the first, whose place was free.
    EXPECT_EQ(m_result.remoteState, RemoteWaiting);
    for (const CRemoteSignBatchItem& item : interrupted.items) EXPECT_EQ(item.signedFile, "");
    // Waits until Stop() has returned, because Restart() destroys the engine it works on.
    stopped.get();

    fs::remove(m_home / "out/b.pdf");
    Restart();
    for (int poll = 0; poll < 2; ++poll) {
        // A new batch for each poll, without the callback of the interrupted one. The second poll
        // meets documents that may already be in their places and must succeed all the same.
        CRemoteSignBatch batch = newBatch();
        batch.remoteTask = Next(Step::WAITING_SIGN);
        ASSERT_EQ(m_engine->SignRemoteBatch(&batch, &m_result), EngineSuccess) << m_result.message;
    }
    for (const char* name : {"a.pdf", "b.pdf"})
        EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "out" / name)) << name;
}
