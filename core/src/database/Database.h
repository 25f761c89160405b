// Databases over ODBC, as SOCI reaches them. Statements bind their values; texts pass as UTF-8.
#pragma once

#include <wx/string.h>

#include <atomic>
#include <chrono>
#include <exception>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <variant>
#include <vector>

class AbandonableThread;

namespace database {

// What the driver manager is given: the password may hold any character.
std::string ConnectionText(const wxString& dsn, const wxString& user, const wxString& password);

// For the log: what() repeats the statement with its values, among them keys and passwords.
std::string ErrorText(const std::exception& error);
// Whether the database can't be reached now, as while it is maintained. A wrong password looks the same.
bool IsAway(const std::exception& error);
// Whether a statement took too long, as for a row that somebody has locked. Others may go on.
bool IsOutOfTime(const std::exception& error);
// Whether its tables never take these values. Not every driver tells.
bool IsRefused(const std::exception& error);

// What a query found, by the names of its columns in small letters; nothing for NULL. Drivers write numbers
// as text, too.
using Row = std::map<std::string, std::optional<std::string>>;
// NULL gives `missing` or an empty text.
long long Integer(const Row& row, const std::string& column, long long missing = 0);
wxString Text(const Row& row, const std::string& column);

using Value = std::variant<long long, std::string>;

// A data source for several threads. It may go away for a while: what is asked of it then throws, and the
// next statement tries to reach it again. It may also lack characters of a text: whoever repeats the
// statement then writes plainer ones. One that doesn't answer in time counts as away.
class Connection {
public:
    // `sharesRows`: others change the same rows, so those that stay locked are left for later.
    Connection(wxString dsn, wxString user, wxString password, bool sharesRows = false);
    ~Connection();

    void Open();  // only for those who want to know now
    // Binds the values to the parameters in their order. Tells how many rows were changed.
    long long Execute(const std::string& statement, const std::vector<Value>& values = {});
    // The same without waiting for its end: what is asked next does that. A failure is only logged.
    void Send(const std::string& statement, const std::vector<Value>& values);
    void Query(const std::string& statement, const std::vector<Value>& values,
               const std::function<void(const Row&)>& onRow);
    // All that `work` executes, or nothing when this throws, as for a row that somebody has locked just then.
    // It is sent at the end, in one go, so `work` doesn't learn how many rows were changed.
    void Together(const std::function<void()>& work);

    // Who ends can't wait long: all that is still asked for, now or later, has this time altogether. May be
    // called while others wait.
    void EndWithin(std::chrono::milliseconds time);

private:
    using Clock = std::chrono::steady_clock;
    class Session;
    struct Statement {
        std::string text;
        std::vector<Value> values;
    };

    template <class Work>
    auto Begin(Work work);
    template <class Result>
    Result Await(std::future<Result> answer, Clock::time_point end);
    template <class Work>
    auto BeginInSession(Work work);
    template <class Work>
    auto Use(Work work);
    void AwaitSent();
    void LearnFrom(const std::exception& error);
    void Drop();

    const wxString m_dsn, m_user, m_password;
    const bool m_sharesRows;
    std::recursive_mutex m_mutex;
    std::unique_ptr<AbandonableThread> m_thread;
    std::shared_ptr<Session> m_session;  // also the thread's, while it works
    std::vector<Statement>* m_together = nullptr;
    std::future<void> m_sent;
    Clock::time_point m_sentBy{};  // then it counts as away
    std::atomic<Clock::time_point> m_end = Clock::time_point::max();
    Clock::time_point m_hurriesUntil{};  // since rows were locked
    bool m_isLatin1 = false;             // it may lack other characters
};

}
