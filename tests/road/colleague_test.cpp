// A colleague who may drop documents and take signed ones away, as README says it: he is a member of the
// server's group, and `in` and `out` are open to it. He gets nothing else, and nobody's documents vanish.

#include <gmock/gmock.h>
#include <grp.h>
#include <signal.h>
#include <unistd.h>

#include <chrono>
#include <thread>

#include "platform/Files.h"
#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"

namespace fs = std::filesystem;
using testing::IsEmpty;

namespace {

constexpr uid_t serverUser = 61001, colleagueUser = 61002;

// What this process does while one lives, he does.
class Colleague {
public:
    explicit Colleague(uid_t user = colleagueUser) {
        EXPECT_EQ(::setgroups(0, nullptr) | ::setegid(serverUser) | ::seteuid(user), 0);
    }
    ~Colleague() { EXPECT_EQ(::seteuid(0) | ::setegid(0), 0); }
};

std::string text(const fs::path& file) {
    return std::string(platform::textOf(lab::readFile(file)));
}

void write(const fs::path& file, const std::string& content) {
    lab::writeFile(file, platform::bytesOf(content));
    ASSERT_EQ(text(file), content) << file;
}

template <class Condition>
bool comesTrue(const Condition& condition) {
    for (int i = 0; i < 1000 && !condition(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return condition();
}

class Colleagues : public testing::Test {
protected:
    void SetUp() override {
        if (::geteuid() != 0) GTEST_SKIP() << "needs root for two other users";
    }

    // Another kind of engine, whose section has these folders.
    static std::vector<std::pair<std::string, std::string>> mode(const std::string& name,
                                                                 const std::string& section,
                                                                 const std::string& content) {
        return {{"FILESTORE", name},
                {"</configuration>", "<" + section + ">" + content + "</" + section + "></configuration>"}};
    }
    static std::string folders(const std::string& index, const std::string& documents) {
        std::string text;
        for (const auto& [group, below] : {std::pair("index", index), std::pair("documents", documents)}) {
            text += std::string("<") + group + ">";
            for (const std::string folder : {"in", "spool", "out", "error", "backup"})
                text += "<" + folder + ">@HOME@/" + folder + below + "</" + folder + ">";
            text += std::string("</") + group + ">";
        }
        return text +
               "<behaviour><errorstrategy>REJECT_DOCUMENT</errorstrategy><idxpriority>1</idxpriority>"
               "<docpriority>1</docpriority><priority>1</priority></behaviour>";
    }
};

}

// He writes it into a delivered file, which belongs to the server, and puts that where the server looks for
// its own.
TEST_F(Colleagues, CantForgeTheServersNotes) {
    lab::Server server(mode("KOFAX_XML", "kofax_xml", folders("/index", "")));
    for (const char* folder : {"in", "spool", "out", "error", "backup"})
        fs::create_directories(server.path(folder) / "index");
    server.belongTo(serverUser);
    const auto handIn = [&](const std::string& name) {
        const Colleague other(serverUser);  // whose files needn't rest before they are taken
        write(server.path("in") / (name + ".pdf"), lab::onePagePdf(name));
        write(server.path("in/index") / (name + ".XML"),
              "<kfx:XMLRELEASE><kfx:KOFAXXML><kfx:BATCHCLASS ID=\"7\"><kfx:DOCUMENTS>"
              "<kfx:DOCUMENT DOCID=\"" +
                  name +
                  "\" DOCUMENTCLASSNAME=\"x\"/>"
                  "</kfx:DOCUMENTS></kfx:BATCHCLASS></kfx:KOFAXXML></kfx:XMLRELEASE>\n");
    };
    const auto isDelivered = [&](const std::string& name) {
        return comesTrue([&] { return fs::exists(server.path("out/index") / (name + ".XML")); });
    };
    handIn("1");
    server.start();
    ASSERT_TRUE(isDelivered("1")) << server.output();
    EXPECT_EQ(server.stop(SIGTERM), 0);

    handIn("2");
    const auto fields = [](const auto&... texts) { return ((std::string(texts) + '\0') + ...); };
    const auto named = [&](const fs::path& file, const auto&... more) {
        const auto now = *platform::fileFacts(file);
        return fields(file.string(), more..., std::to_string(now.inode), std::to_string(now.size),
                      std::to_string(now.modifiedNanoseconds));
    };
    {
        const Colleague colleague;
        const fs::path delivered = server.path("out/1.pdf");
        write(delivered, named(server.path("in/index/2.XML")) + fields("7", "1", "1", "-1", "1") +
                             named(server.path("in/2.pdf"), "d") + fields("1", "0"));
        fs::rename(delivered, server.path("in/index/.2.XML.unfinished"));
        // Nor does he get at the key that seals them.
        std::error_code refused;
        fs::rename(server.path(".config/quillmark"), server.path("in/.mine"), refused);
        EXPECT_EQ(refused, std::errc::permission_denied);
    }
    server.start();
    EXPECT_TRUE(isDelivered("2")) << server.output();
    EXPECT_EQ(server.stop(SIGTERM), 0);
    EXPECT_TRUE(lab::pdfWholeAndSigned(server.path("out/2.pdf"))) << server.output();
}

// A batch file may name a folder of its writer. In a delivered copy, that would be one of the server.
TEST_F(Colleagues, GetNoKeysDelivered) {
    lab::Server server(mode("KODAK", "kodak", folders("", "")));
    fs::create_directory(server.path("spool"));
    write(server.path("out/delivered.txt"), "a letter");
    server.belongTo(serverUser);
    {
        const Colleague colleague;
        std::string batch;
        for (const auto& [name, value] : {std::pair("Batch name", std::string("B")),
                                          {"Output user ID", "Jo"},
                                          {"Batch Location", server.path("certificates/MY").string()}})
            batch += std::string("  <item name = \"") + name + "\" value = \"" + value + "\" />\n";
        write(server.path("out/delivered.txt"), "<batch>\n" + batch + "</batch>\n");
        fs::rename(server.path("out/delivered.txt"), server.path("in/b.xml"));
    }
    const auto keys = server.files("certificates/MY");
    server.start();
    EXPECT_TRUE(comesTrue([&] { return !fs::exists(server.path("in/b.xml")); })) << server.output();
    EXPECT_EQ(server.stop(SIGTERM), 0);
    EXPECT_THAT(server.files("out"), IsEmpty()) << server.output();
    EXPECT_EQ(server.files("certificates/MY"), keys);
}

// In the database of a node, whose tasks name their files.
TEST_F(Colleagues, GetNoKeySignedThatTheyName) {
    lab::Server server(
        mode("QMPRO", "quillmarkpro",
             "<site-id>1</site-id><node-id>2</node-id><queuedatabase><dsn>node</dsn><user>u</user>"
             "<password type=\"none\">p</password></queuedatabase>"));
    const std::string database = server.path("tasks.db");
    const auto sql = [&](const std::string& statements) {
        return lab::run({"sqlite3", "-cmd", ".timeout 5000", database, statements}).text;
    };
    sql("CREATE TABLE sites (id, name); CREATE TABLE queues (id, name, comment);"
        "CREATE TABLE engines (id, name, comment, statusid); CREATE TABLE tasks (id, engineid, queueid, "
        "filename, statusid);"
        " INSERT INTO sites VALUES (1, 'Berlin'); INSERT INTO engines VALUES (2, 'Node', '', 1);");
    write(server.path("in/letter.txt"), "a letter");
    write(server.path("odbc.ini"), "[node]\nDriver=SQLite3\nTimeout=5000\nDatabase=" + database + "\n");
    server.belongTo(serverUser);
    const std::string signer = *server.files("certificates/MY").begin();
    int task = 0;
    for (const std::string& name :
         {"certificates/MY/" + signer, std::string("config.xml"), std::string("in/letter.txt")})
        sql("INSERT INTO tasks VALUES (" + std::to_string(++task) + ", 2, 7, '" + server.path(name).string() +
            "', 1)");
    ::setenv("ODBCINI", server.path("odbc.ini").c_str(), 1);
    server.start();
    ::unsetenv("ODBCINI");
    EXPECT_TRUE(comesTrue([&] { return sql("SELECT count(*) FROM tasks WHERE statusid = 1") == "0\n"; }))
        << server.output();
    EXPECT_EQ(server.stop(SIGTERM), 0);
    EXPECT_EQ(sql("SELECT group_concat(statusid, '') FROM tasks"), "443\n");
    EXPECT_EQ(server.files("certificates/MY").count(signer + ".p7s"), 0u);
    EXPECT_FALSE(fs::exists(server.path("config.xml.p7s")));
    EXPECT_TRUE(lab::cmsVerifies(server.path("in/letter.txt.p7s"), server.path("in/letter.txt")));
}
