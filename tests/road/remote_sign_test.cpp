#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "tests/lab/Background.h"
#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"

namespace fs = std::filesystem;

// The signer confirms in an app, and the server ends meanwhile: he is asked once, and the document has one
// signature.
TEST(RemoteSign, WatchedFolderWaitsForTheSigner) {
    const fs::path log = lab::get().file("folder-requests");
    const lab::Background gateway("gateway.py", {lab::get().file("").string(), log.string(), "wait"});
    lab::Server server(
        {{"<active>true</active>", "<active>true</active><certificate>C1</certificate>"},
         {"</signature>", "<remotesignature><activated>true</activated><serviceendpoint><port>" +
                              std::to_string(gateway.port()) +
                              "</port></serviceendpoint><account><username>user</username>"
                              "<password>secret</password></account></remotesignature></signature>"}});
    const auto requests = [&](std::string_view action) {
        int count = 0;
        const auto data = fs::exists(log) ? lab::readFile(log) : platform::Bytes();
        const std::string_view text = platform::textOf(data);
        for (size_t at = 0; (at = text.find(action, at)) != text.npos; ++at) ++count;
        return count;
    };
    server.start();
    server.drop("a.pdf", lab::onePagePdf("remote"));
    for (int i = 0; i < 300 && requests("UPDATE_SIGN_PROCESS") == 0; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_EQ(server.stop(SIGTERM), 0);
    EXPECT_EQ(server.files("in"), (std::set<std::string>{"a.pdf", "a.pdf.pam"})) << server.output();
    EXPECT_EQ(server.files("out"), std::set<std::string>());

    server.start();
    EXPECT_TRUE(server.finishes()) << server.output();
    EXPECT_EQ(server.files("out"), std::set<std::string>{"a.pdf"});
    EXPECT_EQ(server.files("error"), std::set<std::string>());
    EXPECT_TRUE(lab::pdfSignaturesValid(server.path("out/a.pdf")));
    EXPECT_EQ(requests("UPDATE_SIGN_PROCESS"), 1);
}
