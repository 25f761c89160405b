#include "core/src/remoteconn/TCPConnectionHandler.h"

#include "apiext/src/Text.h"
#include "platform/Log.h"

using platform::NetError;

namespace {

const platform::Logger logger("Quillmark.TCPConnectionHandler");

constexpr size_t longestLine = 1024;
constexpr std::chrono::milliseconds untilNextLook{100};  // whether the server is stopping
constexpr std::chrono::seconds patience{10};             // with a client that doesn't read its replies

// ISO-8859-1, with '?' for what it lacks.
std::string BytesOf(const wxString& text) {
    std::string bytes;
    bytes.reserve(text.length());
    for (const wxUniChar c : text) bytes += c.GetValue() <= 0xFF ? char(c.GetValue()) : '?';
    return bytes;
}

}

TCPConnectionHandler::TCPConnectionHandler(QuillmarkCore& core, platform::TcpStream stream)
    : m_stream(std::move(stream)),
      m_processor(core),
      m_thread([this](const std::stop_token& closing) { Run(closing); }) {}

void TCPConnectionHandler::Run(const std::stop_token& closing) {
    try {
        Talk(closing);
    } catch (const std::exception& error) {  // such as no memory
        logger.error("a connection was given up: ", error.what());
    }
    m_stream.close();
    m_ended = true;
}

void TCPConnectionHandler::Talk(const std::stop_token& closing) {
    if (!Send(m_processor.GetWelcomeText(cordelapi::text::fromLatin1(m_stream.peer())))) return;
    std::string received;
    while (ExecuteLines(received, closing)) {
        const size_t before = received.size();
        const NetError error = m_stream.readSome(received, untilNextLook);
        if (error != NetError::timeout && received.size() == before) return;
    }
}

// False when the connection is to end.
bool TCPConnectionHandler::ExecuteLines(std::string& received, const std::stop_token& closing) {
    while (!closing.stop_requested()) {
        const size_t end = received.find("\r\n");
        if (std::min(end, received.size()) > longestLine) {
            logger.warn("a client of the remote console sends no lines, and is disconnected: ",
                        m_stream.peer());
            return false;
        }
        if (end == received.npos) return true;
        const wxString line = cordelapi::text::fromLatin1(std::string_view(received).substr(0, end));
        received.erase(0, end + 2);
        if (!Send(m_processor.executeCommand(line)) || m_processor.GetState() == CmdProcessor::Ended)
            return false;
    }
    return false;
}

// Commands of a client that has gone already are still executed; one that doesn't read ends here.
bool TCPConnectionHandler::Send(const wxString& text) {
    return m_stream.writeAll(BytesOf(text) + "\r\n", patience) != NetError::timeout;
}
