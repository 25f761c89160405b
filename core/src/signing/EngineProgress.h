#pragma once

#include <atomic>

#include "core/src/vocabulary/EngineResult.h"

// Whether an engine runs, and how many documents it has signed: what all of its threads may look at while
// one of them signs.
struct EngineProgress {
    std::atomic<int> state = EngineNew;
    std::atomic<int> processed = 0, succeeded = 0, failed = 0;

    void SetState(int value);
    bool IsStopped() const { return state == EngineStopped; }
    // Both are false when the engine was stopped meanwhile.
    bool WaitWhilePaused() const;
    bool WaitWhileRunning(int seconds) const;
};
