/*
 * Runs a real LDAP server on the loopback interface for tests that fetch a revocation list from a
 * directory. The constructor writes configuration and entries, loads them with slapadd, starts
 * slapd and returns once a connection succeeds; the destructor ends the server through its pid
 * file.
 */
#pragma once

#include <netinet/in.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <fstream>

#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"

inline sockaddr_in local(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<uint16_t>(port));
    return address;
}

// A directory with the authority's list in it.
class Directory {
public:
    Directory() {
        // The database folder has to exist before slapadd fills it; this creates the parent as
        // well.
        std::filesystem::create_directories(folder / "data");
        auto config = (folder / "slapd.conf").string();
        // The temporary stream closes at the end of the statement, so the file is complete before
        // slapadd reads it.
        std::ofstream(config) << "include /etc/ldap/schema/core.schema\npidfile " << (folder / "pid").string()
                              << "\ndatabase ldif\nsuffix \"dc=test\"\nrootdn \"cn=admin,dc=test\"\n"
                                 "rootpw secret\ndirectory "
                              << (folder / "data").string() << "\n";
        // The ":<" form makes slapadd take the attribute's value from the named file, here the
        // binary list.
        std::ofstream(folder / "entries.ldif")
            << "dn: dc=test\nobjectClass: dcObject\nobjectClass: organization\no: test\ndc: test\n\n"
               "dn: cn=Test CA,dc=test\nobjectClass: cRLDistributionPoint\ncn: Test CA\n"
               "certificateRevocationList;binary:< file://"
            << lab::get().file("ca.crl").string() << "\n";
        auto added = lab::run({"/usr/sbin/slapadd", "-f", config, "-l", folder / "entries.ldif"});
        EXPECT_EQ(added.code, 0) << added.text;
        auto started = lab::run({"/usr/sbin/slapd", "-f", config, "-h", "ldap://" + host});
        EXPECT_EQ(started.code, 0) << started.text;
        while (started.code == 0 && !answers()) usleep(10'000);  // it listens a little later
    }
    ~Directory() {
        pid_t pid = 0;
        // If the pid file can't be read there is no signal. The check for a positive number
        // matters because kill with 0 would hit the test's own process group.
        if (std::ifstream(folder / "pid") >> pid && pid > 0) kill(pid, SIGTERM);
    }

    // Port, host and folder are initialized in this order, before the constructor's body, and each
    // builds on the one before. They must not be rearranged.
    const int port = lab::freePort();
    const std::string host = "127.0.0.1:" + std::to_string(port);
    const std::filesystem::path folder = lab::get().file("directory-" + host);

private:
    bool answers() const {
        // Each attempt gets its own socket, as one whose connect has failed can't be relied on for
        // another try.
        const int s = socket(AF_INET, SOCK_STREAM, 0);
        const sockaddr_in address = local(port);
        const bool connected = connect(s, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
        close(s);
        return connected;
    }
};
