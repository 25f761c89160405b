#include "core/src/database/Database.h"

#include <soci/odbc/soci-odbc.h>
#include <soci/soci.h>

#include <algorithm>

#include "apiext/src/Text.h"
#include "core/src/database/AbandonableThread.h"
#include "der/TokHelp.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using namespace std::chrono_literals;

namespace database {

namespace {

const platform::Logger logger("Quillmark.Database");

// A sound database needs a fraction of this. The second is also told to the database, so that it gives up by
// itself, and not only we.
constexpr std::chrono::seconds timeToConnect{10}, timeForStatement{30};
constexpr std::chrono::seconds grace{2};  // for the answer that it has given up

// Others may keep many rows locked for long. When one was waited for in vain, the next ones get a moment each
// for a while. Changes that are made together always give way at once: others may be waiting for them.
constexpr std::chrono::milliseconds timeForLock = 3s, momentForLock = 100ms, hurryAfterLock = 30s;

}

std::string ConnectionText(const wxString& dsn, const wxString& user, const wxString& password) {
    wxString quoted = password;
    quoted.Replace("}", "}}");
    return text::utf8("DSN=" + dsn + ";UID=" + user + ";PWD={" + quoted + "}");
}

namespace {

struct NotConnected : soci::odbc_soci_error {
    using odbc_soci_error::odbc_soci_error;
};

}

std::string ErrorText(const std::exception& error) {
    const auto* known = dynamic_cast<const soci::soci_error*>(&error);
    const std::string text = known ? known->get_error_message() : error.what();
    // Each address has a line of its own.
    if (dynamic_cast<const NotConnected*>(&error)) return text;
    return text.substr(0, text.find('\n'));  // more lines may show the row
}

namespace {

struct NoAnswer : std::runtime_error {
    NoAnswer() : runtime_error("the database doesn't answer") {}
};

std::string StateOf(const std::exception& error) {
    const auto* known = dynamic_cast<const soci::odbc_soci_error*>(&error);
    return known ? reinterpret_cast<const char*>(known->odbc_error_code()) : "";
}

bool IsLocked(const std::exception& error) {
    return StateOf(error) == "55P03";
}

}

bool IsAway(const std::exception& error) {
    if (dynamic_cast<const NoAnswer*>(&error)) return true;
    const std::string state = StateOf(error);
    // Not every driver has a state for it. "IM": there is no such data source.
    if (dynamic_cast<const NotConnected*>(&error)) return !state.starts_with("IM");
    // Unreachable or shut down.
    return state.starts_with("08") || state.starts_with("57P") || state == "HYT01";
}

bool IsOutOfTime(const std::exception& error) {
    const std::string state = StateOf(error);
    return state == "HYT00" || state == "57014" || IsLocked(error);  // PostgreSQL has states of its own
}

bool IsRefused(const std::exception& error) {
    const std::string state = StateOf(error);
    return state.starts_with("22") || state.starts_with("23");
}

long long Integer(const Row& row, const std::string& column, long long missing) {
    const auto& value = row.at(column);
    return value ? std::strtoll(value->c_str(), nullptr, 10) : missing;
}

wxString Text(const Row& row, const std::string& column) {
    return text::fromBytes(row.at(column).value_or(""));
}

namespace {

// Throws when there is no connection. SOCI loses memory with each attempt that fails, and a database may be
// away for a night.
void TryToConnect(std::string source) {
    SQLHENV environment = SQL_NULL_HENV;
    SQLHDBC connection = SQL_NULL_HDBC;
    ::SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment);
    ::SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
    ::SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
    ::SQLSetConnectAttr(connection, SQL_ATTR_LOGIN_TIMEOUT,
                        reinterpret_cast<SQLPOINTER>(timeToConnect.count()), 0);
    std::optional<NotConnected> error;
    if (SQL_SUCCEEDED(::SQLDriverConnectA(connection, nullptr, reinterpret_cast<SQLCHAR*>(source.data()),
                                          SQLSMALLINT(source.size()), nullptr, 0, nullptr,
                                          SQL_DRIVER_NOPROMPT)))
        ::SQLDisconnect(connection);
    else
        error.emplace(SQL_HANDLE_DBC, connection, "connecting to database");
    ::SQLFreeHandle(SQL_HANDLE_DBC, connection);
    ::SQLFreeHandle(SQL_HANDLE_ENV, environment);
    if (error) throw *error;
}

std::vector<Value> Latin1(std::vector<Value> values) {
    for (Value& value : values)
        if (auto* bytes = std::get_if<std::string>(&value))
            *bytes = text::utf8(text::fromLatin1(text::latin1(text::fromUtf8(*bytes))));
    return values;
}

SQLHSTMT HandleOf(soci::statement& statement) {
    return static_cast<soci::odbc_statement_backend*>(statement.get_backend())->hstmt_;
}

void Prepare(soci::statement& statement, const std::string& text, const std::vector<Value>& values) {
    for (const Value& value : values)
        std::visit([&](const auto& bound) { statement.exchange(soci::use(bound)); }, value);
    statement.alloc();
    ::SQLSetStmtAttr(HandleOf(statement), SQL_ATTR_QUERY_TIMEOUT,
                     reinterpret_cast<SQLPOINTER>(timeForStatement.count()), 0);
    statement.prepare(text);
    statement.define_and_bind();
}

void Check(SQLRETURN answer, SQLHSTMT statement) {
    if (!SQL_SUCCEEDED(answer)) throw soci::odbc_soci_error(SQL_HANDLE_STMT, statement, "reading a result");
}

struct Column {
    std::string name;
    bool isPadded;  // with blanks, up to its length
};

std::vector<Column> ColumnsOf(SQLHSTMT statement) {
    SQLSMALLINT count = 0;
    Check(::SQLNumResultCols(statement, &count), statement);
    std::vector<Column> columns;
    for (SQLSMALLINT column = 1; column <= count; ++column) {
        SQLCHAR name[128];
        SQLSMALLINT type = 0;
        Check(::SQLDescribeColA(statement, SQLUSMALLINT(column), name, sizeof name, nullptr, &type, nullptr,
                                nullptr, nullptr),
              statement);
        // Some databases answer them in capitals.
        columns.push_back(
            {CTokHelp::toLower(reinterpret_cast<const char*>(name)), type == SQL_CHAR || type == SQL_WCHAR});
    }
    return columns;
}

std::optional<std::string> Read(SQLHSTMT statement, size_t column, bool isPadded) {
    std::string value;
    for (;;) {
        char part[4096];
        SQLLEN length = 0;
        const SQLRETURN answer =
            ::SQLGetData(statement, SQLUSMALLINT(column), SQL_C_CHAR, part, sizeof part, &length);
        if (answer == SQL_NO_DATA) break;
        Check(answer, statement);
        if (length == SQL_NULL_DATA) return {};
        value += part;
        if (answer == SQL_SUCCESS) break;
    }
    if (isPadded) value.erase(value.find_last_not_of(' ') + 1);
    return value;
}

}

