#include "core/src/console/CmdProcessor.h"

#include <wx/arrstr.h>

#include <algorithm>
#include <mutex>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/config/Numbers.h"
#include "core/src/core/IBaseView.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/vocabulary/ApplicationContext.h"
#include "core/src/vocabulary/EngineResult.h"
#include "core/src/vocabulary/EventWords.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/TaskDescriptor.h"
#include "platform/Log.h"

using Quillmark::Configuration::LeadingNumber;

namespace {

const platform::Logger logger("Quillmark.CmdProcessor");

// Whoever prepares and starts a session (configuration, certificate, kind) does so alone.
std::mutex preparing;

const char* GetResultName(int code) {
    static constexpr struct {
        int code;
        const char* name;
    } names[] = {{100, "SUCCESS"},
                 {101, "WARNING"},
                 {200, "ERROR"},
                 {201, "AUTHENTICATION-REQUIRED"},
                 {202, "PERMISSION-DENIED"},
                 {300, "UNRECOGNIZED-COMMAND"},
                 {301, "SYNTAX-WRONG"},
                 {302, "LIFECYCLE-ERROR"},
                 {500, "INTERNAL-ERROR"}};
    const auto found = std::ranges::find(names, code, [](const auto& entry) { return entry.code; });
    return found == std::end(names) ? "UNKNOWN" : found->name;
}

const char* StatusName(int status) {
    switch (status) {
        case QuillmarkCore::Running:
            return "RUNNING";
        case QuillmarkCore::Paused:
            return "PAUSED";
        case QuillmarkCore::Stopped:
            return "STOPPED";
        case QuillmarkCore::AppStarted:
            return "INITIALIZED";
        default:
            return "UNKNOWN";
    }
}

}

struct CmdProcessor::Command {
    // Each of them includes those before.
    enum Kind { Open, NeedsLogon, Steers, Prepares };

    const char* word;
    Kind kind;
    Reply (CmdProcessor::*handle)(const wxString& line);  // null: known, but without a function
    const char* help = nullptr;                           // null: HELP leaves it out
};

const CmdProcessor::Command CmdProcessor::commands[] = {
    {"LOGON", Command::Open, &CmdProcessor::HandleLogon,
     "<user> - perform logon as user, send password next"},
    {"PASSWD", Command::Open, &CmdProcessor::HandlePasswd, "<passwd> - send users password to finish logon"},
    {"VERSION", Command::Open, &CmdProcessor::HandleVersion, "- displays the current Quillmark version"},
    {"STATUS", Command::NeedsLogon, &CmdProcessor::HandleStatus, "- displays application stats"},
    {"WHOAMI", Command::Open, &CmdProcessor::HandleWhoami, "- displays login information"},
    {"GETCERTS", Command::NeedsLogon, &CmdProcessor::HandleGetCerts, "- shows all available certificates"},
    {"SELECTCERT", Command::Prepares, &CmdProcessor::HandleSelectCert,
     "<fingerprint sha1> - select a single certificate as signer certificate"},
    {"START", Command::Prepares, &CmdProcessor::HandleStart, "- starts the siging session"},
    {"STOP", Command::Steers, &CmdProcessor::HandleStop, "- stops the signing session"},
    {"PAUSE", Command::Steers, &CmdProcessor::HandlePause, "- interrupts a signing session"},
    {"RESUME", Command::Steers, &CmdProcessor::HandleResume, "- resumes a paused signing session"},
    {"LOGOFF", Command::Open, &CmdProcessor::HandleLogoff, "- log off from quillmark"},
    {"QUIT", Command::Open, &CmdProcessor::HandleQuit, "- terminates the connection"},
    {"HELP", Command::Open, &CmdProcessor::HandleHelp},
    {"GETCONFIG", Command::Open, nullptr},
    {"SETCONFIG", Command::Open, nullptr},
    {"APPMODE", Command::NeedsLogon, &CmdProcessor::HandleAppMode},
    {"EVENTCOUNT", Command::NeedsLogon, &CmdProcessor::HandleEventCount},
    {"EVENTLOG", Command::NeedsLogon, &CmdProcessor::HandleEventLog},
    {"SIGN", Command::NeedsLogon, &CmdProcessor::HandleSign},
    {"TESTSESSION", Command::NeedsLogon, &CmdProcessor::HandleTestSession},
    {"SIGNERCERT", Command::NeedsLogon, &CmdProcessor::HandleSignerCert},
    {"AUTOSTART", Command::Prepares, &CmdProcessor::HandleAutostart},
    {"STARTTS", Command::Prepares, &CmdProcessor::HandleStartTs},
};

