#pragma once

#include <chrono>
#include <memory>

// Takes the signals that end the server, on a thread of its own. So it also ends the process when something
// in it hangs, such as a card service or a file system, or works on for minutes. Nothing is lost by that:
// what was in work is done at the next start. It also says so when work has stood still for a minute.
class Watch {
public:
    Watch();  // before any other thread starts: these get no signals then

    // Events show that work gets on, as does a busy processor. Idle servers have neither, and nobody expects
    // them to.
    void SignOfLife();
    bool WaitForSignal(std::chrono::seconds atMost);  // true: the server is to end
    // The process ends now, with this status if it has to be made to.
    void End(int status);

private:
    struct State;
    static void Run(State& state);

    const std::shared_ptr<State> m_state;  // the thread lives as long as the process
};