// The connection itself. Belongs to whichever thread works with it.
class Connection::Session {
public:
    explicit Session(const std::string& source) {
        TryToConnect(source);
        soci::connection_parameters parameters(soci::odbc, source);
        parameters.set_option(soci::odbc_option_driver_complete, "0");  // there is nobody to be asked
        m_session.open(parameters);
    }

    ~Session() {
        m_prepared.clear();
        // The driver doesn't close a connection within a transaction, which would keep its rows locked.
        if (m_together) try {
                m_session.rollback();
            } catch (const std::exception&) {  // the database is away, and has done it itself
            }
    }

    // Other databases have limits of their own, and no common way to set them.
    void WaitForLocks(std::chrono::milliseconds time) {
        using Backend = soci::odbc_session_backend;
        const auto& backend = static_cast<const Backend&>(*m_session.get_backend());
        if (time == m_timeForLock || backend.get_database_product() != Backend::prod_postgresql) return;
        m_session << "SET lock_timeout = " + std::to_string(time.count());
        m_timeForLock = time;
    }

    std::chrono::milliseconds GetTimeForLock() const { return m_timeForLock; }

    void ExecuteTogether(const std::vector<Statement>& statements) {
        WaitForLocks(momentForLock);
        m_session.begin();
        m_together = true;
        for (const Statement& statement : statements) Execute(statement.text, statement.values);
        m_session.commit();
        m_together = false;
    }

    long long Execute(const std::string& text, const std::vector<Value>& values) {
        Prepared& prepared = m_prepared[text];
        if (prepared.statement) {
            std::ranges::copy(values, prepared.values.begin());  // where they are bound
        } else {
            prepared.values = values;
            prepared.statement = std::make_unique<soci::statement>(m_session);
            Prepare(*prepared.statement, text, prepared.values);
        }
        prepared.statement->execute(true);
        return prepared.statement->get_affected_rows();
    }

    // SOCI would make room for 100 MB in each column of the type `text`.
    std::vector<Row> Query(const std::string& text, const std::vector<Value>& values) {
        soci::statement statement(m_session);
        Prepare(statement, text, values);
        statement.execute();
        const SQLHSTMT result = HandleOf(statement);
        const std::vector<Column> columns = ColumnsOf(result);
        std::vector<Row> rows;
        for (SQLRETURN answer; (answer = ::SQLFetch(result)) != SQL_NO_DATA;) {
            Check(answer, result);
            Row& row = rows.emplace_back();
            for (size_t i = 0; i < columns.size(); ++i)
                row[columns[i].name] = Read(result, i + 1, columns[i].isPadded);
        }
        return rows;
    }

private:
    // Kept for the next time: preparing one takes longer than what it does.
    struct Prepared {
        std::vector<Value> values;
        std::unique_ptr<soci::statement> statement;
    };

