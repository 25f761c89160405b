/*
 * Runs a derived class's run() on one thread and steers it through state_. Changes made by
 * setState() wake the thread through changed_, and repeat() looks at the state between rounds.
 * joining_ lets only one caller at a time start or join the thread.
 */
#include "platform/Worker.h"

#include "platform/Activity.h"
#include "platform/Log.h"

namespace platform {

namespace {
const Logger logger("platform.Worker");
}

Worker::~Worker() {
    stop();
}

void Worker::start() {
    // The thread can't wait for its own end in join().
    if (isThisThread()) return;
    std::scoped_lock joining(joining_);
    if (alive_ && state_ != State::stopping) return;
    // Needed even after run() has returned by itself: assigning to a std::thread that is still
    // joinable ends the process.
    join();  // one that was only asked to stop may still be at work
    state_ = State::running;
    alive_ = true;
    try {
        thread_ = std::thread([this] {
            id_ = std::this_thread::get_id();
            const Activity atWork(Activity::work);
            run();
            alive_ = false;
        });
    } catch (...) {  // the system has no thread left
        alive_ = false;
        throw;
    }
}

void Worker::setState(State state) {
    {
        std::scoped_lock guard(mutex_);
        if (state_ == State::stopping) return;  // only start() leaves this state
        state_ = state;
    }
    changed_.notify_all();
}

void Worker::pause() {
    setState(State::paused);
}
void Worker::resume() {
    setState(State::running);
}

void Worker::stop() {
    setState(State::stopping);
    if (isThisThread()) return;
    std::scoped_lock joining(joining_);
    join();
}

void Worker::join() {
    if (thread_.joinable()) thread_.join();
    id_ = std::thread::id();  // the system may give the number to another thread
}

void Worker::repeat(std::chrono::milliseconds pause, const std::function<void()>& round) {
    while (waitWhilePaused()) {
        try {
            round();
        } catch (const std::exception& error) {
            logger.error("a round of work was given up: ", error.what());
        }
        // The result can be ignored, as waitWhilePaused() reports the stop next.
        sleepFor(pause);
    }
}

bool Worker::waitWhilePaused() {
    std::unique_lock guard(mutex_);
    const Activity resting(Activity::rest);
    changed_.wait(guard, [this] { return state_ != State::paused; });
    return state_ != State::stopping;
}

bool Worker::sleepFor(std::chrono::milliseconds duration) {
    std::unique_lock guard(mutex_);
    const Activity resting(Activity::rest);
    // A pause or resume wakes the wait but doesn't shorten it; only a stop does.
    return !changed_.wait_for(guard, duration, [this] { return state_ == State::stopping; });
}

}