CmdProcessor::CmdProcessor(QuillmarkCore& core) : m_core(core) {
    m_events.Initialize(&core);
    core.RegisterEventLogger(&m_events);
}

CmdProcessor::~CmdProcessor() {
    m_core.UnregisterEventLogger(&m_events);
}

wxString CmdProcessor::GetWelcomeText(const wxString& peer) {
    m_core.RemoteConnEstablished(peer);
    const ApplicationContext& context = *m_core.GetAppContext();
    return CMsg::Format(msg::ConsoleWelcome, peer, context.GetApplicationName(), context.GetVersion()) +
           "\r\n";
}

wxString CmdProcessor::executeCommand(const wxString& line) {
    const Command* command = ParseCommand(line);
    // Never the line itself: it may hold a password or a PIN, also in place of the command.
    logger.debug("command: ", command ? command->word : "unknown");
    Reply reply;
    try {
        reply = command ? Execute(*command, line) : Reply{Unrecognized, {}};
    } catch (const std::exception& error) {
        logger.fatal("exception in ", command->word, ": ", error.what());
        reply = {InternalError, {}};
    }
    const wxString text = FormatReply(reply);
    logger.debug("reply: ", cordelapi::text::utf8(text));
    return text;
}

CmdProcessor::Reply CmdProcessor::Execute(const Command& command, const wxString& line) {
    if (command.kind >= Command::NeedsLogon && m_state != LoggedOn)
        return {PermissionDenied, "PERMISSION DENIED, PLEASE LOGON FIRST"};
    if (!command.handle) return {};
    std::unique_lock alone(preparing, std::defer_lock);
    if (command.kind >= Command::Prepares) alone.lock();
    const Reply reply = (this->*command.handle)(line);
    if (command.kind >= Command::Steers && m_core.GetView()) m_core.GetView()->RefreshState();
    return reply;
}

const CmdProcessor::Command* CmdProcessor::ParseCommand(const wxString& line) {
    const wxString word = wxString(line).Trim().BeforeFirst(' ');
    const auto found = std::ranges::find_if(
        commands, [&](const Command& command) { return word.IsSameAs(command.word, false); });
    return found == std::end(commands) ? nullptr : found;
}

// Each single blank separates: two in a row stand around an empty word.
wxString CmdProcessor::GetArgument(const wxString& line, size_t number) {
    const wxArrayString words = wxSplit(line, ' ', '\0');
    return number < words.size() ? words[number] : wxString();
}

wxString CmdProcessor::FormatReply(const Reply& reply) {
    const wxString head = wxString::Format("%d \t %s\r\n", reply.code, GetResultName(reply.code));
    return reply.text.empty() ? head : head + reply.text + "\r\n";
}

CmdProcessor::Reply CmdProcessor::HandleLogon(const wxString& line) {
    const wxString user = GetArgument(line, 1);
    if (user.empty()) return {SyntaxWrong, "NO USERNAME GIVEN"};
    m_user = user;
    m_state = PasswordAwaited;
    return {Success, "WELCOME USER " + user + ", PLEASE SEND YOUR PASSWORD."};
}

CmdProcessor::Reply CmdProcessor::HandlePasswd(const wxString& line) {
    if (m_state != PasswordAwaited) return {LifecycleError, "PLEASE LOGON FIRST"};
    const wxString password = GetArgument(line, 1);
    if (password.empty()) return {SyntaxWrong, "NO VALID PASSWORD GIVEN"};
    if (CheckUser(m_user, password)) {
        m_state = LoggedOn;
        return {Success, "USER " + m_user + " SUCCESSFULLY AUTHENTICATED."};
    }
    m_state = LoggedOff;
    return {PermissionDenied, "USERNAME OR PASSWORD WRONG"};
}

bool CmdProcessor::CheckUser(const wxString& name, const wxString& password) {
    const auto config = m_core.GetConfig();
    const bool known = std::ranges::any_of(
        config->GetRemoteConnDescriptor()->GetUsers(),
        [&](const auto& user) { return user.getName() == name && user.getPassword() == password; });
    known ? m_core.RemoteUserLogonSucceeded(name) : m_core.RemoteUserLogonFailed(name);
    return known;
}

CmdProcessor::Reply CmdProcessor::HandleLogoff(const wxString&) {
    if (m_state != LoggedOn) return {LifecycleError, "PLEASE LOGON FIRST"};
    m_core.RemoteUserLogoff(m_user);
    m_state = LoggedOff;
    return {Success, "USER " + m_user + " SUCCESSFULLY LOGGED OFF."};
}

