/*
 * Checks that EngineControl brings an engine to the state wanted last, even when commands arrive
 * while another is being carried out. A fake engine writes down each command and can run a
 * callback in the middle of it, so crossings happen on one thread and in a fixed order. The
 * fixture wraps the control's protocol: a start is claimed, given its engine and confirmed, and
 * other changes are recorded first and then settled.
 */
#include "core/src/core/EngineControl.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>

#include "core/src/engines/ISignatureEngine.h"

using testing::ElementsAre;

namespace {

// Keeps what it is told, and lets a test act in the middle of that.
struct Engine : ISignatureEngine {
    std::vector<std::string> told;
    std::function<void()> meanwhile;
    int Note(const char* command) {
        told.push_back(command);
        // Emptied before it is called, so that a command given by the callback can't run it again.
        if (meanwhile) std::exchange(meanwhile, nullptr)();
        return EngineSuccess;
    }
    int Start(bool, const wxString&) override { return Note("start"); }
    int Pause() override { return Note("pause"); }
    int Resume() override { return Note("resume"); }
    int Stop() override { return Note("stop"); }

    int Initialize(IEngineHost*) override { return EngineSuccess; }
    int Cleanup() override { return EngineSuccess; }
    int Sign(CTaskDescriptor*, cordelapi::core::CSignatureDescriptor*, SignResultDescriptor*) override {
        return EngineUnsupported;
    }
    int Sign(CTaskDescriptor*, SignResultDescriptor*) override { return EngineUnsupported; }
    int Sign(const wxString&, SignResultDescriptor*) override { return EngineUnsupported; }
    bool AcceptsConsoleDocuments() override { return false; }
    wxString GetEngineName() override { return "engine"; }
    int GetState() override { return EngineNew; }
    int GetTotalProcessed() override { return 0; }
    int GetTotalSuccess() override { return 0; }
    int GetTotalFailed() override { return 0; }
    wxDateTime GetSessionStart() override { return {}; }
};

class Control : public testing::Test {
protected:
    // Returns false if the start is refused or no longer wanted at its end. A refused start leaves
    // m_engine as it was. If the engine throws, start is destroyed without Succeed, and that must
    // stop the engine.
    bool Start(EngineControl::Starter by = EngineControl::Operator) {
        EngineControl::Start start(m_control, by);
        if (!start) return false;
        start.Use(m_engine = std::make_shared<Engine>());
        m_engine->meanwhile = std::exchange(m_duringStart, nullptr);
        // Called through the interface, as the override here declares no default arguments.
        static_cast<ISignatureEngine&>(*m_engine).Start();
        return start.Succeed();
    }
    // Change only records the wish and tells whether the state matched; Settle passes it on to the
    // engine.
    bool Command(EngineControl::Status from, EngineControl::Status to) {
        const bool changed = m_control.Change(from, to);
        m_control.Settle();
        return changed;
    }
    void Stop(EngineControl::Starter next = EngineControl::Itself) {
        m_control.Stop(next);
        m_control.Settle();
    }

    EngineControl m_control;
    std::shared_ptr<Engine> m_engine;
    std::function<void()> m_duringStart;
};

TEST_F(Control, AStartEndsWithWhatIsWantedByThen) {
    m_duringStart = [this] {
        // The status already counts as running during the start, so a pause is accepted and
        // reaches the engine after "start".
        EXPECT_TRUE(Command(EngineControl::Running, EngineControl::Paused));
        EXPECT_FALSE(Start());  // one at a time
    };
    EXPECT_TRUE(Start());
    EXPECT_THAT(m_engine->told, ElementsAre("start", "pause"));
    EXPECT_TRUE(Command(EngineControl::Paused, EngineControl::Running));

    const auto former = m_engine;
    m_duringStart = [this] { Stop(); };
    EXPECT_FALSE(Start());
    // The former engine is stopped by the new start, although that one is itself stopped before it
    // ends.
    EXPECT_THAT(former->told, ElementsAre("start", "pause", "resume", "stop"));
    EXPECT_THAT(m_engine->told, ElementsAre("start", "stop"));
    EXPECT_EQ(m_control.GetStatus(), EngineControl::Stopped);

    m_duringStart = [] { throw std::runtime_error("no thread left"); };
    EXPECT_THROW(Start(), std::runtime_error);
    EXPECT_THAT(m_engine->told, ElementsAre("start", "stop"));
    EXPECT_EQ(m_control.GetStatus(), EngineControl::Stopped);
}

TEST_F(Control, OperatorsWhoCrossEachOtherLeaveTheEngineAsTheLastOneWanted) {
    ASSERT_TRUE(Start());
    // Runs while the engine is being told to pause. The status is Paused by then, so the change
    // back succeeds, and "resume" follows once "pause" is done.
    m_engine->meanwhile = [this] { EXPECT_TRUE(Command(EngineControl::Paused, EngineControl::Running)); };
    EXPECT_TRUE(Command(EngineControl::Running, EngineControl::Paused));
    EXPECT_THAT(m_engine->told, ElementsAre("start", "pause", "resume"));

    // The server, which was about to try again, leaves the session as it is.
    EXPECT_FALSE(Start(EngineControl::Itself));
    EXPECT_TRUE(Command(EngineControl::Running, EngineControl::Paused));
    // A paused session counts as an operator's wish too, so the server's own attempt doesn't
    // resume it.
    EXPECT_FALSE(Start(EngineControl::Itself));
    EXPECT_EQ(m_control.GetStatus(), EngineControl::Paused);
}

TEST_F(Control, OnlyAnOperatorLiftsAnOperatorsStopAndNobodyTheLastOne) {
    m_control.SetWaiting(true);
    EXPECT_TRUE(m_control.IsWaiting());
    Stop(EngineControl::Operator);
    // The later, weaker stop must not lift the operator's: the server's own start is still
    // refused.
    Stop();  // by the engine
    EXPECT_FALSE(m_control.IsWaiting());
    EXPECT_FALSE(Start(EngineControl::Itself));
    EXPECT_TRUE(Start());
    // After a stop with Nobody as the next starter, even an operator's start is refused.
    Stop(EngineControl::Nobody);
    EXPECT_FALSE(Start());
}

}
