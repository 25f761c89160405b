#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>

class ISignatureEngine;

// Whether the server signs, and the engine that does it.
//
// The host, operators and the engine itself command at any time, also while an engine still starts. A command
// only says what is wanted. One thread at a time then tells the engine, until it does what is wanted by then:
// so commands never meet inside an engine, none waits for a start, and an engine may command itself.
class EngineControl {
public:
    // What is wanted. Running while an engine starts, too.
    enum Status { Running = 1, Paused = 2, Stopped = 3, AppStarted = 4, Constructed = 5 };
    // Who may start the next engine. "Itself": the server, without being asked.
    enum Starter { Itself, Operator, Nobody };

    Status GetStatus() const;
    void SetStatus(Status status);
    std::shared_ptr<ISignatureEngine> GetEngine() const;

    bool Change(Status from, Status to);  // false in any other status
    void Stop(Starter next);              // who was excluded before remains so
    // Tells the engine, unless somebody else is doing so: he then goes on with this.
    void Settle();
    // Ends the engine and forgets it.
    void Drop();

    // Signing ended, or didn't begin, because of something that comes back by itself.
    void SetWaiting(bool waiting);
    // While the server looks whether it can start, an operator can still stop that.
    void SetTrying(bool trying);
    bool IsWaiting() const;

    // Each start and stop has a number, by which others see whether one came in between.
    unsigned GetTurn() const;
    bool IsOvertaken(unsigned turn) const;

    // The way from one engine to the next. Without Succeed, nobody signs at its end.
    class Start {
    public:
        Start(EngineControl& control, Starter by);
        ~Start();
        Start(const Start&) = delete;
        Start& operator=(const Start&) = delete;

        explicit operator bool() const {
            return m_isAllowed;
        }  // false: somebody else starts, or it is forbidden
        void Use(std::shared_ptr<ISignatureEngine> engine);  // ends the former one
        bool IsWanted() const;
        bool Succeed();  // the engine runs. False: it was stopped meanwhile

    private:
        EngineControl& m_control;
        Status m_before = Constructed;
        bool m_isAllowed = false, m_hasEngine = false, m_succeeded = false;
    };

private:
    static bool Signs(Status status) { return status == Running || status == Paused; }

    mutable std::mutex m_mutex;  // never held while an engine works
    std::condition_variable m_idle;
    std::shared_ptr<ISignatureEngine> m_engine;
    Status m_status = Constructed, m_told = Constructed;
    Starter m_next = Itself;
    bool m_isStarting = false, m_isTelling = false;
    bool m_waiting = false, m_trying = false;
    unsigned m_turn = 0;
};
