#pragma once

#include "apiext/src/Setting.h"

// One mail. Without a name for its recipient the address alone is used.
class EMailMessage {
public:
    EMailMessage() = default;
    EMailMessage(const wxString& recipient, const wxString& subject, const wxString& message)
        : m_GetRecipientName(recipient),
          m_GetRecipientMail(recipient),
          m_GetSubject(subject),
          m_GetMessage(message) {}

    CONFIG_SETTING(wxString, GetRecipientName, SetRecipientName);
    CONFIG_SETTING(wxString, GetRecipientMail, SetRecipientMail);
    CONFIG_SETTING(wxString, GetSubject, SetSubject);
    CONFIG_SETTING(wxString, GetMessage, SetMessage);
};
