#include "core/src/logging/SMTPConnector.h"

#include <algorithm>
#include <charconv>

#include "apiext/src/Base64Coder.h"
#include "apiext/src/Text.h"
#include "core/src/logging/EMailMessage.h"
#include "core/src/vocabulary/EventWords.h"
#include "platform/Log.h"
#include "platform/Time.h"

using platform::NetError;

namespace {

const platform::Logger logger("Quillmark.SMTPConnector");

constexpr std::chrono::seconds timeout{15};
constexpr size_t longestResponse = 65536;
constexpr size_t longestLine = 900;
constexpr size_t longestSubject = 200;  // the text has it whole

int DecodeResponse(std::string_view response) {
    int code = -1;
    if (response.size() >= 3) std::from_chars(response.data(), response.data() + 3, code);
    return code;
}

bool IsLoginSupportedByServer(const std::string& response) {
    for (wxString rest = cordelapi::text::fromBytes(response).Upper(); !rest.empty();
         rest = rest.AfterFirst('\n')) {
        const wxString line = rest.BeforeFirst('\n');
        if (line.Contains("AUTH") && line.Contains("LOGIN")) return true;
    }
    return false;
}

// For headers and commands, where a line break would begin the next one.
std::string Line(const wxString& text) {
    return platform::oneLine(cordelapi::text::utf8(text));
}

// Lines end with CR LF and are no longer than servers take, and none can be taken for the end of the mail.
std::string Body(const std::string& text) {
    std::string body;
    size_t length = 0;  // of the present line
    const auto endLine = [&] {
        body += "\r\n";
        length = 0;
    };
    for (size_t i = 0; i < text.size(); ++i) {
        const char octet = text[i];
        if (octet == '\r' && i + 1 < text.size() && text[i + 1] == '\n') continue;
        if (octet == '\r' || octet == '\n') {
            endLine();
            continue;
        }
        const bool insideCharacter = (octet & 0xC0) == 0x80;
        if (length >= longestLine && !insideCharacter) endLine();
        if (length == 0 && octet == '.') body += '.';
        body += octet;
        ++length;
    }
    return body;
}

}

bool SMTPConnector::SendEmail(const EMailMessage& message) {
    if (!Connect()) {
        logger.error("the mail server ", cordelapi::text::utf8(m_account.GetServer()), " can't be reached");
        return false;
    }
    const auto failed = [this](const char* step) {
        logger.error("the mail server refuses a mail at ", step, ", result ", int(m_result));
        return false;
    };
    if (!SendHello()) return failed("HELO");
    if (Command("MAIL FROM: <" + Line(m_account.GetSenderMail()) + ">") != 250) return failed("MAIL FROM");
    const int answer = Command("RCPT TO:<" + Line(message.GetRecipientMail()) + ">");
    if (answer == 550) m_result = NoSuchRecipient;
    if (answer != 250) return failed("RCPT TO");
    if (Command("DATA") != 354) return failed("DATA");
    if (!SendMessage(FormatMessage(message)) || DecodeResponse(ReadResponse()) != 250)
        return failed("the text");
    Command("QUIT");  // the mail has arrived, whatever the answer
    return true;
}

bool SMTPConnector::Connect() {
    m_received.clear();
    if (m_stream.connect(cordelapi::text::utf8(m_account.GetServer()), m_account.GetPort(), timeout) !=
        NetError::none) {
        m_result = NoConnection;
        return false;
    }
    const std::string greeting = ReadResponse();
    m_result = greeting.empty() ? NoConnection : DecodeResponse(greeting) == 220 ? Done : NoMailServer;
    return m_result == Done;
}

bool SMTPConnector::SendHello() {
    if (!m_account.IsAuthentication()) return Command("HELO localhost") == 250;
    if (!SendMessage("EHLO localhost\r\n")) return false;
    const std::string response = ReadResponse();
    if (DecodeResponse(response) != 250) return false;
    if (IsLoginSupportedByServer(response)) return PerformAuthentication();
    logger.error("Plaintext Authentication not supported");
    m_result = NoLogin;
    return false;
}

// A server that refuses a step doesn't get to see the next one.
bool SMTPConnector::PerformAuthentication() {
    using cordelapi::core::Base64Coder;
    const auto encoded = [](const wxString& text) {
        return cordelapi::text::utf8(Base64Coder::encodeBase64Str(text));
    };
    if (Command("AUTH LOGIN") != 334 || Command(encoded(m_account.GetUser())) != 334) return false;
    const int answer = Command(encoded(m_account.GetPasswd()));
    if (answer == 535) m_result = WrongPassword;
    return answer == 235;
}

int SMTPConnector::Command(const std::string& line) {
    return SendMessage(line + "\r\n") ? DecodeResponse(ReadResponse()) : -1;
}

// Not logged: it may be the password.
bool SMTPConnector::SendMessage(const std::string& text) {
    const NetError error = m_stream.writeAll(text, timeout);
    m_result = error == NetError::none            ? Done
               : error == NetError::timeout       ? TimedOut
               : error == NetError::invalidSocket ? NotConnected
                                                  : WriteError;
    return m_result == Done;
}

// An answer may have several lines, "250-" and at last "250 ", and arrive in any pieces.
std::string SMTPConnector::ReadResponse() {
    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + timeout;
    for (size_t line = 0;;) {
        const size_t lineEnd = m_received.find('\n', line);
        if (lineEnd != std::string::npos) {
            const bool isLast = lineEnd < line + 4 || m_received[line + 3] != '-';
            line = lineEnd + 1;
            if (!isLast) continue;
            const std::string response = m_received.substr(0, line);
            m_received.erase(0, line);
            logger.info("SMTP-Server: ", response);
            m_result = Done;
            return response;
        }
        const size_t before = m_received.size();
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
        const NetError error = left.count() > 0 ? m_stream.readSome(m_received, left) : NetError::timeout;
        if (error != NetError::none || m_received.size() == before || before > longestResponse) {
            m_result = error == NetError::timeout         ? TimedOut
                       : error == NetError::invalidSocket ? NotConnected
                                                          : ReadError;
            return {};
        }
    }
}

std::string SMTPConnector::FormatMessage(const EMailMessage& message) const {
    return "To: \"" + Line(message.GetRecipientName()) + "\" <" + Line(message.GetRecipientMail()) +
           ">\r\nFrom: \"" + Line(m_account.GetSenderName()) + "\" <" + Line(m_account.GetSenderMail()) +
           ">\r\nDate:" + event::LocalTime("%a, %d %b %Y %H:%M:%S") +
           "\r\nSubject:" + Line(message.GetSubject().Left(longestSubject)) + "\r\n\r\n" +
           Body(cordelapi::text::utf8(message.GetMessage())) + "\r\n.\r\n";
}
