/*
 * Serves HTTP on a free loopback port, with answers from handlers that a test registers by path.
 * One thread accepts connections and starts another for each, which reads the request, picks a
 * handler by the start of the path, sends the response and closes. The handlers are shared between
 * these threads and the test, so the mutex guards them, and on() may be called while the server
 * runs.
 */
#include "tests/lab/HttpServer.h"

#include <arpa/inet.h>
#include <poll.h>
#include <strings.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <stdexcept>

namespace lab {

namespace {

// Reads until the head and the announced body are complete, the peer stops or five seconds have passed.
Request readRequest(int connection) {
    std::string text;
    size_t head = std::string::npos, length = 0;
    char block[16384];
    pollfd wait{connection, POLLIN, 0};
    // Until the blank line is found, head is npos and the length is unknown. After that the whole
    // is head + 4 + length octets, the 4 being the blank line's two line ends.
    while (head == std::string::npos || text.size() < head + 4 + length) {
        if (poll(&wait, 1, 5000) <= 0) break;
        ssize_t n = recv(connection, block, sizeof block, 0);
        if (n <= 0) break;
        text.append(block, static_cast<size_t>(n));
        if (head == std::string::npos && (head = text.find("\r\n\r\n")) != std::string::npos) {
            // Goes from line to line. Behind the last header the search finds the line end at head
            // itself, so line becomes head + 2 and the loop ends.
            for (size_t line = 0; line < head; line = text.find("\r\n", line) + 2) {
                if (strncasecmp(&text[line], "Content-Length:", 15) == 0)
                    length = strtoul(&text[line + 15], nullptr, 10);
            }
        }
    }
    Request request;
    // Without a complete head the request stays empty, but it is still answered.
    if (head == std::string::npos) return request;
    size_t method = text.find(' '), path = text.find(' ', method + 1);
    request.method = text.substr(0, method);
    request.path = text.substr(method + 1, path - method - 1);
    // Keeps the line end of the last header, so a test can search for whole lines.
    request.headers = text.substr(0, head + 2);
    request.body = text.substr(head + 4);
    return request;
}

}

HttpServer::HttpServer() {
    listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    auto* plain = reinterpret_cast<sockaddr*>(&address);
    // The port in the address is 0, so bind() picks a free one and getsockname() tells which.
    if (bind(listener_, plain, size) != 0 || listen(listener_, 64) != 0 ||
        getsockname(listener_, plain, &size) != 0)
        throw std::runtime_error("no port for the test server");
    port_ = ntohs(address.sin_port);
    acceptor_ = std::jthread([this] { accept(); });
}

// The acceptor adds to connections_, so it has to end before they are cleared. It looks at stop_
// at least every 20 ms while nobody connects.
HttpServer::~HttpServer() {
    stop_ = true;
    acceptor_.join();
    connections_.clear();
    close(listener_);
}

void HttpServer::on(const std::string& path, Handler handler) {
    std::lock_guard lock(mutex_);
    handlers_[path] = std::move(handler);
}

std::string HttpServer::url(const std::string& path) const {
    return "http://127.0.0.1:" + std::to_string(port_) + path;
}

void HttpServer::accept() {
    pollfd wait{listener_, POLLIN, 0};
    while (!stop_) {
        if (poll(&wait, 1, 20) <= 0) continue;
        int connection = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
        if (connection >= 0) connections_.emplace_back([this, connection] { answer(connection); });
    }
}

void HttpServer::answer(int connection) {
    Request request = readRequest(connection);
    // A copy, so the handler runs without the lock: a slow one doesn't hold up other connections,
    // and it may call on() itself.
    Handler handler;
    {
        std::lock_guard lock(mutex_);
        for (const auto& [path, candidate] : handlers_) {
            if (request.path.starts_with(path)) handler = candidate;  // the longest comes last
        }
    }
    requests_++;
    Response response = handler ? handler(request) : Response{"not here", 404, {}};
    std::string text =
        "HTTP/1.1 " + std::to_string(response.status) +
        " Answer\r\nConnection: close\r\nContent-Length: " + std::to_string(response.body.size()) + "\r\n";
    for (const std::string& header : response.headers) text += header + "\r\n";
    text += "\r\n" + response.body;
    for (size_t sent = 0; sent < text.size();) {
        // send() may take only part of the text. MSG_NOSIGNAL makes a client that has gone an
        // error here instead of a signal that ends the test program.
        ssize_t n = send(connection, &text[sent], text.size() - sent, MSG_NOSIGNAL);
        if (n <= 0) break;
        sent += static_cast<size_t>(n);
    }
    close(connection);
}

}
