/*
 * Runs a private pcscd with a virtual reader driver and plays the cards over TCP. The constructor
 * writes the driver's configuration, opens the service's socket and names it in the environment,
 * where this program and those it starts later find it. A card in a reader is a thread in speak(),
 * which connects to that reader's port and passes commands to the VirtualCard; ending the thread
 * pulls the card out. insert() and remove() return after waitFor() has seen the change through the
 * service itself.
 */
#include "tests/lab/CardReader.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>
#include <winscard.h>

#include <chrono>
#include <cstdlib>
#include <cstring>
#include <stdexcept>

#include "platform/Descriptor.h"
#include "platform/Net.h"
#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"

namespace lab {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// The service takes its socket from whoever starts it, so it doesn't get in the way of the system's own.
CardReader::CardReader() : m_port(freePort(2)) {
    // mkdtemp() writes the final name into this array, so it can't be a constant.
    char folder[] = "/tmp/cards.XXXXXX";
    m_folder = ::mkdtemp(folder);
    fs::create_directory(m_folder / "readers");
    char port[8];
    std::snprintf(port, sizeof port, "0x%X", m_port);
    writeFile(
        m_folder / "readers" / "virtual",
        platform::bytesOf(std::string("FRIENDLYNAME \"Virtual PCD\"\nDEVICENAME /dev/null:") + port +
                          "\nLIBPATH /usr/lib/pcsc/drivers/serial/libifdvpcd.so\nCHANNELID " + port + "\n"));

    const std::string socketFile = m_folder / "socket";
    const platform::Descriptor listener(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_un address{AF_UNIX, {}};
    // The structure starts zeroed and its last octet is left alone, so the path stays terminated.
    std::strncpy(address.sun_path, socketFile.c_str(), sizeof address.sun_path - 1);
    if (::bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
        ::listen(listener, 16) != 0)
        throw std::runtime_error("no socket for the card service");
    ::setenv("PCSCLITE_CSOCK_NAME", socketFile.c_str(), 1);

    // It ends with this program, however that ends. Newer versions would ask polkit first.
    const std::string command =
        "LISTEN_FDS=1 LISTEN_PID=$$ exec setpriv --pdeathsig KILL /usr/sbin/pcscd --foreground "
        "$(/usr/sbin/pcscd --help | grep -o -e --disable-polkit) --config " +
        (m_folder / "readers").string() + " 3<&9 9<&-";
    // exec keeps the process number, so $$ is right for the service and m_process names it, not a
    // shell. The socket arrives as 9 and is moved to 3, where a service started with LISTEN_FDS
    // looks for its first one. grep prints the option only if this pcscd knows it.
    std::string words[] = {"/bin/sh", "-c", command};
    char* arguments[] = {words[0].data(), words[1].data(), words[2].data(), nullptr};
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 1, (m_folder / "log").c_str(), O_WRONLY | O_CREAT, 0600);
    // Copies the log just opened as 1, so this has to come second. waitFor() quotes the log when
    // the service fails.
    posix_spawn_file_actions_adddup2(&actions, 1, 2);
    posix_spawn_file_actions_adddup2(&actions, listener, 9);
    const int error = ::posix_spawn(&m_process, "/bin/sh", &actions, nullptr, arguments, environ);
    posix_spawn_file_actions_destroy(&actions);
    if (error) throw std::runtime_error("cannot start the card service");
    waitFor(0, false);
}

CardReader::~CardReader() {
    // Assigning an empty thread asks the old one to stop and waits for it. This comes first, as
    // the threads use this object.
    for (std::jthread& card : m_cards) card = {};
    ::kill(m_process, SIGKILL);
    ::waitpid(m_process, nullptr, 0);
    std::error_code ignored;
    fs::remove_all(m_folder, ignored);
}

// An earlier card is pulled out first, and the service has seen the empty reader before the new
// one connects. The thread shares ownership of the card, so it outlives the caller's pointer.
void CardReader::insert(std::shared_ptr<VirtualCard> card, int reader) {
    remove(reader);
    m_cards[reader] =
        std::jthread([this, card, reader](std::stop_token stop) { speak(stop, *card, reader); });
    waitFor(reader, true);
}

void CardReader::remove(int reader) {
    if (!m_cards[reader].joinable()) return;
    m_cards[reader] = {};
    waitFor(reader, false);
}

void CardReader::freeze(bool frozen) {
    ::kill(m_process, frozen ? SIGSTOP : SIGCONT);
}

// Asks with a timeout of 0, which returns the present state at once, and a fresh context each
// time, since the service may not be up yet. The ATR has a length only while a card is there.
// Gives up after 600 pauses of 50 ms, about 30 seconds.
void CardReader::waitFor(int reader, bool isPresent) const {
    const std::string name = "Virtual PCD 00 0" + std::to_string(reader);
    for (int i = 0; i < 600; ++i) {
        SCARDCONTEXT context = 0;
        SCARD_READERSTATE state{};
        state.szReader = name.c_str();
        const bool isKnown =
            ::SCardEstablishContext(SCARD_SCOPE_SYSTEM, nullptr, nullptr, &context) == SCARD_S_SUCCESS &&
            ::SCardGetStatusChange(context, 0, &state, 1) == SCARD_S_SUCCESS;
        ::SCardReleaseContext(context);
        if (isKnown && (state.cbAtr != 0) == isPresent) return;
        std::this_thread::sleep_for(50ms);
    }
    const Bytes log = readFile(m_folder / "log");
    throw std::runtime_error("the card service doesn't answer: " + std::string(platform::textOf(log)));
}

// Each message has its length before it, in two octets. Those of one octet are the reader's own.
void CardReader::speak(std::stop_token stop, VirtualCard& card, int reader) const {
    constexpr uint8_t powerOn = 1, reset = 2, askForAtr = 4;
    const int connection = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    platform::TcpStream stream(connection);
    sockaddr_in address{AF_INET, htons(static_cast<uint16_t>(m_port + reader)), {htonl(INADDR_LOOPBACK)}, {}};
    // The driver may not listen yet, so this tries again until it does or the card is pulled out.
    while (::connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
        if (stop.stop_requested()) return;
        std::this_thread::sleep_for(20ms);
    }
    std::string received;
    while (!stop.stop_requested()) {
        // The driver sends the rest of a message only when its length has been confirmed.
        const int atOnce = 1;
        ::setsockopt(connection, IPPROTO_TCP, TCP_QUICKACK, &atOnce, sizeof atOnce);
        const size_t before = received.size();
        // The short timeout lets the loop notice a stop request. No error and no new octets means
        // that the service has closed the connection.
        const auto error = stream.readSome(received, 100ms);
        if (error == platform::NetError::timeout) continue;
        if (error != platform::NetError::none || received.size() == before) return;
        // One read may bring several messages or part of one; an incomplete rest waits for the
        // next read.
        while (received.size() >= 2) {
            // The high octet comes first: 01 05 announces 261 octets.
            const auto length = platform::bytesOf(received)[0] << 8 | platform::bytesOf(received)[1];
            if (received.size() < 2u + length) break;
            const std::string message = received.substr(2, length);
            received.erase(0, 2u + length);
            // Of the reader's own messages only the question for the ATR gets an answer. Power on
            // and reset put the card back to its start, the others are ignored.
            if (length == 1 && message[0] != askForAtr) {
                if (message[0] == powerOn || message[0] == reset) card.reset();
                continue;
            }
            const Bytes answer = length == 1 ? card.atr : card.answer(platform::bytesOf(message));
            if (stop.stop_requested()) return;  // pulled out before it could answer
            std::string frame{static_cast<char>(answer.size() >> 8), static_cast<char>(answer.size())};
            stream.writeAll(frame.append(answer.begin(), answer.end()), 5s);
        }
    }
}

}
