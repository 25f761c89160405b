/*
 * Records what is wanted in m_status under the mutex and lets Settle pass it to the engine with
 * the mutex released, until m_told matches. SetStatus, Change and Stop reach no engine before
 * Settle runs. An allowed Start holds Settle back until Succeed or its destructor, which then call
 * it to deliver what was commanded meanwhile.
 */
#include "core/src/core/EngineControl.h"

#include <algorithm>

#include "core/src/engines/ISignatureEngine.h"

EngineControl::Status EngineControl::GetStatus() const {
    const std::lock_guard lock(m_mutex);
    return m_status;
}

void EngineControl::SetStatus(Status status) {
    const std::lock_guard lock(m_mutex);
    m_status = status;
}

std::shared_ptr<ISignatureEngine> EngineControl::GetEngine() const {
    const std::lock_guard lock(m_mutex);
    return m_engine;
}

bool EngineControl::Change(Status from, Status to) {
    const std::lock_guard lock(m_mutex);
    if (m_status != from) return false;
    m_status = to;
    return true;
}

void EngineControl::Stop(Starter next) {
    const std::lock_guard lock(m_mutex);
    m_status = Stopped;
    // Starter rises from Itself to Nobody, so a stop that allows an operator can't lift an earlier
    // one that allows nobody.
    m_next = std::max(m_next, next);
    ++m_turn;
}

void EngineControl::Settle() {
    std::unique_lock lock(m_mutex);
    if (m_isStarting || m_isTelling) return;
    m_isTelling = true;
    while (m_engine && m_told != m_status) {
        const auto engine = m_engine;
        // Noted before unlocking: a Stop arriving during Pause leaves m_told at Paused and
        // m_status at Stopped, so the loop goes round once more.
        const Status wanted = m_told = m_status;
        lock.unlock();
        if (wanted == Running)
            engine->Resume();
        else if (wanted == Paused)
            engine->Pause();
        else
            engine->Stop();
        lock.lock();
    }
    m_isTelling = false;
    m_idle.notify_all();
}

void EngineControl::Drop() {
    std::unique_lock lock(m_mutex);
    const auto engine = std::exchange(m_engine, nullptr);
    if (Signs(m_status)) m_status = Stopped;
    lock.unlock();
    if (engine) engine->Stop();
}

void EngineControl::SetWaiting(bool waiting) {
    const std::lock_guard lock(m_mutex);
    m_waiting = waiting;
}

void EngineControl::SetTrying(bool trying) {
    const std::lock_guard lock(m_mutex);
    m_trying = trying;
}

bool EngineControl::IsWaiting() const {
    const std::lock_guard lock(m_mutex);
    // A stop that shut out the server ends the waiting, whatever the two flags say.
    return (m_waiting || m_trying) && m_next == Itself;
}

unsigned EngineControl::GetTurn() const {
    const std::lock_guard lock(m_mutex);
    return m_turn;
}

bool EngineControl::IsOvertaken(unsigned turn) const {
    const std::lock_guard lock(m_mutex);
    return m_turn != turn || m_next != Itself;
}

EngineControl::Start::Start(EngineControl& control, Starter by) : m_control(control) {
    std::unique_lock lock(control.m_mutex);
    control.m_idle.wait(lock, [&] { return !control.m_isTelling || control.m_isStarting; });
    // After Stop(Operator) the server is refused and an operator passes; after Stop(Nobody) both
    // are refused.
    if (control.m_isStarting || by < control.m_next) return;
    if (by == Itself && Signs(control.m_status)) return;  // an operator was faster
    m_isAllowed = control.m_isStarting = true;
    // Running from here on, so a Stop during the start shows in IsWanted.
    m_before = std::exchange(control.m_status, Running);
    control.m_next = Itself;
    control.m_waiting = false;
    ++control.m_turn;
}

void EngineControl::Start::Use(std::shared_ptr<ISignatureEngine> engine) {
    {
        const std::lock_guard lock(m_control.m_mutex);
        // After the swap the parameter holds the former engine, which is stopped once the lock is
        // released.
        engine.swap(m_control.m_engine);
        m_control.m_told = Running;
        m_hasEngine = true;
    }
    if (engine) engine->Stop();  // two would sign the same folder
}

bool EngineControl::Start::IsWanted() const {
    return Signs(m_control.GetStatus());
}

bool EngineControl::Start::Succeed() {
    {
        const std::lock_guard lock(m_control.m_mutex);
        m_succeeded = true;
        m_control.m_isStarting = false;
    }
    m_control.Settle();
    return IsWanted();
}

EngineControl::Start::~Start() {
    if (!m_isAllowed || m_succeeded) return;
    {
        const std::lock_guard lock(m_control.m_mutex);
        Status& status = m_control.m_status;
        // Only a status that still signs is corrected, so a stop given meanwhile stays. Begun from
        // Stopped, it goes back to Stopped; begun from Running, it becomes Stopped if Use had
        // replaced the engine and is left alone if not.
        if (Signs(status) && !Signs(m_before))
            status = m_before;
        else if (Signs(status) && m_hasEngine)
            status = Stopped;
        m_control.m_isStarting = false;
    }
    m_control.Settle();
}