CmdProcessor::Reply CmdProcessor::HandleWhoami(const wxString&) {
    if (m_state != LoggedOn) return {Warning, "NOT LOGGED ON"};
    return {Success, m_user};
}

CmdProcessor::Reply CmdProcessor::HandleQuit(const wxString&) {
    m_state = Ended;
    return {Success, "SEE YOU LATER"};
}

CmdProcessor::Reply CmdProcessor::HandleHelp(const wxString&) {
    wxString lines;
    for (const Command& command : commands)
        if (command.help) lines += wxString::Format("%s %s\r\n", command.word, command.help);
    return {Success, lines};
}

CmdProcessor::Reply CmdProcessor::HandleVersion(const wxString&) {
    const ApplicationContext& context = *m_core.GetAppContext();
    return {Success, context.GetApplicationName() + " " + context.GetVersion()};
}

CmdProcessor::Reply CmdProcessor::HandleStatus(const wxString&) {
    const int status = m_core.GetStatus();
    const int total = m_core.GetTotalProcessed(), succeeded = m_core.GetSuccesfulProcessed();
    const wxDateTime since = m_core.GetSessionStart();
    return {Success, wxString::Format("STATUS \t %d\r\nSTATUS-MSG \t %s\r\nTOTAL \t %d\r\nSUCCESS \t %d\r\n"
                                      "FAILED \t %d\r\nACTIVE-SINCE \t %s\r\nINSTANCE-NAME \t %s",
                                      status, StatusName(status), total, succeeded, total - succeeded,
                                      since.IsValid() ? since.Format("%Y.%m.%d %H:%M:%S") : wxString(" "),
                                      m_core.GetInstanceName())};
}

CmdProcessor::Reply CmdProcessor::HandleAppMode(const wxString&) {
    return {Success, "ENGINE " + m_core.GetEngineName()};
}

CmdProcessor::Reply CmdProcessor::HandleEventCount(const wxString&) {
    const int first = m_events.GetFirstEventId(), last = m_events.GetLastEventId();
    return {Success, wxString::Format("%d LOG ENTRIES AVAILABLE\r\nFIRST \t %d \r\nLAST \t %d",
                                      last < 0 ? 0 : last - first + 1, first, last)};
}

CmdProcessor::Reply CmdProcessor::HandleEventLog(const wxString& line) {
    const wxString from = GetArgument(line, 1), to = GetArgument(line, 2);
    if (from.empty()) return {SyntaxWrong, "AN INITIAL EVENT ID MUST BE GIVEN"};
    const int lower = LeadingNumber(from), upper = to.empty() ? m_events.GetLastEventId() : LeadingNumber(to);
    if (lower == 0 || upper == 0) return {SyntaxWrong, "LOWER / UPPER BOUND MUST BE NUMERIC VALUES"};

    const std::vector<EventEntry> events = m_events.GetEvents(lower, upper);
    wxString lines;
    for (const EventEntry& entry : events)
        lines += wxString::Format("%d|%d|%d|%s|%s|%s\r\n", entry.id, int(entry.severity), int(entry.module),
                                  event::LocalTime("%Y.%m.%d %H:%M:%S", entry.time),
                                  event::OneLine(entry.file), event::OneLine(entry.message));
    return {Success, wxString::Format("%d LOG ENTRIES\r\n", int(events.size())) + lines + "EVENT-LOG-END"};
}

CmdProcessor::Reply CmdProcessor::HandleSign(const wxString& line) {
    if (m_core.GetStatus() != QuillmarkCore::Running)
        return {LifecycleError, "SIGNATURE SESSION NOT RUNNING"};
    if (!m_core.IsRemoteSigningSupported()) return {NoEnqueuing, "SELECTED ENGINE DOESN'T SUPPORT ENQUEUING"};
    const wxString file = GetArgument(line, 1);
    SignResultDescriptor result;
    if (m_core.RemoteUserSignDocument(m_user, file, &result) == EngineSuccess)
        return {Success, "DOCUMENT " + file + " SUCCESFULLY SIGNED"};
    return {Error, wxString::Format("SIGNING DOCUMENT %s IS FAILED\r\nERRORCODE %d\r\n%s", file,
                                    result.errorCode, result.message)};
}

CmdProcessor::Reply CmdProcessor::HandleTestSession(const wxString&) {
    if (m_core.GetStatus() != QuillmarkCore::Running)
        return {LifecycleError, "SIGNATURE SESSION NOT RUNNING"};
    return {};
}
