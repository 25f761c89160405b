#pragma once
// A thread that works in rounds and can be paused and stopped from outside, or from itself.

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace platform {

class Worker {
public:
    Worker() = default;
    virtual ~Worker();  // the most derived class must have called stop() by then
    Worker(const Worker&) = delete;
    Worker& operator=(const Worker&) = delete;

    void start();  // nothing happens when it is at work; one that is stopping is waited for and begins anew
    void pause();
    void resume();
    // Asks the thread to end and waits for it. Called on the thread itself it only asks.
    void stop();

    bool isRunning() const { return alive_; }

protected:
    // Called once on the thread.
    virtual void run() = 0;

    // For run(): the same work again and again, with a pause after each round, until a stop. What a round
    // throws (such as out of memory) ends that round only.
    void repeat(std::chrono::milliseconds pause, const std::function<void()>& round);

    bool waitWhilePaused();                             // false: stop now
    bool sleepFor(std::chrono::milliseconds duration);  // false: woken because of a stop

private:
    enum class State { running, paused, stopping };
    void setState(State state);
    bool isThisThread() const { return std::this_thread::get_id() == id_.load(); }
    void join();

    std::atomic<State> state_{State::running};
    std::atomic<bool> alive_{false};
    std::atomic<std::thread::id> id_{};
    std::mutex mutex_, joining_;
    std::condition_variable changed_;
    std::thread thread_;
};

}
