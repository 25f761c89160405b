#pragma once

#include <string>

#include "core/src/config/EmailAccountDescriptor.h"
#include "platform/Net.h"

class EMailMessage;

// Sends a mail to the server of an account. Each wait ends after 15 seconds.
class SMTPConnector {
public:
    enum Result {
        None = 0,
        Done = 1,
        NoMailServer = 2,  // it greets otherwise
        NotConnected = 3,
        NoSuchRecipient = 4,
        NoLogin = 5,  // it doesn't offer AUTH LOGIN
        WrongPassword = 6,
        NoConnection = 10,
        ReadError = 20,
        WriteError = 21,
        TimedOut = 22,
    };

    explicit SMTPConnector(const CEmailAccountDescriptor& account) : m_account(account) {}

    bool SendEmail(const EMailMessage& message);
    int GetResult() const { return m_result; }  // of the last step

private:
    bool Connect();
    bool SendHello();
    bool PerformAuthentication();
    int Command(const std::string& line);  // the code of the answer, -1 without one
    bool SendMessage(const std::string& text);
    std::string ReadResponse();  // empty: see the result
    std::string FormatMessage(const EMailMessage& message) const;

    const CEmailAccountDescriptor m_account;
    platform::TcpStream m_stream;
    std::string m_received;  // and not yet read as an answer
    Result m_result = None;
};
