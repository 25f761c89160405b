// A small HTTP server inside the test program: one handler for each path, on a free port of 127.0.0.1.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace lab {

struct Request {
    std::string method, path, headers, body;
};
struct Response {
    std::string body;
    int status = 200;
    std::vector<std::string> headers = {};  // "Name: value"
};

class HttpServer {
public:
    using Handler = std::function<Response(const Request&)>;

    HttpServer();
    ~HttpServer();  // waits for running handlers
    // Answers for this path, and for paths below it.
    void on(const std::string& path, Handler);
    std::string url(const std::string& path = "") const;
    int port() const { return port_; }
    int requests() const { return requests_; }

private:
    void accept();
    void answer(int connection);

    int listener_ = -1, port_ = 0;
    std::atomic<int> requests_ = 0;
    std::atomic<bool> stop_ = false;
    std::mutex mutex_;
    std::map<std::string, Handler> handlers_;
    std::vector<std::jthread> connections_;
    std::jthread acceptor_;
};

}
