#include "core/src/database/Database.h"

#include <soci/odbc/soci-odbc.h>
#include <soci/soci.h>

#include <algorithm>

#include "apiext/src/Text.h"

namespace text = cordelapi::text;

namespace database {

std::string ConnectionText(const wxString& dsn, const wxString& user, const wxString& password) {
    wxString quoted = password;
    quoted.Replace("}", "}}");
    return text::utf8("DSN=" + dsn + ";UID=" + user + ";PWD={" + quoted + "}");
}

std::string ErrorText(const std::exception& error) {
    const auto* known = dynamic_cast<const soci::soci_error*>(&error);
    return known ? known->get_error_message() : error.what();
}

namespace {

struct NotConnected : soci::odbc_soci_error {
    using odbc_soci_error::odbc_soci_error;
};

std::string StateOf(const std::exception& error) {
    const auto* known = dynamic_cast<const soci::odbc_soci_error*>(&error);
    return known ? reinterpret_cast<const char*>(known->odbc_error_code()) : "";
}

}

bool IsAway(const std::exception& error) {
    const std::string state = StateOf(error);
    // Not every driver has a state for it. "IM": there is no such data source.
    if (dynamic_cast<const NotConnected*>(&error)) return !state.starts_with("IM");
    return state.starts_with("08") || state.starts_with("57P");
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

void Prepare(soci::statement& statement, const std::string& text, const std::vector<Value>& values) {
    for (const Value& value : values)
        std::visit([&](const auto& bound) { statement.exchange(soci::use(bound)); }, value);
    statement.alloc();
    statement.prepare(text);
    statement.define_and_bind();
}

void Check(SQLRETURN answer, SQLHSTMT statement) {
    if (!SQL_SUCCEEDED(answer)) throw soci::odbc_soci_error(SQL_HANDLE_STMT, statement, "reading a result");
}

std::vector<std::string> ColumnsOf(SQLHSTMT statement) {
    SQLSMALLINT count = 0;
    Check(::SQLNumResultCols(statement, &count), statement);
    std::vector<std::string> names;
    for (SQLSMALLINT column = 1; column <= count; ++column) {
        SQLCHAR name[128];
        Check(::SQLDescribeColA(statement, SQLUSMALLINT(column), name, sizeof name, nullptr, nullptr, nullptr,
                                nullptr, nullptr),
              statement);
        names.emplace_back(reinterpret_cast<const char*>(name));
    }
    return names;
}

std::optional<std::string> Read(SQLHSTMT statement, size_t column) {
    std::string value;
    for (;;) {
        char part[4096];
        SQLLEN length = 0;
        const SQLRETURN answer =
            ::SQLGetData(statement, SQLUSMALLINT(column), SQL_C_CHAR, part, sizeof part, &length);
        if (answer == SQL_NO_DATA) return value;
        Check(answer, statement);
        if (length == SQL_NULL_DATA) return {};
        value += part;
        if (answer == SQL_SUCCESS) return value;
    }
}

}

Connection::Connection(wxString dsn, wxString user, wxString password)
    : m_dsn(std::move(dsn)), m_user(std::move(user)), m_password(std::move(password)) {}

Connection::~Connection() = default;

template <class Work>
auto Connection::Use(const Work& work) {
    const std::lock_guard lock(m_mutex);
    if (!m_session) {
        const std::string source = ConnectionText(m_dsn, m_user, m_password);
        TryToConnect(source);
        soci::connection_parameters parameters(soci::odbc, source);
        parameters.set_option(soci::odbc_option_driver_complete, "0");  // there is nobody to be asked
        m_session = std::make_unique<soci::session>(parameters);
    }
    try {
        return work();
    } catch (const std::exception& error) {
        const std::string state = StateOf(error);
        m_isLatin1 |=
            state == "22P05" || state == "22007";  // PostgreSQL and MariaDB: its encoding lacks a character
        m_prepared.clear();
        // The driver doesn't close a connection within a transaction, which would keep its rows locked.
        if (std::exchange(m_together, false)) try {
                m_session->rollback();
            } catch (const std::exception&) {  // the database is away, and has done it itself
            }
        m_session.reset();
        throw;
    }
}

void Connection::Open() {
    Use([] {});
}

long long Connection::Execute(const std::string& text, const std::vector<Value>& values) {
    return Use([&] {
        Prepared& prepared = m_prepared[text];
        const std::vector<Value> written = m_isLatin1 ? Latin1(values) : values;
        if (prepared.statement) {
            std::ranges::copy(written, prepared.values.begin());  // where they are bound
        } else {
            prepared.values = written;
            prepared.statement = std::make_unique<soci::statement>(*m_session);
            Prepare(*prepared.statement, text, prepared.values);
        }
        prepared.statement->execute(true);
        return prepared.statement->get_affected_rows();
    });
}

void Connection::Together(const std::function<void()>& work) {
    Use([&] {
        m_session->begin();
        m_together = true;
        work();
        m_session->commit();
        m_together = false;
    });
}

// SOCI would make room for 100 MB in each column of the type `text`.
void Connection::Query(const std::string& text, const std::vector<Value>& values,
                       const std::function<void(const Row&)>& onRow) {
    Use([&] {
        soci::statement statement(*m_session);
        Prepare(statement, text, values);
        statement.execute();
        const SQLHSTMT result = static_cast<soci::odbc_statement_backend*>(statement.get_backend())->hstmt_;
        const std::vector<std::string> columns = ColumnsOf(result);
        Row row;
        for (SQLRETURN answer; (answer = ::SQLFetch(result)) != SQL_NO_DATA;) {
            Check(answer, result);
            for (size_t i = 0; i < columns.size(); ++i) row[columns[i]] = Read(result, i + 1);
            onRow(row);
        }
    });
}

}
