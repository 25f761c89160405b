/*
 * Changes an engine's state and lets its threads wait on it, blocked while it is paused and
 * polling while it runs.
 */
#include "core/src/signing/EngineProgress.h"

#include <chrono>
#include <thread>

#include "platform/Activity.h"

void EngineProgress::SetState(int value) {
    state = value;
    state.notify_all();
}

bool EngineProgress::WaitWhilePaused() const {
    const platform::Activity resting(platform::Activity::rest);
    // Returns at once in any state but EnginePaused, so a stop ends the pause, too.
    state.wait(EnginePaused);
    return !IsStopped();
}

bool EngineProgress::WaitWhileRunning(int seconds) const {
    using std::chrono::steady_clock;
    const auto end = steady_clock::now() + std::chrono::seconds(seconds);
    while (!IsStopped() && steady_clock::now() < end)
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return !IsStopped();
}
