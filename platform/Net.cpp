/*
 * Gives blocking-style TCP calls a deadline by polling. Such a call makes one Patience from its
 * timeout and uses it for each wait, so wakeups spend one budget instead of renewing it. Reading
 * polls first and writing tries first, both with MSG_DONTWAIT, so a readiness that proves false
 * leads to another wait and not to a hang. Streams and listeners own their descriptor, -1 when
 * there is none, and a successful connect or accept hands a new one to a TcpStream.
 */
#include "platform/Net.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>

#include "platform/Http.h"

namespace platform {

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// What one call has for everything it waits for, however often something arrives.
class Patience {
public:
    explicit Patience(milliseconds timeout) : end_(Clock::now() + timeout) {}

    // Others may want to have their turn: then this one gets a share of the time.
    NetError waitFor(int fd, short events, int turns = 1) {
        // The share is taken from what is left now: with 9000 ms and three addresses the first may
        // use 3000, and if it is refused at once, the second may use about 4500. The last has
        // turns 1 and gets the rest. Zero turns would divide by zero.
        const auto end = Clock::now() + (end_ - Clock::now()) / turns;
        for (;;) {
            const auto now = Clock::now();
            // nextLook_ outlives a single wait, so a call whose data arrives in many small pieces
            // still looks about twice a second.
            if (now >= nextLook_) {
                if (areRequestsOver()) return NetError::timeout;
                nextLook_ = now + untilNextLook;
            }
            if (now >= end) return NetError::timeout;
            // Rounded up: 0.4 ms cut down to 0 would make poll return at once, and the loop would
            // spin until the time is over.
            const auto left = std::chrono::ceil<milliseconds>(std::min(end, nextLook_) - now);
            pollfd entry{fd, events, 0};
            const int ready = ::poll(&entry, 1, int(left.count()));
            // POLLERR and POLLHUP count as ready, too: the call that follows on the socket finds
            // out what happened.
            if (ready > 0) return entry.revents & POLLNVAL ? NetError::invalidSocket : NetError::none;
            if (ready < 0 && errno != EINTR) return NetError::io;
        }
    }

private:
    static constexpr milliseconds untilNextLook{500};  // whether anybody still wants to know
    const Clock::time_point end_;
    Clock::time_point nextLook_ = Clock::now() + untilNextLook;
};

// One wait and one successful recv, so at most 16384 bytes. A closed connection gives none with
// data unchanged, by which readToEnd knows the end.
NetError receive(int fd, std::string& data, Patience& patience) {
    if (fd < 0) return NetError::invalidSocket;
    char block[16384];
    for (;;) {
        if (NetError error = patience.waitFor(fd, POLLIN); error != NetError::none) return error;
        ssize_t got = ::recv(fd, block, sizeof block, MSG_DONTWAIT);
        if (got >= 0) {
            data.append(block, size_t(got));
            return NetError::none;
        }
        if (errno != EINTR && errno != EAGAIN) return NetError::io;
    }
}

std::string addressText(const sockaddr_storage& address) {
    char text[INET6_ADDRSTRLEN] = "";
    if (address.ss_family == AF_INET)
        ::inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in&>(address).sin_addr, text, sizeof text);
    else
        ::inet_ntop(AF_INET6, &reinterpret_cast<const sockaddr_in6&>(address).sin6_addr, text, sizeof text);
    return text;
}

NetError lookUpError(int code) {
    return code == EAI_MEMORY ? NetError::memory : NetError::noHost;
}

}

TcpStream::TcpStream(TcpStream&& other) noexcept
    : fd_(std::exchange(other.fd_, -1)), peer_(std::move(other.peer_)) {}

TcpStream& TcpStream::operator=(TcpStream&& other) noexcept {
    std::swap(fd_, other.fd_);
    std::swap(peer_, other.peer_);
    return *this;
}

