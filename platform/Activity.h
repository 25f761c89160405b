#pragma once
// Which threads are at work, and since when, so that a host notices work that hangs.

#include <chrono>
#include <optional>

namespace platform {

// Holds for its thread while it lives.
class Activity {
public:
    enum Kind {
        work,    // ought to get on
        rest,    // waits on purpose, such as for the next round
        person,  // waits for somebody who would be asked again if it were cut short
    };
    explicit Activity(Kind kind);
    ~Activity();
    Activity(const Activity&) = delete;
    Activity& operator=(const Activity&) = delete;

    using Clock = std::chrono::steady_clock;
    static std::optional<Clock::time_point> longestWork();  // when it began; nothing while all rest
    static bool awaitsPerson();

private:
    const Kind kind_;
    const bool wasAtWork_;
};

}
