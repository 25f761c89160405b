// An operator acts while the server tries to start by itself.
#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "apiext/src/CertRaw.h"
#include "core/src/console/CmdProcessor.h"
#include "core/src/engines/ISignatureEngine.h"
#include "core/src/engines/queue/SOAPEngineWorker.h"
#include "core/src/remotesign/IRemoteSignConnector.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/TaskDescriptor.h"
#include "tests/core/CoreFixture.h"
#include "tests/lab/Background.h"
#include "tests/lab/Server.h"
#include "tests/lab/TaskQueue.h"

using namespace std::chrono_literals;
using Quillmark::Configuration::CConfiguration;

namespace {

// Acts at the first event that begins with these words.
struct Moment : ILogTarget {
    // Left empty, this matches any message, which the last test uses to act at the very next
    // event.
    wxString words;
    std::function<void()> act;
    void Initialize(IEngineHost*) override {}
    void LogEvent(event::Severity, event::Module, const wxString&, const wxString& message) override {
        // The action is taken out before it runs, so events logged by the action itself don't set
        // it off again.
        if (act && message.StartsWith(words)) std::exchange(act, nullptr)();
    }
};

class Waiting : public Core {
protected:
    // The core gets a plain pointer to a member of this class, so the member has to outlive it.
    Waiting() { m_core->RegisterEventLogger(&m_moment); }
    // Members of this class are destroyed before those of the base. Without the reset the core
    // would shut down with a pointer to a dead log target.
    ~Waiting() override { m_core.reset(); }

    void Open(const std::string& sections = "") {
        StartApp(sections);
        auto& config = Settings(*m_core);
        config.SetOperationMode(CConfiguration::NETWORK);
        config.GetNetworkConnectorEngineProperties()->SetInputdir(m_home.string());
        config.GetNetworkConnectorEngineProperties()->SetBackupDocuments(false);
    }
    // Arms a console STOP for the first event that begins like the given message. The caller
    // formats the message with "@" in place of its variable part, and the text before that sign is
    // compared.
    void StopAt(const wxString& message) {
        m_moment.words = message.BeforeFirst('@');
        // This runs inside LogEvent, so the stop arrives while the call that logged the event is
        // still under way. The user has to be in the settings before LOGON, and the password has
        // to follow before STOP.
        m_moment.act = [this] {
            Settings(*m_core).GetRemoteConnDescriptor()->SetUsers({{"Ada", "Secret"}});
            CmdProcessor console(*m_core);
            console.executeCommand("LOGON Ada");
            console.executeCommand("PASSWD Secret");
            EXPECT_TRUE(console.executeCommand("STOP").StartsWith("100"));
        };
    }

    Moment m_moment;
};

}

TEST_F(Waiting, EndsWithAStopWhileTheEngineStarts) {
    Open();
    m_core->SelectCertificate(std::move(m_core->GetCertificates()[lab::rsa]));
    StopAt(CMsg::Format(msg::EngineInitialized, "@"));
    m_core->TryAgain();
    EXPECT_EQ(m_core->GetStatus(), QuillmarkCore::Stopped);
    // The action is used up, so nothing would stop a second attempt. The status shows that an
    // automatic retry respects the operator's stop, while the explicit Start below works again.
    m_core->TryAgain();
    EXPECT_EQ(m_core->GetStatus(), QuillmarkCore::Stopped);
    EXPECT_EQ(m_core->Start(true), QuillmarkCore::Success);
}