NetError TcpStream::connect(const std::string& host, int port, milliseconds timeout) {
    close();
    if (host.empty()) return NetError::invalidAddress;
    if (port < 1 || port > 65535) return NetError::invalidPort;
    addrinfo hints{}, *found = nullptr;
    // Without a type the list would have each address several times, once for each kind of socket,
    // and the shares of time would shrink.
    hints.ai_socktype = SOCK_STREAM;
    if (int code = ::getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &found))
        return lookUpError(code);
    std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> addresses(found, ::freeaddrinfo);

    Patience patience(timeout);
    // Stays io when no attempt gets as far as waiting; otherwise it tells how the last one that
    // waited has failed.
    NetError result = NetError::io;
    int untried = 0;
    for (const addrinfo* at = found; at; at = at->ai_next) ++untried;
    for (const addrinfo* at = found; at; at = at->ai_next, --untried) {
        TcpStream attempt(::socket(at->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
        if (attempt.fd_ < 0) continue;
        if (::connect(attempt.fd_, at->ai_addr, at->ai_addrlen) != 0) {
            if (errno != EINPROGRESS) continue;
            result = patience.waitFor(attempt.fd_, POLLOUT, untried);  // silent ones leave time for the next
            if (result != NetError::none) continue;
            // Writable only says that connecting has ended; SO_ERROR says whether it worked.
            int error = 0;
            socklen_t size = sizeof error;
            ::getsockopt(attempt.fd_, SOL_SOCKET, SO_ERROR, &error, &size);
            if (error) {
                result = error == ETIMEDOUT ? NetError::timeout : NetError::io;
                continue;
            }
        }
        sockaddr_storage address{};
        std::copy_n(reinterpret_cast<const char*>(at->ai_addr), at->ai_addrlen,
                    reinterpret_cast<char*>(&address));
        attempt.peer_ = addressText(address);
        *this = std::move(attempt);
        return NetError::none;
    }
    return result;
}

NetError TcpStream::writeAll(std::string_view data, milliseconds timeout) {
    if (fd_ < 0) return NetError::invalidSocket;
    Patience patience(timeout);
    while (!data.empty()) {
        // A full send buffer gives EAGAIN and a wait; MSG_NOSIGNAL turns a broken connection into
        // EPIPE instead of a signal that ends the process. After a failure the other side may have
        // got a part.
        ssize_t done = ::send(fd_, data.data(), data.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
        if (done >= 0) {
            data.remove_prefix(size_t(done));
        } else if (errno == EAGAIN || errno == EWOULDBLOCK) {
            if (NetError error = patience.waitFor(fd_, POLLOUT); error != NetError::none) return error;
        } else if (errno != EINTR) {
            return NetError::io;
        }
    }
    return NetError::none;
}

NetError TcpStream::readSome(std::string& data, milliseconds timeout) {
    Patience patience(timeout);
    return receive(fd_, data, patience);
}

NetError TcpStream::readToEnd(std::string& data, milliseconds timeout, size_t limit) {
    Patience patience(timeout);
    for (;;) {
        size_t before = data.size();
        if (NetError error = receive(fd_, data, patience); error != NetError::none) return error;
        if (data.size() == before) return NetError::none;
        // The limit counts what data held before the call and is looked at after each block: with
        // 20000 and full blocks, 32768 bytes are in data when this returns.
        if (data.size() > limit) return NetError::memory;
    }
}

void TcpStream::close() {
    if (fd_ >= 0) ::close(std::exchange(fd_, -1));
}

// 60 idle seconds and 6 probes 10 seconds apart make 120 seconds.
void TcpStream::keepAlive() {
    const auto set = [this](int level, int option, int value) {
        ::setsockopt(fd_, level, option, &value, sizeof value);
    };
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
    set(IPPROTO_TCP, TCP_KEEPIDLE, 60);
    set(IPPROTO_TCP, TCP_KEEPINTVL, 10);
    set(IPPROTO_TCP, TCP_KEEPCNT, 6);
}

NetError TcpListener::listen(int port) {
    close();
    if (port < 0 || port > 65535) return NetError::invalidPort;
    fd_ = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (fd_ < 0) return NetError::io;
    int on = 1;
    ::setsockopt(fd_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(uint16_t(port));
    if (::bind(fd_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 || ::listen(fd_, 16) != 0) {
        close();
        return NetError::io;
    }
    return NetError::none;
}

int TcpListener::port() const {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    return ::getsockname(fd_, reinterpret_cast<sockaddr*>(&address), &size) == 0 ? ntohs(address.sin_port)
                                                                                 : 0;
}

std::optional<TcpStream> TcpListener::accept(milliseconds timeout) {
    if (fd_ < 0 || Patience(timeout).waitFor(fd_, POLLIN) != NetError::none) return std::nullopt;
    sockaddr_storage address{};
    socklen_t size = sizeof address;
    // The listener doesn't block, so a client that leaves between poll and accept4 gives no stream
    // instead of a hang.
    int fd = ::accept4(fd_, reinterpret_cast<sockaddr*>(&address), &size, SOCK_CLOEXEC);
    if (fd < 0) return std::nullopt;
    return TcpStream(fd, addressText(address));
}

void TcpListener::close() {
    if (fd_ >= 0) ::close(std::exchange(fd_, -1));
}

}
