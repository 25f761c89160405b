#pragma once

#include <condition_variable>
#include <future>
#include <memory>
#include <mutex>

// Does one piece of work after the other for somebody who can't wait for ever: when this object is gone, the
// thread ends as soon as its work lets it. So the work must own all that it uses.
class AbandonableThread {
public:
    AbandonableThread();
    ~AbandonableThread();
    AbandonableThread(const AbandonableThread&) = delete;

    template <class Work>
    auto Do(Work work) {
        std::packaged_task<std::invoke_result_t<Work>()> task(std::move(work));
        auto answer = task.get_future();
        Begin(std::packaged_task<void()>([task = std::move(task)]() mutable { task(); }));
        return answer;
    }

private:
    struct State {
        std::mutex mutex;
        std::condition_variable changed;
        std::packaged_task<void()> work;
        bool isOver = false;
    };
    static void Run(State& state);
    void Begin(std::packaged_task<void()> work);

    const std::shared_ptr<State> m_state = std::make_shared<State>();
};
