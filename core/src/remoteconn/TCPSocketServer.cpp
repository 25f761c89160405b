#include "core/src/remoteconn/TCPSocketServer.h"

#include <cerrno>
#include <cstring>

#include "core/src/config/Configuration.h"
#include "core/src/core/QuillmarkCore.h"
#include "platform/Log.h"

using std::chrono::milliseconds;

namespace {

const platform::Logger logger("Quillmark.TCPSocketServer");

}

void TCPSocketServer::Initialize(QuillmarkCore* core) {
    m_core = core;
    m_port = core->GetConfig()->GetRemoteConnDescriptor()->GetPort();
}

bool TCPSocketServer::Start() {
    if (m_listener.listen(m_port) != platform::NetError::none) {
        logger.error("no remote console: can't listen on port ", m_port, ": ", std::strerror(errno));
        m_status = New;
        return false;
    }
    start();
    m_status = Running;
    return true;
}

bool TCPSocketServer::Stop() {
    m_status = Stopped;
    stop();
    return true;
}

void TCPSocketServer::run() {
    // The pause keeps a machine without free descriptors from being busy with that.
    repeat(milliseconds(10), [this] {
        m_connections.remove_if([](const auto& connection) { return connection.HasEnded(); });
        if (auto stream = m_listener.accept(milliseconds(100)))
            m_connections.emplace_back(*m_core, std::move(*stream));
    });
    m_listener.close();
    for (TCPConnectionHandler& connection : m_connections) connection.AskToEnd();
    m_connections.clear();
}
