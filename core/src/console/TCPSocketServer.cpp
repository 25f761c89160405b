/*
 * Listens on the configured port and gives each accepted stream to a TCPConnectionHandler.
 * Initialize must come before Start, since it supplies the core and the port. The worker's thread
 * then repeats one round: drop ended connections, wait briefly for a caller, make room for him.
 * Once stopped, it closes the listener first and then the connections.
 */
#include "core/src/console/TCPSocketServer.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "core/src/config/Configuration.h"
#include "core/src/core/QuillmarkCore.h"
#include "platform/Log.h"

using std::chrono::milliseconds;

namespace {

const platform::Logger logger("Quillmark.TCPSocketServer");

constexpr size_t mostConnections = 64;  // documents need descriptors, too

}

std::unique_ptr<IRemoteConnector> MakeRemoteConnector() {
    return std::make_unique<TCPSocketServer>();
}

void TCPSocketServer::Initialize(QuillmarkCore* core) {
    m_core = core;
    m_port = core->GetConfig()->GetRemoteConnDescriptor()->GetPort();
}

bool TCPSocketServer::Start() {
    if (m_port < 1 || m_port > 65535) {
        logger.error("no remote console: its <port> must be a number from 1 to 65535");
        m_status = New;
        return false;
    }
    // Done before the thread begins, so a port that can't be had is reported to the caller of
    // Start.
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
        auto stream = m_listener.accept(milliseconds(100));
        if (!stream) return;
        stream->keepAlive();
        if (MakeRoom())
            m_connections.emplace_back(*m_core, std::move(*stream));
        else
            logger.warn("too many operators are logged on, ", stream->peer(), " is turned away");
    });
    m_listener.close();
    // All are asked before clear destroys them: each destructor waits for its thread, so they wind
    // down side by side and not one after the other.
    for (TCPConnectionHandler& connection : m_connections) connection.AskToEnd();
    m_connections.clear();
}

// Who has been connected for longest without logging on gives way.
bool TCPSocketServer::MakeRoom() {
    if (m_connections.size() < mostConnections) return true;
    // New connections go to the back, so the first one not logged on is the oldest of these. If
    // all 64 are logged on, none is found and the newcomer is refused.
    const auto idle = std::ranges::find_if_not(m_connections, &TCPConnectionHandler::IsLoggedOn);
    if (idle == m_connections.end()) return false;
    m_connections.erase(idle);
    return true;
}
