#include "core/src/console/TCPConnectionHandler.h"

#include <algorithm>
#include <mutex>

#include "apiext/src/Text.h"
#include "platform/Log.h"

using platform::NetError;

namespace {

const platform::Logger logger("Quillmark.TCPConnectionHandler");

constexpr size_t longestLine = 1024;
constexpr std::chrono::milliseconds untilNextLook{100};  // whether the server is stopping
constexpr std::chrono::seconds patience{10};             // with a client that doesn't read its replies
constexpr std::chrono::minutes untilLogon{2};            // and with one that isn't logged on

// One password at a time for all connections together, and a pause after a wrong one: else they are guessed.
std::timed_mutex logon;
constexpr std::chrono::seconds pauseAfterWrongPassword{1};

// ISO-8859-1, with '?' for what it lacks.
std::string BytesOf(const wxString& text) {
    std::string bytes;
    bytes.reserve(text.length());
    for (const wxUniChar c : cordelapi::text::readable(text))
        bytes += c.GetValue() <= 0xFF ? char(c.GetValue()) : '?';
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
    auto lastLoggedOn = std::chrono::steady_clock::now();
    while (ExecuteLines(received, closing)) {
        const auto now = std::chrono::steady_clock::now();
        if (m_loggedOn) lastLoggedOn = now;
        if (now - lastLoggedOn > untilLogon) return;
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
        const wxString line = Decode(std::string_view(received).substr(0, end));
        received.erase(0, end + 2);
        if (!Send(Execute(line, closing)) || m_processor.GetState() == CmdProcessor::Ended) return false;
    }
    return false;
}

wxString TCPConnectionHandler::Execute(const wxString& line, const std::stop_token& closing) {
    const bool mayLogOn = m_processor.GetState() == CmdProcessor::PasswordAwaited;
    std::unique_lock alone(logon, std::defer_lock);
    while (mayLogOn && !alone.try_lock_for(untilNextLook))
        if (closing.stop_requested()) return {};
    const wxString reply = m_processor.executeCommand(line);
    m_loggedOn = m_processor.GetState() == CmdProcessor::LoggedOn;
    if (mayLogOn && m_processor.GetState() == CmdProcessor::LoggedOff)
        for (int i = 0; i < pauseAfterWrongPassword / untilNextLook && !closing.stop_requested(); ++i)
            std::this_thread::sleep_for(untilNextLook);
    return reply;
}

// Clients write ISO-8859-1 and terminals UTF-8. They are answered as they have last written.
wxString TCPConnectionHandler::Decode(std::string_view line) {
    if (std::ranges::all_of(line, [](char c) { return static_cast<unsigned char>(c) < 0x80; }))
        return cordelapi::text::fromLatin1(line);
    const wxString text = cordelapi::text::fromUtf8(line);
    m_speaksUtf8 = !text.empty();
    return m_speaksUtf8 ? text : cordelapi::text::fromLatin1(line);
}

// Commands of a client that has gone already are still executed; one that doesn't read ends here.
bool TCPConnectionHandler::Send(const wxString& text) {
    const std::string bytes = m_speaksUtf8 ? cordelapi::text::utf8(text) : BytesOf(text);
    return m_stream.writeAll(bytes + "\r\n", patience) != NetError::timeout;
}