TEST_F(Waiting, APauseWhileTheSessionOpensHolds) {
    Open("<remoteconnector><activated>true</activated><port>" + std::to_string(lab::freePort()) +
         "</port></remoteconnector>");
    m_core->SetTimestampInstance(false);
    m_core->SelectCertificate(std::move(m_core->GetCertificates()[lab::rsa]));
    lab::writeFile(m_home / "a.pdf", platform::bytesOf(lab::onePagePdf("a")));
    // The pause is tried at two points of the start, once the engine is initialized and once the
    // session is open.
    for (const unsigned moment : {msg::EngineInitialized, msg::SessionOpened}) {
        // The raw message text still has its placeholders, so the part before the first percent
        // sign is what a real event begins with.
        m_moment.words = CMsg::Text(moment).BeforeFirst('%');
        m_moment.act = [this] { EXPECT_EQ(m_core->Pause(), QuillmarkCore::Success); };
        EXPECT_EQ(m_core->Start(true), QuillmarkCore::Success);
        SignResultDescriptor result;
        // Start reported success, yet the refusal shows that the pause made in its midst was not
        // overwritten.
        EXPECT_EQ(m_core->RemoteUserSignDocument("Ada", "a.pdf", &result), EngineNotRunning);
        EXPECT_EQ(m_core->Resume(), QuillmarkCore::Success);
        // What becomes of it is the configuration's business.
        EXPECT_NE(m_core->RemoteUserSignDocument("Ada", "a.pdf", &result), EngineNotRunning);
        // The next turn needs a start from the beginning to reach its own moment.
        m_core->Stop();
    }
}

TEST_F(Waiting, EndsWithAStopWhileTheDatabaseIsGivenUp) {
    lab::Postgres postgres;
    std::filesystem::create_directory(m_home / "spool");
    const lab::TaskQueue tables(postgres, m_home / "spool");
    // Shortens the worker's second to a millisecond, so that its waiting times pass quickly. The
    // value is static and stays changed for later tests in this process.
    CSOAPEngineWorker::second = 1ms;
    const std::string config =
        "<configuration><core><operationmode>SOAP</operationmode><cspmode>WINDOWS_CERTSTORE</cspmode>"
        "<session><autostart><active>true</active><searchstrategy>VALID_FIRST_CERT</searchstrategy>"
        "</autostart></session></core>" +
        lab::TaskQueue::settings(postgres, false) + "</configuration>";
    ASSERT_TRUE(platform::writeFile(m_home / "config2.xml", platform::bytesOf(config)));
    m_core->StartApp(true);
    ASSERT_EQ(m_core->GetStatus(), QuillmarkCore::Running);
    // Armed once the core runs and before the database goes, so that the event comes from the loss
    // of the database.
    StopAt(CMsg::Format(msg::QueueError, "@"));
    postgres.stop();
    // Waits at most 3000 times 10 ms, about 30 seconds, for the core to leave the running state.
    for (int i = 0; m_core->GetStatus() == QuillmarkCore::Running && i < 3000; ++i)
        std::this_thread::sleep_for(10ms);
    // Leaves time for a late retry, which would show up as waiting in the check below.
    std::this_thread::sleep_for(300ms);
    EXPECT_FALSE(m_core->IsWaiting());
}

// The answer of the signing service comes when the operator has already decided otherwise.
TEST_F(Waiting, LeavesWhatTheOperatorHasChosen) {
    const lab::Background gateway("gateway.py",
                                  {lab::get().file("").string(), (m_home / "requests").string()});
    Open();
    m_core->SetTimestampInstance(false);
    m_core->SetUseRemoteSign(true);
    auto& config = Settings(*m_core);
    config.SetAutostartCertificate("C1");
    auto& service = *config.GetRemoteSignDescriptor();
    service.SetPortA(gateway.port());
    service.SetUser("user");
    service.SetPassword("secret");
    const auto chosen = std::make_shared<CRemoteSignCertInfo>();
    // In the first turn the operator merely picks a certificate; in the second he also tries a
    // start, which fails because the input folder does not exist.
    for (const bool starts : {false, true}) {
        m_core->SetRemoteSignCertInfo(nullptr);
        m_core->SetWaiting(true);
        // Set after the two calls above, so that events they may log don't use it up. The captured
        // references hold because TryAgain runs within the same turn.
        m_moment.act = [&] {
            m_core->SetRemoteSignCertInfo(chosen);
            if (!starts) return;
            config.GetNetworkConnectorEngineProperties()->SetInputdir("/nowhere");
            EXPECT_EQ(m_core->Start(true), QuillmarkCore::Failure);
        };
        m_core->TryAgain();
        // Shared pointers compare by address, so this demands the very object the operator chose
        // and not an equal one from the service.
        EXPECT_EQ(m_core->GetRemoteSignCertInfo(), chosen);
        EXPECT_TRUE(m_core->IsWaiting());  // also for the folder of the operator's own start
    }
}
