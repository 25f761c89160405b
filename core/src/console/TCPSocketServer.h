#pragma once

#include <list>

#include "core/src/console/TCPConnectionHandler.h"
#include "core/src/core/IRemoteConnector.h"
#include "platform/Net.h"
#include "platform/Worker.h"

// The remote console on its port. One thread accepts connections and is the only one that knows them; each of
// them has a thread of its own.
class TCPSocketServer : public IRemoteConnector, platform::Worker {
public:
    ~TCPSocketServer() override { Stop(); }

    void Initialize(QuillmarkCore* core) override;
    bool Start() override;
    // Returns when all connections have ended. Not for their own threads.
    bool Stop() override;
    int GetStatus() override { return m_status; }

private:
    void run() override;
    bool MakeRoom();  // for one more connection

    QuillmarkCore* m_core = nullptr;
    int m_port = 0;
    std::atomic<int> m_status = New;
    platform::TcpListener m_listener;
    std::list<TCPConnectionHandler> m_connections;
};
