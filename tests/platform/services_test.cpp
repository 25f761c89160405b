// Settings, time, sockets, workers and library loading.
#include <gtest/gtest.h>

#include <sys/socket.h>
#include <sys/un.h>

#include <fstream>

#include "platform/EventLog.h"
#include "platform/Files.h"
#include "platform/Http.h"
#include "platform/Library.h"
#include "platform/Log.h"
#include "platform/Net.h"
#include "platform/Settings.h"
#include "platform/Time.h"
#include "platform/Worker.h"

using namespace platform;
using namespace std::chrono_literals;

TEST(Settings, KeepsNumbersAndTextsApart) {
    // The process number keeps test runs at the same time apart.
    Path file = testing::TempDir() + "hive-" + std::to_string(::getpid());
    setHiveFile(Hive::user, file);
    EXPECT_FALSE(readNumber(Hive::user, "key", "name"));
    // The writing functions take no hive; what they write is found in the user's.
    ASSERT_TRUE(writeNumber("Software\\Card", "wide", 300));
    ASSERT_TRUE(writeText("Software\\Card", "flag", "1"));
    ASSERT_TRUE(writeText("Software\\Card", "text", "a \"b\" \\ c = d"));
    // Only the lowest octet of a number comes back: 300 - 256 = 44.
    EXPECT_EQ(readNumber(Hive::user, "Software\\Card", "wide"), 44);
    // A text read as a number gives the code of its character, 49 for "1", not the value 1. The
    // other way round, a number is no text.
    EXPECT_EQ(readNumber(Hive::user, "Software\\Card", "flag"), '1');
    EXPECT_EQ(readText(Hive::user, "Software\\Card", "text"), "a \"b\" \\ c = d");
    EXPECT_FALSE(readText(Hive::user, "Software\\Card", "wide"));
    std::filesystem::remove(file);
}

TEST(Time, ConvertsBothWaysInWinterAndSummer) {
    // The last moment is beyond 2^31 seconds, where a signed 32-bit count would overflow.
    for (int64_t moment : {1767225600LL, 1782864000LL, 4102444800LL}) {
        EXPECT_EQ(toSeconds(toFileTime(moment)), moment);
        EXPECT_EQ(fromLocal(localTime(moment)), moment);
        EXPECT_EQ(fromUtc(utcTime(moment)), moment);
    }
    // Minutes west of UTC, so one hour east is -60. It stays the same in summer, as dstflag tells
    // of the extra hour. The test needs this local time zone.
    EXPECT_EQ(timeRecord(1767225600).timezone, -60);  // Europe/Berlin
    EXPECT_EQ(timeRecord(1782864000).timezone, -60);
    EXPECT_EQ(timeRecord(1767225600).dstflag, 0);
    EXPECT_EQ(timeRecord(1782864000).dstflag, 1);
    // File times count steps of 100 ns from the start of 1601, which is 11,644,473,600 seconds
    // before the Unix epoch.
    EXPECT_EQ(toFileTime(0).ticks, 116444736000000000u);
}

TEST(Net, TalksAndTellsErrorsApart) {
    TcpListener listener;
    ASSERT_EQ(listener.listen(0), NetError::none);
    TcpStream client;
    ASSERT_EQ(client.connect("localhost", listener.port(), 2s), NetError::none);
    auto server = listener.accept(2s);
    ASSERT_TRUE(server);
    EXPECT_EQ(server->peer(), "127.0.0.1");
    std::string got;
    // A timeout must leave the connection usable, for the same stream reads "hello" next.
    EXPECT_EQ(server->readSome(got, 10ms), NetError::timeout);
    ASSERT_EQ(client.writeAll("hello", 1s), NetError::none);
    // readToEnd waits for the other side to close; without this it would run into its timeout.
    client.close();
    EXPECT_EQ(server->readToEnd(got, 1s), NetError::none);
    EXPECT_EQ(got, "hello");
    EXPECT_EQ(client.writeAll("x", 1s), NetError::invalidSocket);
    // Names under .invalid never resolve, and 70000 is above the highest port, 65535. Both are
    // told apart from a refused connection, which is io.
    EXPECT_EQ(client.connect("no such host.invalid", 80, 1s), NetError::noHost);
    EXPECT_EQ(client.connect("localhost", 70000, 1s), NetError::invalidPort);
    int port = listener.port();
    listener.close();
    EXPECT_EQ(client.connect("127.0.0.1", port, 1s), NetError::io);
}

// One blank after the other, without end; and one who takes as little at a time.
TEST(Net, OneLimitForTheWhole) {
    TcpListener listener;
    ASSERT_EQ(listener.listen(0), NetError::none);
    // Runs peer every 50 ms in a thread while talk runs here, and measures talk alone: the result
    // is computed before the thread is joined. The thread is declared after the stream it uses, so
    // it ends first.
    const auto seconds = [&](const auto& peer, const auto& talk) {
        TcpStream client;
        EXPECT_EQ(client.connect("localhost", listener.port(), 2s), NetError::none);
        auto other = listener.accept(2s);
        std::jthread talking([&](std::stop_token stop) {
            for (int i = 0; i < 100 && !stop.stop_requested() && peer(*other); ++i)
                std::this_thread::sleep_for(50ms);
        });
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_EQ(talk(client), NetError::timeout);
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
    };
    // Shared without a lock, because only one side uses it at a time: this thread when the peer
    // writes, the peer's thread when it reads.
    std::string got;
    const auto writes = [](TcpStream& peer) { return peer.writeAll(" ", 1s) == NetError::none; };
    const auto reads = [&](TcpStream& peer) {
        // Takes 1 MiB in each turn, so with the pauses 64 MiB need over 3 seconds, far more than
        // the 300 ms allowed.
        for (got.clear(); got.size() < 1 << 20;)
            if (peer.readSome(got, 1s) != NetError::none || got.empty()) return false;
        return true;
    };
    // A blank arrives every 50 ms, so a limit that began anew with each read would never be
    // reached.
    EXPECT_LT(seconds(writes, [&](TcpStream& client) { return client.readToEnd(got, 300ms); }), 2);
    EXPECT_LT(
        seconds(reads, [&](TcpStream& client) { return client.writeAll(std::string(64 << 20, ' '), 300ms); }),
        2);

    const auto end = std::chrono::steady_clock::now() + 300ms;
    const EndRequestsWhen stopped([&] { return std::chrono::steady_clock::now() > end; });
    EXPECT_LT(seconds(writes, [&](TcpStream& client) { return client.readToEnd(got, 60s); }), 2);
}

