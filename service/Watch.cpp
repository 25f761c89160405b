/*
 * Watches the process from a detached thread that wakes at least once a second. Signals, signs of
 * life and the wish to end meet in State, under its mutex. Run() ends the process itself when an
 * ending makes no progress or takes too long.
 */
#include "service/Watch.h"

#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <ctime>
#include <mutex>
#include <optional>
#include <string_view>
#include <thread>
#include <utility>

#include "platform/Activity.h"

using Clock = std::chrono::steady_clock;

namespace {

// A console that isn't read must not hold up this thread, too.
void Say(std::string_view line) {
    // With a timeout of 0 poll answers at once, and the line is dropped if the console can't take
    // it.
    pollfd console{STDERR_FILENO, POLLOUT, 0};
    if (::poll(&console, 1, 0) == 1) (void)!::write(STDERR_FILENO, line.data(), line.size());
}

}

struct Watch::State {
    sigset_t ending;
    std::mutex mutex;
    std::condition_variable changed;
    std::optional<Clock::time_point> endingSince;
    int status = 0;
    Clock::time_point lastSign = Clock::now();
};

Watch::Watch() : m_state(std::make_shared<State>()) {
    ::sigemptyset(&m_state->ending);
    ::sigaddset(&m_state->ending, SIGTERM);
    ::sigaddset(&m_state->ending, SIGINT);
    ::pthread_sigmask(SIG_BLOCK, &m_state->ending, nullptr);
    // Threads inherit the signal mask blocked above, so the signals wait for sigtimedwait in
    // Run(). The lambda holds its own share of the state, which therefore outlives this object.
    std::thread([state = m_state] { Run(*state); }).detach();
}

void Watch::SignOfLife() {
    const std::lock_guard lock(m_state->mutex);
    m_state->lastSign = Clock::now();
}

bool Watch::WaitForSignal(std::chrono::seconds atMost) {
    std::unique_lock lock(m_state->mutex);
    return m_state->changed.wait_for(lock, atMost, [this] { return m_state->endingSince.has_value(); });
}

void Watch::End(int status) {
    const std::lock_guard lock(m_state->mutex);
    m_state->status = status;
    m_state->lastSign = Clock::now();
    // An earlier signal keeps its time, so that calling End() doesn't extend the longest end.
    if (!m_state->endingSince) m_state->endingSince = m_state->lastSign;
}

void Watch::Run(State& state) {
    constexpr std::chrono::seconds patience{15}, standstill{60};
    // Before the service manager kills it: TimeoutStopSec in quillmark.service is longer.
    constexpr std::chrono::seconds longestEnd{210};
    constexpr timespec second{1, 0};
    // Whoever hangs waits. A large document has no events for minutes, but keeps the processor at work.
    constexpr std::clock_t idle = CLOCKS_PER_SEC / 50;
    std::clock_t worked = std::clock();
    for (Clock::time_point told{};;) {
        // This wait also paces the loop, and stays outside the lock so that the other methods
        // aren't held up.
        const bool signalled = ::sigtimedwait(&state.ending, nullptr, &second) > 0;
        const auto work = platform::Activity::longestWork();
        const std::lock_guard lock(state.mutex);
        const auto now = Clock::now();
        if (signalled && !state.endingSince) {
            state.endingSince = state.lastSign = now;
            state.changed.notify_all();
        }
        const auto before = std::exchange(worked, std::clock());
        // std::clock() counts the processor time of the whole process; more than 20 ms of it since
        // the last round is a sign of life.
        if (worked - before > idle || platform::Activity::awaitsPerson()) state.lastSign = now;
        // After a signal at 0 s and a last sign at 100 s, the process ends soon after 115 s; with
        // signs going on, soon after 210 s.
        if (state.endingSince && (now - state.lastSign > patience || now - *state.endingSince > longestEnd)) {
            Say("QMService: something hangs or takes too long, so the server ends without it; what was in "
                "work is done at the next start\n");
            ::_exit(state.status);
        }
        // Once, until it gets on.
        if (work && now - std::max(*work, state.lastSign) > standstill && told != state.lastSign) {
            // The same standstill isn't told twice; a newer sign of life allows another message.
            told = state.lastSign;
            Say("QMService: work has stood still for a minute; the last event says where\n");
        }
    }
}
