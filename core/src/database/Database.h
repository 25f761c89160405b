// Databases over ODBC, as SOCI reaches them. Statements bind their values; texts pass as UTF-8.
#pragma once

#include <soci/soci.h>
#include <wx/string.h>

#include <exception>
#include <memory>
#include <string>

namespace database {

// Throws when the data source can't be had; nobody is asked for what is missing.
std::unique_ptr<soci::session> Open(const wxString& dsn, const wxString& user, const wxString& password);

// What the driver manager is given: the password may hold any character.
std::string ConnectionText(const wxString& dsn, const wxString& user, const wxString& password);

// For the log: what() repeats the statement with its values, among them keys and passwords.
std::string ErrorText(const std::exception& error);

// Columns of a row, by whatever type the driver delivers them; NULL gives `missing` or an empty text.
long long Integer(const soci::row& row, const std::string& column, long long missing = 0);
wxString Text(const soci::row& row, const std::string& column);

}
