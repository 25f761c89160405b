/*
 * Checks that a fanout passes a logged event on once per registration, also when targets register,
 * log or disappear meanwhile. Log sends one event through the fanout, and Target counts it and
 * then runs its hook, so tests can act from inside a delivery.
 */
#include "core/src/logging/EventFanout.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <thread>

namespace {

struct Target : ILogTarget {
    std::atomic<int> events = 0;
    std::function<void()> onEvent;
    void Initialize(IEngineHost*) override {}
    void LogEvent(event::Severity, event::Module, const wxString&, const wxString&) override {
        // Counted before the hook runs, so a hook that asks for events == 1 acts at the first
        // event alone.
        ++events;
        if (onEvent) onEvent();
    }
};

void Log(EventFanout& fanout) {
    fanout.LogEvent(event::Info, event::Signature, {}, "x");
}

}

TEST(EventFanout, EachRegistrationCounts) {
    EventFanout fanout;
    Target target, late;
    target.onEvent = [&] {
        if (target.events == 1) fanout.Register(&late);  // still gets the event being logged
    };
    fanout.Register(&target);
    fanout.Register(&target);
    Log(fanout);
    EXPECT_EQ(target.events, 2);
    EXPECT_EQ(late.events, 1);
    fanout.Unregister(&target);
    Log(fanout);
    EXPECT_EQ(target.events, 3);
    fanout.Unregister(&target);
    fanout.Unregister(&target);
    Log(fanout);
    EXPECT_EQ(target.events, 3);
}

// A connection of the remote console registers a target and deletes it at its end, while engines log.
TEST(EventFanout, TargetsMayBeDeletedWhileOthersLog) {
    EventFanout fanout;
    std::atomic<bool> done = false;
    // Declared last and so destroyed first: the threads are joined while done and fanout still
    // exist.
    std::vector<std::jthread> engines;
    for (int i = 0; i < 3; ++i)
        engines.emplace_back([&] {
            while (!done) Log(fanout);
        });
    for (int i = 0; i < 2000; ++i) {
        auto target = std::make_unique<Target>();
        Target* address = target.get();
        std::atomic<bool> alive = true;
        target->onEvent = [&alive] { ASSERT_TRUE(alive); };
        fanout.Register(address);
        Log(fanout);
        EXPECT_GT(target->events, 0);
        // Must not return while an engine is still inside the target, as alive turns false next
        // and the target is deleted at the end of the round.
        fanout.Unregister(address);
        alive = false;
    }
    done = true;
}

TEST(EventFanout, ATargetMayCauseAnEventItself) {
    EventFanout fanout;
    Target target;
    target.onEvent = [&] {
        if (target.events == 1) Log(fanout);
    };
    fanout.Register(&target);
    Log(fanout);
    EXPECT_EQ(target.events, 2);
}
