/*
 * Keeps one table for the process of the threads at work, with the time each began, and a count of
 * waits for a person. An Activity sets the state of its thread and its destructor puts the former
 * one back, so nested ones must end in reverse order, on the thread that made them.
 */
#include "platform/Activity.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <thread>

namespace platform {

namespace {

struct Threads {
    std::mutex mutex;
    std::map<std::thread::id, Activity::Clock::time_point> atWork;
    std::atomic<int> awaitPersons = 0;
};
// Never destroyed: threads may outlive the static objects of a process that ends.
Threads& threads() {
    static Threads& all = *new Threads;
    return all;
}

bool setAtWork(bool isAtWork) {
    Threads& all = threads();
    const std::lock_guard lock(all.mutex);
    const auto self = std::this_thread::get_id();
    const bool before = all.atWork.contains(self);
    // An entry that is there keeps its time, so work nested in work doesn't restart the clock;
    // work after a rest does.
    if (isAtWork)
        all.atWork.try_emplace(self, Activity::Clock::now());
    else
        all.atWork.erase(self);
    return before;
}

}

Activity::Activity(Kind kind) : kind_(kind), wasAtWork_(setAtWork(kind == work)) {
    threads().awaitPersons += kind == person;
}

Activity::~Activity() {
    threads().awaitPersons -= kind_ == person;
    setAtWork(wasAtWork_);
}

std::optional<Activity::Clock::time_point> Activity::longestWork() {
    Threads& all = threads();
    const std::lock_guard lock(all.mutex);
    std::optional<Clock::time_point> first;
    for (const auto& [thread, since] : all.atWork) first = std::min(first.value_or(since), since);
    return first;
}

bool Activity::awaitsPerson() {
    return threads().awaitPersons > 0;
}

}
