/*
 * Tests how revocation lists are found, loaded and read. Lists come from files, the lab's web
 * server, a directory server and the certificate stores, and each is compared with the lab's
 * ca.crl or asked about certificates of the lab. For a directory known only by its domain,
 * NameServer answers the DNS question in a thread of its own. Resolver settings and stores are
 * shared by the process, so NameServer restores the former and the test of the stores removes its
 * lists at the end.
 */
#include <gtest/gtest.h>

#include "crypto/Crl.h"
#include "crypto/LDAPClient.h"
#include "crypto/Smb.h"
#include "tests/crypto/Directory.h"
#include "tests/lab/Lab.h"

#include <resolv.h>

#include <algorithm>
#include <thread>

using namespace CordelCrypto;

namespace {

platform::Bytes load(const std::string& url) {
    platform::Bytes crl;
    const int result = CCrl::LoadCrl(url, {}, crl);
    // Holds for each load: the result is 0 exactly when there is a list.
    EXPECT_EQ(result == 0, !crl.empty()) << url;
    return crl;
}

TEST(Crl, LoadedFromFilesAndServers) {
    auto& lab = lab::get();
    const auto crl = lab::readFile(lab.file("ca.crl"));
    EXPECT_EQ(load("file://" + lab.file("ca.crl").string()), crl);
    EXPECT_EQ(load(lab.crlUrl()), crl);

    lab::run({"openssl", "crl", "-inform", "DER", "-in", lab.file("ca.crl"), "-out", lab.file("ca.crl.pem")});
    // A list in PEM form is handed over as DER, byte for byte the same as the original.
    EXPECT_EQ(load("file://" + lab.file("ca.crl.pem").string()), crl);

    platform::Bytes unreachable;
    // Nobody listens at a port that was just found free, so the connection itself fails.
    EXPECT_EQ(
        CCrl::LoadCrl("http://127.0.0.1:" + std::to_string(lab::freePort()) + "/ca.crl", {}, unreachable),
        CCrl::notLoaded);

    // The server does answer here, but with a page that is no list, so the content has to be
    // looked at as well.
    lab.server.on("/sorry", [](const lab::Request&) { return lab::Response{"<html>no such list</html>"}; });
    // The top-level name "invalid" is reserved and never resolves, so this address fails on any
    // network.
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
    // The lab dates the revocation ten days back. The ten minutes allow for the time since the lab
    // was made.
    EXPECT_NEAR(static_cast<double>(revoked), static_cast<double>(time(nullptr) - 10 * 86400), 600);
    EXPECT_EQ(CCrl::FindCertInCrl(lab.der("rsa"), crl, revoked), 0);

    // A list of somebody else, and one that somebody has changed, clear nobody.
    EXPECT_EQ(CCrl::FindCertInCrl(lab.der("ca"), crl, revoked), CCrl::notLoaded);
    auto forged = crl;
    // The last byte belongs to the signature, so the list still parses but no longer verifies.
    forged.back() ^= 1;
    EXPECT_EQ(CCrl::FindCertInCrl(lab.der("rsa"), forged, revoked), CCrl::notLoaded);

    const auto half = platform::ByteView(crl).first(crl.size() / 2);
    // Held in a variable, because the loop below keeps just a view of it.
    const auto authority = lab.der("ca");
    for (const platform::ByteView nothing : {platform::ByteView(), half, platform::ByteView(authority)})
        EXPECT_EQ(CCrl::FindCertInCrl(lab.der("rsa"), nothing, revoked), -1);
}

TEST(Crl, NewestListOfAnAuthorityInTheStores) {
    auto& lab = lab::get();
    const auto store = lab.store() / "CA";
    // Makes three lists that must not be chosen: an old one, a list of mere changes that is newer
    // than the current one, and one that starts tomorrow. The database is copied first, so the
    // lab's own stays as it is. With -e the shell stops at the first failing command, which the
    // exit code then shows.
    const auto made = lab::run({"bash", "-ec", "cd " + lab.file("").string() + R"(
cp -r ca.db more.db; { sed 's/ca.db/more.db/' openssl.cnf; echo '[delta]'; echo 2.5.29.27=critical,DER:020101; } > more.cnf
list() { openssl ca -config more.cnf -name ca -gencrl -out store/CA/$1.crl "${@:2}"; }
list a-old -crl_lastupdate 20260101000000Z
list c-changes -crlexts delta -crl_lastupdate $(date -u -d '1 minute' +%Y%m%d%H%M%SZ)
list d-tomorrow -crl_lastupdate $(date -u -d '1 day' +%Y%m%d%H%M%SZ)
)"});
    ASSERT_EQ(made.code, 0) << made.text;
    // By its name the right list lies neither first nor last in the directory, so taking either
    // end would be noticed.
    std::filesystem::copy_file(lab.file("ca.crl"), store / "b-current.crl");
    platform::Bytes crl;
    EXPECT_EQ(CCrl::GetCrl(lab.der("ca"), crl), 0);
    EXPECT_EQ(crl, lab::readFile(lab.file("ca.crl")));
    EXPECT_EQ(CCrl::GetCrl(lab.der("root"), crl), CCrl::notLoaded);
    // The store belongs to other tests too, which must not find these lists.
    for (const char* name : {"a-old.crl", "b-current.crl", "c-changes.crl", "d-tomorrow.crl"})
        std::filesystem::remove(store / name);
}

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
    // The list could be read without logging in, as above, but a wrong password must still make
    // the loading fail.
    EXPECT_NE(
        CCrl::LoadCrl(url, {.user = "cn=admin,dc=test", .password = "wrong", .domain = {}, .proxy = {}}, crl),
        0);
    EXPECT_NE(CCrl::LoadCrl("ldap://" + directory.host + "/cn=nobody,dc=test", {}, crl), 0);
    // The address names no host between its slashes, so the one given as domain is used.
    EXPECT_EQ(CCrl::LoadCrl("ldap:///cn=Test%20CA,dc=test",
                            {.user = {}, .password = {}, .domain = directory.host, .proxy = {}}, crl),
              0);
}

// Names one host for every service that is asked for.
class NameServer {
public:
    // Answers a single question and then ends its thread, so a test that needs two lookups needs
    // two of these. The port is left to the system and read back with getsockname.
    explicit NameServer(int servicePort) {
        socklen_t size = sizeof m_address;
        bind(m_socket, reinterpret_cast<sockaddr*>(&m_address), size);
        getsockname(m_socket, reinterpret_cast<sockaddr*>(&m_address), &size);
        m_thread = std::jthread([this, servicePort] {
            uint8_t packet[512];
            sockaddr_in from{};
            socklen_t length = sizeof from;
            // At most 400 of the 512 bytes are filled, which leaves room for the 16 + 2 + 11 = 29
            // bytes of the answer.
            const auto asked =
                recvfrom(m_socket, packet, 400, 0, reinterpret_cast<sockaddr*>(&from), &length);
            // A DNS header has 12 bytes. Less than that, or an error, also comes when the
            // destructor shuts the socket down.
            if (asked < 12) return;
            // Behind the question: SRV record, valid for a minute, priority and weight 0, port, "localhost".
            std::string answer("\xC0\x0C\0\x21\0\1\0\0\0\x3C\0\x11\0\0\0\0", 16);
            // The port goes out with its high byte first: 4711 is 0x1267 and becomes 0x12, 0x67.
            answer += {static_cast<char>(servicePort >> 8), static_cast<char>(servicePort)};
            // The 11 bytes are the length, nine letters and the literal's own closing zero, which
            // ends the name.
            answer.append("\x09localhost", 11);
            // The question is sent back with its id unchanged, marked as a response without error
            // that holds one answer and no additional records.
            packet[2] = 0x81, packet[3] = 0x80, packet[7] = 1, packet[11] = 0;
            std::ranges::copy(answer, packet + asked);
            sendto(m_socket, packet, static_cast<size_t>(asked) + answer.size(), 0,
                   reinterpret_cast<sockaddr*>(&from), length);
        });
        // First res_init, then the changes, since it would overwrite them with the system's
        // servers. In glibc these settings belong to the calling thread, so the lookup has to
        // happen in the thread that made this object.
        res_init();
        _res.nscount = 1;
        _res.nsaddr_list[0] = m_address;
    }
    ~NameServer() {
        // Reads the system's name servers in again.
        res_init();
        // Wakes the thread if no question ever came; otherwise join would wait forever. The socket
        // is closed only after the thread has ended.
        shutdown(m_socket, SHUT_RDWR);
        m_thread.join();
        close(m_socket);
    }

private:
    // Address and socket are set up before the constructor's body, which binds them and hands them
    // to the thread.
    sockaddr_in m_address = local(0);
    int m_socket = socket(AF_INET, SOCK_DGRAM, 0);
    std::jthread m_thread;
};

TEST(Crl, LoadedFromTheControllerOfADomain) {
    const Directory directory;
    // The domain is no host itself, so the directory can be reached only by way of the service
    // record, which gives localhost and its port.
    const NameServer names(directory.port);
    CSmb smb;
    // Leading backslashes, as in a Windows server name, are dropped.
    smb.setDC("\\\\known");
    EXPECT_EQ(smb.getDC(), "known");
    platform::Bytes crl;
    EXPECT_EQ(CCrl::LoadCrl("ldap:///cn=Test%20CA,dc=test",
                            {.user = {}, .password = {}, .domain = "corp.test", .proxy = {}}, crl),
              0);
}

// The computer's domain. The resolver reads it only once.
[[maybe_unused]] const int domainSet = setenv("LOCALDOMAIN", "corp.test", 1);

TEST(Smb, OwnDomainAndUser) {
    // Nothing has to listen at this port, because the test compares just the name and port from
    // the record.
    const NameServer names(4711);
    CSmb smb;
    smb.ReadDC();
    EXPECT_EQ(smb.getDC(), "localhost:4711");
    smb.AcquireUser();
    // The output of id ends with a line break, which is added on the other side.
    EXPECT_EQ(smb.getUser() + "\n", lab::run({"id", "-un"}).text);
}

TEST(Ldap, EntriesWithTheirAttributes) {
    const Directory directory;
    LDAPClient client("127.0.0.1", directory.port);
    // The search covers everything below dc=test, but the filter wants a cn, which a single entry
    // has.
    const auto entries = client.Search("dc=test", LDAP_SCOPE_SUBTREE, "(cn=*)", {}, false, {});
    ASSERT_EQ(entries.size(), 1u);
    // With true the parts come without their types: "Test CA" and not "cn=Test CA".
    EXPECT_EQ(entries[0].GetExplodedDN(true), (std::vector<std::string>{"Test CA", "test"}));
    EXPECT_EQ(entries[0].GetUFN(), "Test CA, test");
    const auto& attributes = entries[0].attributes;
    const auto cn = std::ranges::find(attributes, "cn", &LDAPAttribute::name);
    ASSERT_NE(cn, attributes.end());
    EXPECT_EQ(platform::textOf(cn->values.at(0)), "Test CA");

    // An unknown starting point is an error and not an empty result, and so is a wrong password.
    EXPECT_THROW(client.Search("dc=nowhere", LDAP_SCOPE_BASE, {}, {}, false, {}), LDAPException);
    EXPECT_THROW(client.Login("cn=admin,dc=test", "wrong"), LDAPException);
}

TEST(Crl, AddressesInACertificate) {
    auto& lab = lab::get();
    EXPECT_EQ(CCrl::GetCrlPoints(lab.der("rsa")), std::vector{lab.crlUrl()});
    EXPECT_EQ(CCrl::GetOcspPoints(lab.der("rsa")), std::vector{lab.ocspUrl()});
    EXPECT_TRUE(CCrl::GetOcspPoints(lab.der("ca")).empty());

    // The certificate gets two distribution points, one with two addresses and reasons and one
    // with an issuer of its own, and beside them OCSP addresses of different kinds.
    std::ofstream(lab.file("points.cnf")) << R"([req]
distinguished_name = name
[name]
[points]
authorityInfoAccess = caIssuers;URI:http://ca/ca.crt, OCSP;URI:ldap://ocsp, OCSP;URI:HTTP://ocsp/
crlDistributionPoints = first, second
[first]
fullname = URI:http://one/a.crl, URI:ldap://two/cn=a
reasons = keyCompromise
[second]
fullname = URI:http://three/a.crl
CRLissuer = dirName:issuer
[issuer]
CN = somebody
)";
    const auto made = lab::run({"openssl", "req", "-config", lab.file("points.cnf"), "-x509", "-nodes",
                                "-subj", "/CN=points", "-newkey", "rsa:2048", "-extensions", "points",
                                "-keyout", lab.file("points.key"), "-out", lab.file("points.pem")});
    ASSERT_EQ(made.code, 0) << made.text;
    // Addresses from both points come in one list, in the order of the certificate.
    EXPECT_EQ(CCrl::GetCrlPoints(lab.der("points")),
              (std::vector<std::string>{"http://one/a.crl", "ldap://two/cn=a", "http://three/a.crl"}));
    // The address of the issuer's certificate and the LDAP one are left out. The scheme is
    // recognised in capitals too, and the address is returned as written.
    EXPECT_EQ(CCrl::GetOcspPoints(lab.der("points")), std::vector<std::string>{"HTTP://ocsp/"});
}