// Names of documents reach the log: one with a line break must not forge an entry.
TEST(Log, OneLineForEachEntry) {
    testing::internal::CaptureStderr();
    // At the start of a line, "<2>" could pass for the priority of an entry of its own. Line
    // breaks become blanks, which keeps it inside the first entry.
    Logger("test").error("a.pdf\n<2>forged\r\n", 1);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "test: a.pdf <2>forged  1\n");
}

TEST(EventLog, TellsWhenNobodyReads) {
    const Path address = testing::TempDir() + "log-" + std::to_string(::getpid());
    EventLog log("Server", address);
    // No socket exists at the address yet, and that must be reported as false.
    EXPECT_FALSE(log.report(EventType::error, 14, 1, 1767225600));
    // Nonblocking, so that the reading loop below ends once the queue is empty.
    const Descriptor daemon(::socket(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0));
    sockaddr_un name{AF_UNIX, ""};
    // Leaves at least the last octet zero, so the address stays terminated.
    address.native().copy(name.sun_path, sizeof name.sun_path - 1);
    ASSERT_EQ(::bind(daemon, reinterpret_cast<sockaddr*>(&name), sizeof name), 0);

    // Nobody reads, so the queue fills up, and report must then return false instead of waiting.
    // The bound only keeps the loop finite.
    int taken = 0;
    while (log.report(EventType::error, 14, 1, 1767225600) && taken < 100'000) ++taken;
    // recv adds no terminating zero; the zeros set here provide it, as the buffer's last octet is
    // never handed out.
    char line[100] = "";
    int read = 0;
    while (::recv(daemon, line, sizeof line - 1, 0) > 0) ++read;
    // Every entry reported as taken must really have arrived.
    EXPECT_EQ(read, taken);
    // A syslog priority is facility times 8 plus severity: 3 * 8 + 3 = 27, an error from a daemon.
    EXPECT_EQ(std::string(line),
              "<27>Jan  1 01:00:00 Server[" + std::to_string(::getpid()) + "]: event 1, category 14");
    // A full queue isn't a lasting failure: once it has been emptied, entries are taken again.
    EXPECT_TRUE(log.report(EventType::error, 14, 1, 1767225600));
    std::filesystem::remove(address);
}

namespace {
struct Counter : Worker {
    // The thread uses run and the counters of this class, so it must have ended before they are
    // destroyed; a stop in the base destructor would come too late.
    ~Counter() override { stop(); }
    void run() override {
        repeat(1ms, [this] {
            if (++rounds == last) stop();  // from the thread itself: must not wait for itself
            // An exception may cost one round but not the worker: the test waits for more than
            // three.
            if (rounds == 2) throw std::bad_alloc();
        });
    }
    // Both threads use these. rounds is 1 at the first comparison, so a last of 0 doesn't stop the
    // worker.
    std::atomic<int> rounds{0}, last{0};
};
}

TEST(Worker, PausesResumesStopsAndStartsAgain) {
    Counter worker;
    // Waits about 2 seconds at least before giving up, then returns the condition's final state.
    auto until = [](auto condition) {
        for (int i = 0; i < 2000 && !condition(); ++i) std::this_thread::sleep_for(1ms);
        return condition();
    };
    worker.start();
    ASSERT_TRUE(until([&] { return worker.rounds > 3; }));
    worker.pause();
    // Lets a round that had already begun finish before the count is taken.
    std::this_thread::sleep_for(20ms);
    int seen = worker.rounds;
    std::this_thread::sleep_for(20ms);
    EXPECT_EQ(worker.rounds, seen);
    // Set during the pause, so that the worker can't run past the number before it is known.
    worker.last = seen + 5;
    worker.resume();
    ASSERT_TRUE(until([&] { return worker.rounds == seen + 5; }));
    worker.start();  // perhaps before the stopped thread has ended
    // Beyond seen + 5, where the worker stopped itself, so only the new start can get there.
    ASSERT_TRUE(until([&] { return worker.rounds > seen + 8; }));
    worker.pause();
    // Stopping must also wake a paused worker, or this would hang.
    worker.stop();
    EXPECT_FALSE(worker.isRunning());
}

TEST(Library, FindsFunctionsAndTellsFailures) {
    Library ours("platform");
    ASSERT_TRUE(ours) << ours.error();
    // A missing function gives a null pointer and no exception. A library that can't be loaded
    // gives a false object that keeps both number and text of the error.
    EXPECT_EQ(ours.find("no_such_function"), nullptr);
    Library missing("no-such-library");
    EXPECT_FALSE(missing);
    EXPECT_NE(missing.errorNumber(), 0);
    EXPECT_NE(missing.error(), "");
}
