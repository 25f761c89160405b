/*
 * Runs the database layer against a real PostgreSQL server that each test starts for itself. The
 * tests cover how column values are converted, what an error text tells and keeps back, and how a
 * connection behaves when the server stops answering. Failures arrive as exceptions, which
 * ErrorText and IsAway then interpret.
 */
#include "core/src/database/Database.h"

#include <gtest/gtest.h>

#include <future>

#include "tests/lab/Postgres.h"

using namespace std::chrono_literals;

TEST(Database, ReadsValuesOfAllTypes) {
    const lab::Postgres postgres;
    database::Connection connection(postgres.dsn(), postgres.user, postgres.password);
    // The values of the columns a to i, in this order. The third needs more than 32 bits, h is
    // NULL and gives the default -1, and true counts as 1.
    const long long expected[] = {1, -2, 5'000'000'000, 4, 5, 6, 7, -1, 1};
    int rows = 0;
    connection.Query(
        "SELECT CAST(1 AS smallint) AS a, -2 AS b, 5000000000 AS c, CAST(4 AS numeric) AS d, "
        "CAST(5 AS double precision) AS e, CAST('6' AS text) AS f, CAST(7 AS numeric(5, 0)) AS g, "
        "CAST(NULL AS int) AS h, true AS i, 'a' || repeat('ł', 5000) AS long, CAST('ü ' AS char(5)) AS "
        "\"PADDED\", CAST('' AS char(5)) AS blank, CAST('a ' AS varchar(5)) AS short",
        {}, [&](const database::Row& row) {
            ++rows;
            for (size_t i = 0; i < std::size(expected); ++i)
                EXPECT_EQ(database::Integer(row, std::string(1, char('a' + i)), -1), expected[i]) << i;
            EXPECT_EQ(database::Text(row, "f"), "6");
            EXPECT_EQ(database::Text(row, "h"), "");
            // 5001 characters, but 10001 bytes in UTF-8: long values must arrive whole.
            EXPECT_EQ(database::Text(row, "long"), "a" + wxString(wxUniChar(0x142), 5000));
            // The column is called PADDED, so names are found without regard to case. The padding
            // of char(5) is removed, whereas the blank in the varchar below stays.
            EXPECT_EQ(database::Text(row, "padded"), wxString(wxUniChar(0xFC)));
            EXPECT_EQ(database::Text(row, "blank"), "");
            EXPECT_EQ(database::Text(row, "short"), "a ");
        });
    // Without this, a callback that never ran would pass unnoticed.
    EXPECT_EQ(rows, 1);

    postgres.sql("CREATE TABLE keys (key text CHECK (key = ''))");
    // One insert fails for want of a table, the other at the CHECK, where PostgreSQL quotes the
    // failing row. The value must not reach the error text.
    for (const std::string table : {"nowhere", "keys"}) {
        try {
            connection.Execute("INSERT INTO " + table + " VALUES (:key)", {"secret key"});
            FAIL();
        } catch (const std::exception& error) {
            const std::string told = database::ErrorText(error);
            EXPECT_EQ(told.find("secret"), std::string::npos) << told;
        }
    }
}

// "localhost" often stands for two, and the server listens on the second.
TEST(Database, TellsWhatEachAddressAnswered) {
    const lab::Postgres postgres;
    // The port is what follows the first 8 characters of the data source's name.
    lab::addDataSource("two", {"Driver=PostgreSQL Unicode", "Servername=::1,127.0.0.1",
                               "Port=" + postgres.dsn().substr(8), "Database=postgres"});
    try {
        database::Connection("two", postgres.user, "wrong").Open();
        FAIL();
    } catch (const std::exception& error) {
        // Only the second address can complain about the password; the failure of the first must
        // not hide that.
        EXPECT_NE(database::ErrorText(error).find("password authentication"), std::string::npos);
    }
}

TEST(Database, IsAwayWhenItDoesNotAnswer) {
    using Clock = std::chrono::steady_clock;
    const lab::Postgres postgres;
    postgres.sql("CREATE TABLE t (a int); INSERT INTO t VALUES (1)");
    database::Connection connection(postgres.dsn(), postgres.user, postgres.password);
    const auto fails = [](database::Connection& where) {
        try {
            where.Execute("UPDATE t SET a = a + 1");
            return false;
        } catch (const std::exception& error) {
            return database::IsAway(error);
        }
    };
    connection.Execute("UPDATE t SET a = 2");
    postgres.freeze();
    const auto start = Clock::now();
    // Made outside fails, so the constructor mustn't contact the frozen server; the first
    // statement does.
    database::Connection other(postgres.dsn(), postgres.user, postgres.password);
    EXPECT_TRUE(fails(other));
    EXPECT_LT(Clock::now() - start, 15s);
    // While one waits, another wants to end.
    auto waiting = std::async(std::launch::async, [&] { return fails(connection); });
    EXPECT_EQ(waiting.wait_for(300ms), std::future_status::timeout);
    // Called from another thread while the statement hangs; it must release the waiting one.
    connection.EndWithin(200ms);
    EXPECT_TRUE(waiting.get());
    EXPECT_TRUE(fails(connection));
    EXPECT_LT(Clock::now() - start, 20s);
    postgres.thaw();
    // A connection that failed earlier recovers once the server answers again.
    EXPECT_FALSE(fails(other));
}