TEST(Crl, WhatTheListSays) {
    auto& lab = lab::get();
    const auto crl = lab::readFile(lab.file("ca.crl"));
    EXPECT_TRUE(CCrl::CheckCrlTime(crl));
    EXPECT_FALSE(CCrl::CheckCrlTime({}));
    EXPECT_EQ(CCrl::GetCrlIdpNum(crl), 0);
    EXPECT_TRUE(CCrl::IsFor(lab.der("rsa"), crl));
    // The list speaks for certificates issued by "ca", not for the certificate of "ca" itself.
    EXPECT_FALSE(CCrl::IsFor(lab.der("ca"), crl));

    // The lab's configuration is copied with one more section, so the original stays unchanged.
    std::ofstream(lab.file("idp.cnf")) << std::ifstream(lab.file("openssl.cnf")).rdbuf()
                                       << "[idp]\nissuingDistributionPoint = critical,onlyuser:TRUE\n";
    const auto made =
        lab::run({"bash", "-c",
                  "cd " + lab.file("").string() +
                      "; openssl ca -config idp.cnf -name ca -gencrl -crlexts idp -crl_nextupdate "
                      "20200101000000Z | openssl crl -outform DER -out idp.crl"});
    const auto old = lab::readFile(lab.file("idp.crl"));
    // The list before had no issuing distribution point and gave 0.
    EXPECT_EQ(CCrl::GetCrlIdpNum(old), 1) << made.text;
    // Its next update was due in 2020, so it is out of date.
    EXPECT_FALSE(CCrl::CheckCrlTime(old));
}

}
