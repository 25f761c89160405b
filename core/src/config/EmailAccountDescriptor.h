#pragma once

#include "apiext/src/Setting.h"

// The mail account through which events are sent.
class CEmailAccountDescriptor {
public:
    // A user with a password logs in; SetAuthentication overrules that until one of them changes again.
    wxString GetUser() const { return m_user; }
    void SetUser(const wxString& user);
    wxString GetPasswd() const { return m_passwd; }
    void SetPasswd(const wxString& password);

    CONFIG_SETTING(wxString, GetSenderName, SetSenderName);
    CONFIG_SETTING(wxString, GetSenderMail, SetSenderMail);
    CONFIG_SETTING(wxString, GetRecipient, SetRecipient);
    CONFIG_SETTING(wxString, GetReplyto, SetReplyto);
    CONFIG_SETTING(wxString, GetServer, SetServer);
    CONFIG_SETTING(int, GetPort, SetServerPort, 25);
    CONFIG_SETTING(bool, IsAuthentication, SetAuthentication, false);

private:
    wxString m_user, m_passwd;
};