    soci::session m_session;
    std::map<std::string, Prepared> m_prepared;
    bool m_together = false;
    std::chrono::milliseconds m_timeForLock{};  // as the database was told; 0: no limit
};

Connection::Connection(wxString dsn, wxString user, wxString password, bool sharesRows)
    : m_dsn(std::move(dsn)),
      m_user(std::move(user)),
      m_password(std::move(password)),
      m_sharesRows(sharesRows) {}

Connection::~Connection() {
    AwaitSent();
    Drop();
}

void Connection::EndWithin(std::chrono::milliseconds time) {
    m_end = Clock::now() + time;
}

// Drivers may wait for an answer for ever, and nothing interrupts all of them. So another thread works with
// them, which is left to itself when the time is over.
template <class Work>
auto Connection::Begin(Work work) {
    if (!m_thread) m_thread = std::make_unique<AbandonableThread>();
    return m_thread->Do(std::move(work));
}

template <class Result>
Result Connection::Await(std::future<Result> answer, Clock::time_point end) {
    while (answer.wait_for(100ms) != std::future_status::ready)
        if (Clock::now() >= std::min(end, m_end.load())) {
            m_thread.reset();
            m_session.reset();
            throw NoAnswer();
        }
    return answer.get();
}

template <class Work>
auto Connection::BeginInSession(Work work) {
    if (!m_session)
        m_session = Await(Begin([source = ConnectionText(m_dsn, m_user, m_password)] {
                              return std::make_shared<Session>(source);
                          }),
                          Clock::now() + timeToConnect + grace);
    const auto time = !m_sharesRows ? 0ms : Clock::now() < m_hurriesUntil ? momentForLock : timeForLock;
    return Begin([session = m_session, time, work = std::move(work)]() mutable {
        const auto own = std::move(session);  // given back before anybody hears of the end
        own->WaitForLocks(time);
        return work(*own);
    });
}

template <class Work>
auto Connection::Use(Work work) {
    const std::lock_guard lock(m_mutex);
    AwaitSent();
    try {
        return Await(BeginInSession(std::move(work)), Clock::now() + timeForStatement + grace);
    } catch (const std::exception& error) {
        LearnFrom(error);
        throw;
    }
}

// Whoever works in its session next begins anew.
void Connection::LearnFrom(const std::exception& error) {
    const std::string state = StateOf(error);
    // PostgreSQL and MariaDB: its encoding lacks a character
    m_isLatin1 |= state == "22P05" || state == "22007";
    if (IsLocked(error) && m_session && m_session->GetTimeForLock() == timeForLock)
        m_hurriesUntil = Clock::now() + hurryAfterLock;
    Drop();
}

// Also that may wait for an answer.
void Connection::Drop() {
    if (!m_session) return;
    try {
        Await(Begin([session = std::exchange(m_session, nullptr)]() mutable { session.reset(); }),
              Clock::now() + grace);
    } catch (const std::exception&) {  // its thread ends it
    }
}

void Connection::Open() {
    Use([](Session&) {});
}

long long Connection::Execute(const std::string& text, const std::vector<Value>& values) {
    const std::lock_guard lock(m_mutex);
    Statement statement{text, m_isLatin1 ? Latin1(values) : values};
    if (m_together) {
        m_together->push_back(std::move(statement));
        return 0;
    }
    return Use([statement = std::move(statement)](Session& session) {
        return session.Execute(statement.text, statement.values);
    });
}

void Connection::Send(const std::string& text, const std::vector<Value>& values) {
    const std::lock_guard lock(m_mutex);
    AwaitSent();
    try {
        m_sent = BeginInSession([text, values](Session& session) { session.Execute(text, values); });
        m_sentBy = Clock::now() + timeForStatement + grace;
    } catch (const std::exception& error) {
        logger.error("not written: ", ErrorText(error));
    }
}

void Connection::AwaitSent() {
    if (!m_sent.valid()) return;
    try {
        Await(std::move(m_sent), m_sentBy);
    } catch (const std::exception& error) {
        logger.error("not written: ", ErrorText(error));
        LearnFrom(error);
    }
}

void Connection::Query(const std::string& text, const std::vector<Value>& values,
                       const std::function<void(const Row&)>& onRow) {
    const auto rows = Use([text, values](Session& session) { return session.Query(text, values); });
    std::ranges::for_each(rows, onRow);
}

void Connection::Together(const std::function<void()>& work) {
    const std::lock_guard lock(m_mutex);
    std::vector<Statement> statements;
    m_together = &statements;
    try {
        work();
    } catch (...) {
        m_together = nullptr;
        throw;
    }
    m_together = nullptr;
    Use([statements = std::move(statements)](Session& session) { session.ExecuteTogether(statements); });
}

}
