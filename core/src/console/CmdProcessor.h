#pragma once

#include <wx/string.h>

#include "core/src/console/CmdProcessorLogger.h"

class QuillmarkCore;
namespace cordelapi::core {
class CCertRaw;
}

// Interprets the commands of one connection to the remote console. It holds what belongs to this connection
// only: who is logged on, and the events since it was opened.
class CmdProcessor {
public:
    enum State { Connected = 0, LoggedOff = 1, PasswordAwaited = 2, LoggedOn = 3, Ended = 4 };

    explicit CmdProcessor(QuillmarkCore& core);
    ~CmdProcessor();
    CmdProcessor(const CmdProcessor&) = delete;
    CmdProcessor& operator=(const CmdProcessor&) = delete;

    wxString GetWelcomeText(const wxString& peer);
    // Takes a line without its end, and answers with the reply.
    wxString executeCommand(const wxString& line);
    State GetState() const { return m_state; }

private:
    // The numbers that clients see.
    enum Code {
        Success = 100,
        Warning = 101,
        Error = 200,
        PermissionDenied = 202,
        Unrecognized = 300,
        SyntaxWrong = 301,
        LifecycleError = 302,
        InternalError = 500,
        NoCertificates = 501,
        NoEnqueuing = 502,
    };
    struct Reply {
        int code = Error;
        wxString text;
    };
    static constexpr const char* running = "QUILLMARK IS CURRENTLY RUNNING, UNABLE TO SELECT CERTIFICATE";
    static constexpr const char* noCertificate = "NO CERTIFICATE SELECTED";
    struct Command;
    static const Command commands[];

    static const Command* ParseCommand(const wxString& line);
    static wxString GetArgument(const wxString& line, size_t number);
    static wxString FormatReply(const Reply& reply);
    Reply Execute(const Command& command, const wxString& line);

    Reply HandleLogon(const wxString& line);
    Reply HandlePasswd(const wxString& line);
    Reply HandleLogoff(const wxString& line);
    Reply HandleWhoami(const wxString& line);
    Reply HandleQuit(const wxString& line);
    Reply HandleHelp(const wxString& line);
    Reply HandleVersion(const wxString& line);
    Reply HandleStatus(const wxString& line);
    Reply HandleAppMode(const wxString& line);
    Reply HandleEventCount(const wxString& line);
    Reply HandleEventLog(const wxString& line);
    Reply HandleSign(const wxString& line);
    Reply HandleTestSession(const wxString& line);
    bool CheckUser(const wxString& name, const wxString& password);

    Reply HandleStart(const wxString& line);
    Reply HandleAutostart(const wxString& line);
    Reply HandleStartTs(const wxString& line);
    Reply HandleStop(const wxString& line);
    Reply HandlePause(const wxString& line);
    Reply HandleResume(const wxString& line);
    Reply StartSession(const wxString& pin, bool timestampOnly);
    Reply ResumeSession();
    bool IsStopped() const;
    void LogRequest(event::Severity severity, unsigned message);

    Reply HandleSignerCert(const wxString& line);
    Reply HandleGetCerts(const wxString& line);
    Reply HandleSelectCert(const wxString& line);
    static Reply ListCertificates(const std::vector<wxString>& lines, const wxString& reasonForNone);
    Reply GetRemoteCerts();
    Reply SelectRemoteCert(const wxString& fingerprint);
    wxString FormatCertificate(const cordelapi::core::CCertRaw& cert) const;
    bool HasCertificate() const;

    QuillmarkCore& m_core;
    CmdProcessorLogger m_events;
    State m_state = Connected;
    wxString m_user;  // named by the last LOGON
};
