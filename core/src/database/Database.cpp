#include "core/src/database/Database.h"

#include <soci/odbc/soci-odbc.h>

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

bool IsAway(const std::exception& error) {
    const auto* known = dynamic_cast<const soci::odbc_soci_error*>(&error);
    if (!known) return false;
    const std::string state = reinterpret_cast<const char*>(known->odbc_error_code());
    return state.starts_with("08") || state.starts_with("57P");
}

long long Integer(const soci::row& row, const std::string& column, long long missing) {
    if (row.get_indicator(column) != soci::i_ok) return missing;
    switch (row.get_properties(column).get_data_type()) {
        case soci::dt_integer:
            return row.get<int>(column);
        case soci::dt_long_long:
            return row.get<long long>(column);
        case soci::dt_unsigned_long_long:
            return static_cast<long long>(row.get<unsigned long long>(column));
        case soci::dt_double:
            return static_cast<long long>(row.get<double>(column));
        default:
            return std::strtoll(row.get<std::string>(column).c_str(), nullptr, 10);
    }
}

wxString Text(const soci::row& row, const std::string& column) {
    return row.get_indicator(column) == soci::i_ok ? text::fromBytes(row.get<std::string>(column))
                                                   : wxString();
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
    std::optional<soci::odbc_soci_error> error;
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

void Prepare(soci::statement& statement, const std::string& text, const std::vector<Value>& values) {
    for (const Value& value : values)
        std::visit([&](const auto& bound) { statement.exchange(soci::use(bound)); }, value);
    statement.alloc();
    statement.prepare(text);
    statement.define_and_bind();
}

}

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
    } catch (...) {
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
        if (prepared.statement) {
            std::ranges::copy(values, prepared.values.begin());  // where they are bound
        } else {
            prepared.values = values;
            prepared.statement.emplace(*m_session);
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

void Connection::Query(const std::string& text, const std::vector<Value>& values,
                       const std::function<void(const soci::row&)>& onRow) {
    Use([&] {
        soci::row row;
        soci::statement statement(*m_session);
        statement.exchange(soci::into(row));
        Prepare(statement, text, values);
        for (bool found = statement.execute(true); found; found = statement.fetch()) onRow(row);
    });
}

}
