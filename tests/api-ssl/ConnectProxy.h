/*
 * Serves one client at a time on its own thread: reads the request's head, sends the fixed answer,
 * then passes data both ways. The destination that the client asks for is kept in `request` but
 * not followed.
 */
#pragma once

#include <atomic>
#include <string>
#include <thread>

#include "platform/Net.h"

// A proxy that takes CONNECT requests only, one after the other, and leads all of them to one server.
class ConnectProxy {
public:
    explicit ConnectProxy(int serverPort, std::string answer = "HTTP/1.1 200 Connection established")
        : m_serverPort(serverPort), m_answer(std::move(answer)) {
        // Port 0 lets the system choose a free one. Listening before the thread starts makes
        // address() usable right after construction.
        m_listener.listen(0);
        m_worker = std::jthread([this](const std::stop_token& stop) {
            // accept() waits 100 ms at most, so a stop is noticed soon.
            while (!stop.stop_requested())
                if (auto client = m_listener.accept(patience / 10)) serve(*client);
        });
    }
    std::string address() const { return "127.0.0.1:" + std::to_string(m_listener.port()); }
    std::string request;  // the last one

private:
    static constexpr std::chrono::milliseconds patience{1000};

    void serve(platform::TcpStream& client) {
        std::string head;
        while (!head.ends_with("\r\n\r\n"))
            if (client.readSome(head, patience) != platform::NetError::none) return;
        request = head;
        client.writeAll(m_answer + "\r\n\r\n", patience);
        platform::TcpStream server;
        if (server.connect("127.0.0.1", m_serverPort, patience) != platform::NetError::none) return;
        const auto pass = [](platform::TcpStream& from, platform::TcpStream& to) {
            for (std::string data; from.readSome(data, patience) == platform::NetError::none && !data.empty();
                 data.clear())
                to.writeAll(data, patience);
        };
        // Joined on leaving serve(), before `server`, which it uses, is destroyed.
        const std::jthread there([&] { pass(client, server); });
        pass(server, client);
    }

    const int m_serverPort;
    const std::string m_answer;
    platform::TcpListener m_listener;
    // Declared last, so it is destroyed first: it stops and joins while the listener still exists.
    std::jthread m_worker;
};
