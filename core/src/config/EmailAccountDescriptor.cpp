#include "core/src/config/EmailAccountDescriptor.h"

void CEmailAccountDescriptor::SetUser(const wxString& user) {
    m_user = user;
    SetAuthentication(!m_user.empty() && !m_passwd.empty());
}

void CEmailAccountDescriptor::SetPasswd(const wxString& password) {
    m_passwd = password;
    SetAuthentication(!m_user.empty() && !m_passwd.empty());
}
