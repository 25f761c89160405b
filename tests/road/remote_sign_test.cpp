#include <gmock/gmock.h>

#include <chrono>
#include <fstream>
#include <thread>

#include "tests/lab/Background.h"
#include "tests/lab/FullDisk.h"
#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"

namespace fs = std::filesystem;

namespace {

// What its documents go through: a gateway, and a signer who acts as the task token says.
struct Service {
    Service(const std::string& connector, const std::string& signer)
        : log(lab::get().file("requests-" + signer)),
          gateway("gateway.py", {lab::get().file("").string(), log.string(), signer}),
          server(
              {{"<active>true</active>", "<active>true</active><certificate>C1</certificate>"},
               {"</signature>", "<remotesignature><activated>true</activated><connector>" + connector +
                                    "</connector><serviceendpoint><port>" + std::to_string(gateway.port()) +
                                    "</port></serviceendpoint><account><username>user</username>"
                                    "<password>secret</password></account></remotesignature></signature>"}}) {
        fs::remove(log);  // an earlier test's
    }

    int requests(std::string_view action) const {
        int count = 0;
        const auto data = fs::exists(log) ? lab::readFile(log) : platform::Bytes();
        const std::string_view text = platform::textOf(data);
        for (size_t at = 0; (at = text.find(action, at)) != text.npos; ++at) ++count;
        return count;
    }
    void signUntil(std::string_view action) {
        server.start();
        server.drop("a.pdf", lab::onePagePdf("remote"));
        for (int i = 0; i < 300 && requests(action) == 0; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }

    const fs::path log;
    const lab::Background gateway;
    lab::Server server;
};

}

// The signer confirms in an app, and the server ends meanwhile: he is asked once, and the document has one
// signature.
TEST(RemoteSign, WatchedFolderWaitsForTheSigner) {
    Service service("SIGNME", "wait");
    lab::Server& server = service.server;
    service.signUntil("UPDATE_SIGN_PROCESS");
    EXPECT_EQ(server.stop(SIGTERM), 0);
    EXPECT_EQ(server.files("in"), (std::set<std::string>{"a.pdf", "a.pdf.pam"})) << server.output();
    EXPECT_TRUE(fs::is_empty(server.path("out")));  // some clients fetch hidden files, too

    server.start();
    EXPECT_TRUE(server.finishes()) << server.output();
    server.stop(SIGTERM);
    EXPECT_TRUE(fs::is_empty(server.path("in")));
    EXPECT_EQ(server.files("out"), std::set<std::string>{"a.pdf"});
    EXPECT_EQ(server.files("error"), std::set<std::string>());
    EXPECT_TRUE(lab::pdfSignaturesValid(server.path("out/a.pdf")));
    EXPECT_EQ(service.requests("UPDATE_SIGN_PROCESS"), 1);
}

TEST(RemoteSign, NothingIsLeftOfADocumentThatWasWithdrawn) {
    Service service("SIGNME", "wait");
    lab::Server& server = service.server;
    service.signUntil("UPDATE_SIGN_PROCESS");
    server.stop(SIGTERM);
    fs::remove(server.path("in/a.pdf"));
    server.start();
    EXPECT_TRUE(server.finishes(20)) << server.output();
    server.stop(SIGTERM);
    EXPECT_TRUE(fs::is_empty(server.path("in")));
}

// Neither when the server is started anew.
TEST(RemoteSign, WhoHasRefusedIsNotAskedAgainWhileTheErrorFolderTakesNothing) {
    Service service("SIGNME", "cancel");
    lab::Server& server = service.server;
    fs::create_directory(server.path("error/a.pdf"));  // holds its name against root, too
    service.signUntil("UPDATE_SIGN_PROCESS");
    ASSERT_TRUE(server.says("When copying the origin file into the error directory")) << server.output();
    server.stop(SIGTERM);
    fs::remove(server.path("error/a.pdf"));
    server.start();
    EXPECT_TRUE(server.finishes()) << server.output();
    server.stop(SIGTERM);
    EXPECT_EQ(server.files("error"), std::set<std::string>{"a.pdf"});
    EXPECT_TRUE(fs::is_empty(server.path("in")));
    EXPECT_EQ(service.requests("UPDATE_SIGN_PROCESS"), 1);
}

// First where it is prepared, then in the output folder. What was confirmed isn't lost meanwhile.
TEST(RemoteSign, DocumentsWaitForRoom) {
    Service service("SIGNME", "wait");
    lab::Server& server = service.server;
    fs::create_directory(server.path("tmp"));
    const lab::FullDisk temp(server.path("tmp")), output(server.path("out"));
    if (!temp || !output) GTEST_SKIP() << "needs disks of its own";
    output.makeRoom();
    server.drop("a.pdf", lab::onePagePdf(std::string(1'200'000, 'x')));
    ::setenv("TMPDIR", server.path("tmp").c_str(), 1);
    server.start();
    ::unsetenv("TMPDIR");
    EXPECT_TRUE(server.says("There is no room to prepare remote signatures")) << server.output();
    EXPECT_EQ(service.requests("CREATE_SIGN_PROCESS"), 0);

    temp.makeRoom();
    for (int i = 0; i < 300 && service.requests("UPDATE_SIGN_PROCESS") == 0; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    std::ofstream(server.path("out/.rest"))
        << std::string(fs::space(server.path("out")).available - 1'100'000, 'x');
    server.stop(SIGTERM);  // it has asked, and would do so less and less
    server.start();
    EXPECT_TRUE(server.says("The disk of the output folder is full")) << server.output();
    EXPECT_EQ(service.requests("GET_SIGNEDDATA"), 1);
    server.stop(SIGTERM);
    output.makeRoom();
    server.start();
    EXPECT_TRUE(server.finishes()) << server.output();
    EXPECT_TRUE(lab::pdfSignaturesValid(server.path("out/a.pdf")));
    EXPECT_EQ(server.files("error"), std::set<std::string>());
    EXPECT_EQ(service.requests("UPDATE_SIGN_PROCESS"), 1);
}

// Each signature may cost money.
TEST(RemoteSign, NobodyIsAskedWhileTheFolderOfADocumentIsAway) {
    Service service("SWISSCOM", "once");
    lab::Server& server = service.server;
    constexpr size_t documents = 12;
    for (size_t i = 0; i < documents; ++i)
        server.drop("sub/" + std::to_string(i) + ".pdf", lab::onePagePdf("a"));
    server.start();
    ASSERT_TRUE(server.says("sub/1.pdf")) << server.output();
    fs::rename(server.path("out/sub"), server.path("out/taken"));
    EXPECT_TRUE(server.finishes()) << server.output();
    EXPECT_EQ(server.files("out").size(), documents);
    EXPECT_FALSE(server.files("out/sub").empty()) << "the folder went too late to show anything";
    EXPECT_LE(size_t(service.requests("SIGN_HASH")), documents + 1);  // one was in hand
}

// Where the service answers only when he has confirmed, his signature would be lost with the connection.
TEST(RemoteSign, TheEndOfTheServerWaitsForASignerWhoIsConfirming) {
    Service service("SWISSCOM", "slow");
    service.signUntil("SIGN_HASH");
    EXPECT_EQ(service.server.stop(SIGTERM), 0);
    EXPECT_EQ(service.server.files("out"), std::set<std::string>{"a.pdf"}) << service.server.output();
}
