/*
 * Decouples logging from slow targets. LogEvent stamps an event with its time and queues it; Open
 * starts the thread on which Run hands the events to Write one by one, in their order. The mutex
 * guards the queue and the count of lost events and is free while Write works. A derived class
 * must call Close in its own destructor, because the thread uses its Write and its members.
 */
#include "core/src/logging/QueuedLogTarget.h"

#include <utility>

#include "platform/Http.h"
#include "platform/Log.h"
#include "platform/Time.h"

namespace {
const platform::Logger logger("Quillmark.QueuedLogTarget");
}

void QueuedLogTarget::LogEvent(event::Severity severity, event::Module module, const wxString& file,
                               const wxString& message) {
    if (!m_thread.joinable()) return;
    {
        const std::lock_guard lock(m_mutex);
        if (m_entries.size() >= mostEntries) {
            if (m_lost++ == 0) logger.error("a log target is away or too slow: events are lost for it");
            return;
        }
        m_entries.push_back({severity, module, file, message, platform::now().time});
    }
    m_changed.notify_all();
}

void QueuedLogTarget::Open() {
    m_thread = std::jthread([this](std::stop_token closing) { Run(closing); });
}

void QueuedLogTarget::Close() {
    if (!m_thread.joinable()) return;
    // Set before the stop request, so that Run finds the real deadline once it sees the request.
    m_end = Clock::now() + farewell;
    m_thread.request_stop();
    m_thread.join();
}

bool QueuedLogTarget::Wait(std::chrono::milliseconds duration) {
    std::unique_lock lock(m_mutex);
    const std::stop_token closing = m_thread.get_stop_token();
    // The condition is never true, so new events don't shorten the pause; only time or a stop
    // request ends it.
    m_changed.wait_for(lock, closing, duration, [] { return false; });
    return !closing.stop_requested();
}

void QueuedLogTarget::Run(std::stop_token closing) {
    const platform::EndRequestsWhen late([this] { return Clock::now() > m_end.load(); });
    for (;;) {
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, closing, [this] { return !m_entries.empty(); });
        if (m_entries.empty()) return;
        const Entry entry = std::move(m_entries.front());
        m_entries.pop_front();
        if (m_entries.empty() && m_lost > 0)
            logger.error(std::exchange(m_lost, 0), " events were lost for a log target, which works again");
        lock.unlock();

        const bool written = Write(entry);
        if (!closing.stop_requested()) continue;
        if (written && Clock::now() < m_end.load()) continue;
        lock.lock();
        // The event that just failed has already left the queue and is added here: three queued
        // and one failed make 4.
        if (const size_t lost = m_entries.size() + !written)
            logger.error(lost, " events are lost for a log target");
        return;
    }
}
