/*
 * Runs the work on a detached thread that shares ownership of the state, which therefore outlasts
 * the object.
 */
#include "core/src/database/AbandonableThread.h"

#include <thread>
#include <utility>

AbandonableThread::AbandonableThread() {
    std::thread([state = m_state] { Run(*state); }).detach();
}

AbandonableThread::~AbandonableThread() {
    const std::lock_guard lock(m_state->mutex);
    m_state->isOver = true;
    m_state->changed.notify_one();
}

void AbandonableThread::Begin(std::packaged_task<void()> work) {
    {
        const std::lock_guard lock(m_state->mutex);
        m_state->work = std::move(work);
    }
    m_state->changed.notify_one();
}

void AbandonableThread::Run(State& state) {
    std::unique_lock lock(state.mutex);
    for (;;) {
        state.changed.wait(lock, [&state] { return state.isOver || state.work.valid(); });
        // Work handed over before the end is still done, as only its absence ends the loop.
        if (!state.work.valid()) return;
        auto work = std::exchange(state.work, {});
        lock.unlock();
        work();
        // Destroyed while unlocked, since what it owns may take time to end.
        work = {};
        lock.lock();
    }
}
