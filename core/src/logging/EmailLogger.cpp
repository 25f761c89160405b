/*
 * Turns each queued event into one mail. Initialize keeps the core and the instance's name, and
 * starts the queue's thread only for a complete account; without that thread LogEvent of the base
 * class drops events at once. Write runs on that thread and asks the configuration for the account
 * again with each mail.
 */
#include "core/src/logging/EmailLogger.h"

#include "core/src/config/Configuration.h"
#include "core/src/logging/EMailMessage.h"
#include "core/src/logging/SMTPConnector.h"
#include "core/src/vocabulary/ApplicationContext.h"
#include "core/src/vocabulary/EventWords.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "platform/Log.h"

using Quillmark::Configuration::CConfiguration;

namespace {
const platform::Logger logger("Quillmark.CEmailLogger");
}

void CEmailLogger::Initialize(IEngineHost* core) {
    m_core = core;
    m_name = core->GetAppContext()->GetInstanceId();
    if (m_name.empty()) m_name = "QM";
    const auto config = core->GetConfig();
    if (!config) return;
    const CEmailAccountDescriptor& account = *config->GetEmailAccount();
    // A warning is due only where mail was plainly wanted: a server is named, or mail is the
    // chosen logger type.
    if (!account.GetServer().empty() && !account.GetRecipient().empty() && !account.GetReplyto().empty())
        Open();
    else if (!account.GetServer().empty() || config->GetLoggerTypeId() == CConfiguration::EMAIL)
        logger.warn("events are not mailed: the account lacks its server, recipient or reply-to address");
}

bool CEmailLogger::Write(const Entry& entry) {
    const wxString severity =
        entry.severity == event::Info ? "INFORMATION" : event::SeverityWord(entry.severity);
    const wxString text = "Event: " + event::LocalTime("%d.%m.%Y %H:%M:%S", entry.time) + " [" + severity +
                          "] [" + event::ModuleWord(entry.module) + "]\nFile: " + event::OneLine(entry.file) +
                          "\nMessage: " + event::OneLine(entry.message) + "\n";
    const auto config = m_core->GetConfig();
    const CEmailAccountDescriptor& account = *config->GetEmailAccount();
    EMailMessage mail;
    mail.SetRecipientMail(account.GetRecipient());
    mail.SetSubject(m_name + ": " + entry.message);
    mail.SetMessage(text);
    // The queue has let go of the event before this call, so false doesn't bring it back; while
    // closing, false also ends the thread.
    return SMTPConnector(account).SendEmail(mail);
}
