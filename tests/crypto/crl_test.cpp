#include <gtest/gtest.h>

#include <netinet/in.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <fstream>

#include "crypto/Crl.h"
#include "tests/lab/Lab.h"

using namespace CordelCrypto;

namespace {

platform::Bytes load(const std::string& url) {
    platform::Bytes crl;
    const int result = CCrl::LoadCrl(url, {}, crl);
    EXPECT_EQ(result == 0, !crl.empty()) << url;
    return crl;
}

TEST(Crl, LoadedFromFilesAndServers) {
    auto& lab = lab::get();
    const auto crl = lab::readFile(lab.file("ca.crl"));
    EXPECT_EQ(load("file://" + lab.file("ca.crl").string()), crl);
    EXPECT_EQ(load(lab.crlUrl()), crl);

    lab::run({"openssl", "crl", "-inform", "DER", "-in", lab.file("ca.crl"), "-out", lab.file("ca.crl.pem")});
    EXPECT_EQ(load("file://" + lab.file("ca.crl.pem").string()), crl);

    lab.server.on("/sorry", [](const lab::Request&) { return lab::Response{"<html>no such list</html>"}; });
    for (const auto& nothing : {std::string("file:///missing.crl"), lab.server.url("/sorry"),
                                std::string("https://crl.invalid/ca.crl"), std::string("")}) {
        platform::Bytes none;
        EXPECT_NE(CCrl::LoadCrl(nothing, {}, none), 0) << nothing;
        EXPECT_TRUE(none.empty());
    }
}

TEST(Crl, FindsTheRevokedCertificate) {
    auto& lab = lab::get();
    const auto crl = lab::readFile(lab.file("ca.crl"));
    int64_t revoked = 0;
    ASSERT_EQ(CCrl::FindCertInCrl(lab.der("revoked"), crl, revoked), 1);
    EXPECT_NEAR(static_cast<double>(revoked), static_cast<double>(time(nullptr) - 10 * 86400), 600);
    EXPECT_EQ(CCrl::FindCertInCrl(lab.der("rsa"), crl, revoked), 0);
    EXPECT_EQ(CCrl::FindCertInCrl(lab.der("ca"), crl, revoked), 0);
    EXPECT_EQ(CCrl::FindCertInCrl(lab.der("rsa"), {}, revoked), -1);
}

int freePort() {
    int s = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(s, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(s, reinterpret_cast<sockaddr*>(&address), &size);
    close(s);
    return ntohs(address.sin_port);
}

// A directory with the authority's list in it.
class Directory {
public:
    Directory() {
        auto& lab = lab::get();
        std::filesystem::create_directories(lab.file("ldap"));
        auto config = lab.file("slapd.conf").string();
        std::ofstream(config) << "include /etc/ldap/schema/core.schema\npidfile " << pidFile().string()
                              << "\ndatabase ldif\nsuffix \"dc=test\"\nrootdn \"cn=admin,dc=test\"\n"
                                 "rootpw secret\ndirectory "
                              << lab.file("ldap").string() << "\n";
        std::ofstream(lab.file("entries.ldif"))
            << "dn: dc=test\nobjectClass: dcObject\nobjectClass: organization\no: test\ndc: test\n\n"
               "dn: cn=Test CA,dc=test\nobjectClass: cRLDistributionPoint\ncn: Test CA\n"
               "certificateRevocationList;binary:< file://"
            << lab.file("ca.crl").string() << "\n";
        auto added = lab::run({"/usr/sbin/slapadd", "-f", config, "-l", lab.file("entries.ldif")});
        EXPECT_EQ(added.code, 0) << added.text;
        auto started = lab::run({"/usr/sbin/slapd", "-f", config, "-h", "ldap://" + host});
        EXPECT_EQ(started.code, 0) << started.text;
    }
    ~Directory() {
        pid_t pid = 0;
        if (std::ifstream(pidFile()) >> pid && pid > 0) kill(pid, SIGTERM);
    }
    static std::filesystem::path pidFile() { return lab::get().file("slapd.pid"); }

    const std::string host = "127.0.0.1:" + std::to_string(freePort());
};

TEST(Crl, LoadedFromADirectory) {
    const Directory directory;
    const auto expected = lab::readFile(lab::get().file("ca.crl"));
    const auto url =
        "ldap://" + directory.host + "/cn=Test%20CA,dc=test?certificateRevocationList;binary?base";
    EXPECT_EQ(load(url), expected);

    platform::Bytes crl;
    EXPECT_EQ(CCrl::LoadCrl(
                  url, {.user = "cn=admin,dc=test", .password = "secret", .domain = {}, .proxy = {}}, crl),
              0);
    EXPECT_NE(
        CCrl::LoadCrl(url, {.user = "cn=admin,dc=test", .password = "wrong", .domain = {}, .proxy = {}}, crl),
        0);
    EXPECT_NE(CCrl::LoadCrl("ldap://" + directory.host + "/cn=nobody,dc=test", {}, crl), 0);
    EXPECT_EQ(CCrl::LoadCrl("ldap:///cn=Test%20CA,dc=test",
                            {.user = {}, .password = {}, .domain = directory.host, .proxy = {}}, crl),
              0);
}

}
