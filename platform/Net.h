#pragma once
// TCP with a time limit for each call as a whole, however often something arrives meanwhile.

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace platform {

// The numbers appear in events and are compared by callers.
enum class NetError {
    none = 0,
    invalidOperation = 1,
    io = 2,
    invalidAddress = 3,
    invalidSocket = 4,
    noHost = 5,
    invalidPort = 6,
    wouldBlock = 7,
    timeout = 8,
    memory = 9,
};

class TcpStream {
public:
    TcpStream() = default;
    explicit TcpStream(int fd, std::string peer = {}) : fd_(fd), peer_(std::move(peer)) {}
    ~TcpStream() { close(); }
    TcpStream(TcpStream&& other) noexcept;
    TcpStream& operator=(TcpStream&& other) noexcept;

    NetError connect(const std::string& host, int port, std::chrono::milliseconds timeout);
    NetError writeAll(std::string_view data, std::chrono::milliseconds timeout);
    // Appends what has arrived, at least one byte. An ended connection gives `none` and appends nothing.
    NetError readSome(std::string& data, std::chrono::milliseconds timeout);
    NetError readToEnd(std::string& data, std::chrono::milliseconds timeout, size_t limit = SIZE_MAX);
    void close();
    void keepAlive();  // a peer whose machine or network is gone counts as gone after two minutes

    const std::string& peer() const { return peer_; }  // address of the other side

private:
    int fd_ = -1;
    std::string peer_;
};

class TcpListener {
public:
    TcpListener() = default;
    ~TcpListener() { close(); }
    TcpListener(const TcpListener&) = delete;
    TcpListener& operator=(const TcpListener&) = delete;

    NetError listen(int port);  // any IPv4 address; port 0 takes a free one
    int port() const;
    std::optional<TcpStream> accept(std::chrono::milliseconds timeout);
    void close();

private:
    int fd_ = -1;
};

}
