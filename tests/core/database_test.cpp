#include "core/src/database/Database.h"

#include <gtest/gtest.h>

#include "tests/lab/Postgres.h"

TEST(Database, ReadsWholeNumbersOfAllTypes) {
    const lab::Postgres postgres;
    database::Connection connection(postgres.dsn(), postgres.user, postgres.password);
    const long long expected[] = {1, -2, 5'000'000'000, 4, 5, 6, 7, -1, 1};
    int rows = 0;
    connection.Query(
        "SELECT CAST(1 AS smallint) AS a, -2 AS b, 5000000000 AS c, CAST(4 AS numeric) AS d, "
        "CAST(5 AS double precision) AS e, CAST('6' AS text) AS f, CAST(7 AS numeric(5, 0)) AS g, "
        "CAST(NULL AS int) AS h, true AS i, 'a' || repeat('ł', 5000) AS long",
        {}, [&](const database::Row& row) {
            ++rows;
            for (size_t i = 0; i < std::size(expected); ++i)
                EXPECT_EQ(database::Integer(row, std::string(1, char('a' + i)), -1), expected[i]) << i;
            EXPECT_EQ(database::Text(row, "f"), "6");
            EXPECT_EQ(database::Text(row, "h"), "");
            EXPECT_EQ(database::Text(row, "long"), "a" + wxString(wxUniChar(0x142), 5000));
        });
    EXPECT_EQ(rows, 1);

    try {
        connection.Execute("INSERT INTO nowhere VALUES (:key)", {"secret key"});
        FAIL();
    } catch (const std::exception& error) {
        EXPECT_EQ(database::ErrorText(error).find("secret"), std::string::npos) << database::ErrorText(error);
    }
}
