#pragma once

#include <atomic>
#include <string>
#include <thread>

#include "core/src/console/CmdProcessor.h"
#include "platform/Net.h"

// One connection to the remote console: turns what arrives into lines and sends the replies. Its end waits
// for the command that is being executed.
class TCPConnectionHandler {
public:
    TCPConnectionHandler(QuillmarkCore& core, platform::TcpStream stream);

    void AskToEnd() { m_thread.request_stop(); }
    bool HasEnded() const { return m_ended; }
    bool IsLoggedOn() const { return m_loggedOn; }

private:
    void Run(const std::stop_token& closing);
    void Talk(const std::stop_token& closing);
    bool ExecuteLines(std::string& received, const std::stop_token& closing);
    wxString Execute(const wxString& line, const std::stop_token& closing);
    wxString Decode(std::string_view line);
    bool Send(const wxString& text);

    platform::TcpStream m_stream;
    CmdProcessor m_processor;
    bool m_speaksUtf8 = false;
    std::atomic<bool> m_ended = false, m_loggedOn = false;
    std::jthread m_thread;  // the last member, since it uses the others
};
