/*
 * Checks how URL takes an address apart and what CHttp::SendHttpRequest makes of replies and
 * failures. The Http test talks to the lab's own server, so the handler for a path has to be set
 * before the request for it goes out.
 */
#include <gtest/gtest.h>

#include "crypto/Http.h"
#include "crypto/Url.h"
#include "tests/lab/Lab.h"

using namespace CordelCrypto;

namespace {

// A missing path counts as an error although protocol, host and port are still filled in, whereas
// a port that isn't a number reads as 0 without an error.
TEST(Url, FallsIntoItsParts) {
    const struct {
        const char *uri, *protocol, *host, *path;
        int port;
        bool error;
    } rows[] = {
        {"http://host:8080/a/b", "http", "host", "/a/b", 8080, false},
        {"https://host/a:b", "https", "host", "/a:b", 80, false},
        {"ldap://host:x/", "ldap", "host", "/", 0, false},
        {"http://host", "http", "host", "", 80, true},
        {"host/path", "", "", "", 0, true},
    };
    for (const auto& row : rows) {
        const URL url(row.uri);
        EXPECT_EQ(url.getProtocol(), row.protocol) << row.uri;
        EXPECT_EQ(url.getHost(), row.host) << row.uri;
        EXPECT_EQ(url.getPath(), row.path) << row.uri;
        EXPECT_EQ(url.getPort(), row.port) << row.uri;
        EXPECT_EQ(url.hasError(), row.error) << row.uri;
    }
}

TEST(Http, TakesAnswersAndLeavesPages) {
    auto& server = lab::get().server;
    // 5002 octets in all: within the limit of 6000 used in the loop, but above the 4000 given for
    // /long, which therefore ends in notAnswered.
    const std::string der = "\x30\x82" + std::string(5000, 'x');
    for (const auto& [body, taken] :
         {std::pair(der, true), {"-----BEGIN X509 CRL-----", true}, {"<html>", false}, {"\x30\x50", false}}) {
        server.on("/answer", [body = body](const lab::Request&) { return lab::Response{body}; });
        platform::Bytes reply;
        // Refused content returns 0 as well; it's the empty reply that tells the caller nothing
        // usable came.
        EXPECT_EQ(CHttp::SendHttpRequest(server.url("/answer"), "POST", {}, {}, reply, 6000), 0);
        EXPECT_EQ(platform::textOf(reply), taken ? body : "");
    }
    platform::Bytes reply;
    server.on("/long", [der](const lab::Request&) { return lab::Response{der}; });
    EXPECT_EQ(CHttp::SendHttpRequest(server.url("/long"), "GET", {}, {}, reply, 4000), CHttp::notAnswered);
    EXPECT_EQ(CHttp::SendHttpRequest("", "GET", {}, {}, reply, 4000), CHttp::badUrl);
    EXPECT_EQ(CHttp::SendHttpRequest("http://127.0.0.1:1/", "GET", {}, {}, reply, 4000), CHttp::notConnected);
}

}  // namespace
