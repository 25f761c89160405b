#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "core/src/logging/ILogTarget.h"

// A log target that may be slow or away: events are taken at once and written by a thread of its own, so they
// delay no signature.
class QueuedLogTarget : public ILogTarget {
public:
    void LogEvent(event::Severity severity, event::Module module, const wxString& file,
                  const wxString& message) override;

protected:
    struct Entry {
        event::Severity severity;
        event::Module module;
        wxString file, message;
        int64_t time;  // seconds since 1970
    };

    void Open();
    // For the destructor of the derived class. What is queued is still written, as long as that works and
    // takes no longer than `farewell`.
    void Close();
    static constexpr std::chrono::seconds farewell{10};

    // On the thread. False: the target is away.
    virtual bool Write(const Entry& entry) = 0;
    bool Wait(std::chrono::milliseconds duration);  // false: closing

private:
    using Clock = std::chrono::steady_clock;
    void Run(std::stop_token closing);

    static constexpr size_t mostEntries = 10'000;

    std::mutex m_mutex;
    std::condition_variable_any m_changed;
    std::deque<Entry> m_entries;
    size_t m_lost = 0;  // since the queue was last empty
    std::atomic<Clock::time_point> m_end = Clock::time_point::max();
    std::jthread m_thread;
};
