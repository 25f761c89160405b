/*
 * Sends requests through http() to servers on the loopback address and checks both ends: what the
 * server was sent, and which outcome, status and body came back. Every outcome is a value in
 * HttpReply::how, apart from the status, so an answer with an error status still counts as ok. The
 * fixture's server answers by handler; where the timing of single octets or a kept connection
 * matters, a test drives a TcpListener from a thread of its own. Proxy and environment belong to
 * the whole process, so tests that change them affect whatever runs later.
 */
#include "platform/Http.h"

#include <cstdlib>

#include "platform/Net.h"
#include "tests/lab/Lab.h"

using namespace platform;
using namespace std::chrono_literals;

namespace {

class Http : public testing::Test {
protected:
    // A proxy given to setProxy outlives the request, so it is cleared even after a test that a
    // failed ASSERT left early.
    void TearDown() override { setProxy({}); }
    lab::HttpServer server;
};

}

TEST_F(Http, SendsWhatWasAskedAndDeliversEveryStatus) {
    lab::Request seen;
    server.on("/", [&](const lab::Request& request) {
        seen = request;
        return lab::Response{"sorry", 500};
    });
    // Large enough that some clients would first send "Expect: 100-continue" and wait; the last
    // check wants no such header.
    Bytes body(100'000, 7);
    // The inner blank must arrive as %20 and the one at the end must be dropped: "/a list?b=c "
    // becomes "/a%20list?b=c".
    HttpReply reply = http({.url = server.url("/a list?b=c "),
                            .verb = "POST",
                            .headers = {"Content-Type: application/ocsp-request"},
                            .body = body});
    EXPECT_EQ(reply.how, HttpReply::ok);
    EXPECT_EQ(reply.status, 500);
    EXPECT_EQ(textOf(reply.body), "sorry");
    EXPECT_EQ(seen.method, "POST");
    EXPECT_EQ(seen.path, "/a%20list?b=c");
    EXPECT_EQ(textOf(body), seen.body);
    EXPECT_NE(seen.headers.find("Content-Type: application/ocsp-request\r\n"), std::string::npos);
    EXPECT_EQ(seen.headers.find("Expect"), std::string::npos);
}

TEST_F(Http, TakesOnlyBodiesThatAreAccepted) {
    server.on("/long", [](const lab::Request&) { return lab::Response{std::string(200'000, 'x')}; });
    server.on("/short", [](const lab::Request&) { return lab::Response{"0"}; });
    HttpRequest request{.url = server.url("/long")};
    size_t judged = 0;
    // Keeps the size of the last block it was shown. A refusal isn't a failure: the reply is ok
    // with an empty body. The decision comes after at least 1000 octets, or at the end of a
    // shorter body such as "0".
    request.accept = [&](ByteView block) {
        judged = block.size();
        return block[0] == '0';
    };
    EXPECT_EQ(http(request).how, HttpReply::ok);
    EXPECT_TRUE(http(request).body.empty());
    EXPECT_GE(judged, 1000u);
    request.url = server.url("/short");
    EXPECT_EQ(http(request).body.size(), 1u);

    // The new value also drops the accept function. maxBody is inclusive: 200,000 octets pass,
    // while a limit of 199,999 gives tooLong and no partial body.
    request = {.url = server.url("/long"), .maxBody = 200'000};
    EXPECT_EQ(http(request).body.size(), 200'000u);
    request.maxBody--;
    EXPECT_EQ(http(request).how, HttpReply::tooLong);
    EXPECT_TRUE(http(request).body.empty());
}

TEST_F(Http, FollowsRedirectsOnlyWhenTold) {
    server.on("/new", [](const lab::Request& request) { return lab::Response{request.body}; });
    server.on("/old", [](const lab::Request&) { return lab::Response{"moved", 302, {"Location: /new"}}; });
    // The handler at /new echoes what it gets, so "q" proves that the body is sent again after a
    // 302, where many clients would go on with a bare GET.
    HttpRequest request{.url = server.url("/old"), .verb = "POST", .body = {'q'}};
    EXPECT_EQ(textOf(http(request).body), "moved");
    request.followRedirects = true;
    EXPECT_EQ(textOf(http(request).body), "q");
}

TEST_F(Http, SaysWhyNothingCame) {
    server.on("/slow", [](const lab::Request&) {
        std::this_thread::sleep_for(1500ms);
        return lab::Response{"late"};
    });
    EXPECT_EQ(http({.url = "nonsense://x"}).how, HttpReply::badUrl);
    EXPECT_EQ(http({.url = ""}).how, HttpReply::badUrl);
    // Nothing is expected to listen on port 1, so the connection is refused. The slow server below
    // does take the connection, hence send instead of connect.
    EXPECT_EQ(http({.url = "http://127.0.0.1:1/"}).how, HttpReply::connect);
    EXPECT_EQ(http({.url = server.url("/slow"), .stallTimeout = 300ms}).how, HttpReply::send);
    EXPECT_EQ(textOf(http({.url = server.url("/slow"), .stallTimeout = 5s}).body), "late");
}

// Closes a kept connection with words that the next request gets for an answer.
TEST_F(Http, AsksAgainWhenAKeptConnectionWasGivenUp) {
    TcpListener listener;
    ASSERT_EQ(listener.listen(0), NetError::none);
    std::jthread server([&] {
        // Two rounds, since the second request has to arrive on a new connection. Returning early
        // on a failure lets the thread be joined.
        for (int i = 0; i < 2; i++) {
            auto client = listener.accept(5s);
            std::string request;
            if (!client || client->readSome(request, 5s) != NetError::none) return;
            client->writeAll("HTTP/1.1 200 Good\r\nContent-Length: 4\r\n\r\ndone", 1s);
            // Nobody asked for this second answer. It waits in the client's socket, and taken for
            // the next reply it would give "slow" instead of "done".
            client->writeAll("HTTP/1.1 408 Request Timeout\r\nContent-Length: 4\r\n\r\nslow", 1s);
        }
    });
    const HttpRequest request{.url = "http://127.0.0.1:" + std::to_string(listener.port()), .verb = "POST"};
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(textOf(http(request).body), "done");
        // Gives the 408 and the end of the connection time to arrive before the next request.
        std::this_thread::sleep_for(100ms);
    }
}

// Answers every request with one octet after the other, without end.
TEST_F(Http, EndsWithServersThatDont) {
    TcpListener listener;
    ASSERT_EQ(listener.listen(0), NetError::none);
    std::jthread server([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            // The short wait lets the loop notice the stop request that the jthread's destructor
            // makes before it joins.
            auto client = listener.accept(50ms);
            if (!client) continue;
            std::string request;
            client->readSome(request, 1s);
            // At one octet every 100 ms, 9000 octets would take 15 minutes.
            std::string next = "HTTP/1.1 200 Good\r\nContent-Length: 9000\r\n\r\n";
            while (client->writeAll(next, 1s) == NetError::none && !stop.stop_requested()) {
                std::this_thread::sleep_for(100ms);
                next = "0";
            }
        }
    });
    // An octet arrives every 100 ms, so a limit on silence alone would never be reached at 300 ms.
    // The request must nevertheless end after 0.3 to 1.7 seconds.
    HttpRequest request{.url = "http://127.0.0.1:" + std::to_string(listener.port()), .stallTimeout = 300ms};
    const auto seconds = [&] {
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_EQ(http(request).how, HttpReply::send);
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
    };
    EXPECT_NEAR(seconds(), 1, 0.7);
    // With a minute to stall, only the condition given to EndRequestsWhen can end the request
    // within 2 seconds. It is asked while the request is running and holds until the object goes
    // out of scope.
    request.stallTimeout = 60s;
    const auto end = std::chrono::steady_clock::now() + 300ms;
    const EndRequestsWhen stopped([&] { return std::chrono::steady_clock::now() > end; });
    EXPECT_LT(seconds(), 2);
}

TEST_F(Http, GoesThroughTheProxyOfRequestProcessOrEnvironment) {
    // A proxy gets the whole URL in the request line, so the handler is registered with scheme and
    // host. The name crl.example is reserved, so no real host answers in its place.
    server.on("http://crl.example/", [](const lab::Request&) { return lab::Response{"by proxy"}; });
    HttpRequest request{.url = "http://crl.example/a.crl"};
    request.proxy = server.url();
    EXPECT_EQ(textOf(http(request).body), "by proxy");
    request.proxy = "";
    setProxy("127.0.0.1:" + std::to_string(server.port()));
    EXPECT_EQ(textOf(http(request).body), "by proxy");
    // Each source is tried with the others empty, so this must be cleared before the environment
    // gets its turn.
    setProxy({});
    setenv("http_proxy", server.url().c_str(), 1);
    EXPECT_EQ(textOf(http(request).body), "by proxy");
    unsetenv("http_proxy");
}

TEST_F(Http, TrustsServersByTheRootStore) {
    lab::Lab& lab = lab::get();
    lab::run({"openssl",
              "req",
              "-x509",
              "-CA",
              lab.file("ca.pem"),
              "-CAkey",
              lab.file("ca.key"),
              "-newkey",
              "ec",
              "-pkeyopt",
              "ec_paramgen_curve:P-256",
              "-nodes",
              "-subj",
              "/CN=localhost",
              "-addext",
              "subjectAltName=DNS:localhost",
              "-keyout",
              lab.file("tls.key"),
              "-out",
              lab.file("tls.pem")});
    int port = lab::HttpServer().port();  // free again
    // With this store the server's certificate has no trusted root, so the first completed
    // connection must fail in the handshake.
    setenv("QUILLMARK_STORE", lab.file("elsewhere").c_str(), 1);
    std::jthread server([&] {
        // s_server ends after two connections, one refused by the client and one accepted;
        // otherwise joining the thread would hang.
        lab::run({"openssl", "s_server", "-accept", std::to_string(port), "-www", "-naccept", "2", "-key",
                  lab.file("tls.key"), "-cert", lab.file("tls.pem"), "-cert_chain", lab.file("ca.pem")});
    });
    HttpRequest request{.url = "https://localhost:" + std::to_string(port) + "/"};
    HttpReply reply;
    // Until openssl listens, attempts end with connect and don't count towards its two
    // connections. This waits about 2 seconds at most.
    for (int i = 0; i < 100 && (reply = http(request)).how == HttpReply::connect; i++)
        std::this_thread::sleep_for(20ms);
    EXPECT_EQ(reply.how, HttpReply::send);
    // Takes effect at the next request, so the store must not be remembered from the first one.
    setenv("QUILLMARK_STORE", lab.store().c_str(), 1);
    EXPECT_EQ(http(request).how, HttpReply::ok);
}
