#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "tests/lab/Background.h"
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
    EXPECT_EQ(server.files("out"), std::set<std::string>());

    server.start();
    EXPECT_TRUE(server.finishes()) << server.output();
    EXPECT_EQ(server.files("out"), std::set<std::string>{"a.pdf"});
    EXPECT_EQ(server.files("error"), std::set<std::string>());
    EXPECT_TRUE(lab::pdfSignaturesValid(server.path("out/a.pdf")));
    EXPECT_EQ(service.requests("UPDATE_SIGN_PROCESS"), 1);
}

// Where the service answers only when he has confirmed, his signature would be lost with the connection.
TEST(RemoteSign, TheEndOfTheServerWaitsForASignerWhoIsConfirming) {
    Service service("SWISSCOM", "slow");
    service.signUntil("SIGN_HASH");
    EXPECT_EQ(service.server.stop(SIGTERM), 0);
    EXPECT_EQ(service.server.files("out"), std::set<std::string>{"a.pdf"}) << service.server.output();
}
