#pragma once

#include <vector>

#include "apiext/src/Setting.h"

namespace Quillmark::Configuration {

// An account of the remote console.
class RemoteConnUser {
public:
    RemoteConnUser() = default;
    RemoteConnUser(const wxString& name, const wxString& password)
        : m_getName(name), m_getPassword(password) {}

    CONFIG_SETTING(wxString, getName, setName);
    CONFIG_SETTING(wxString, getPassword, setPassword);
};

}

// Settings of the remote console.
class CRemoteConnDescriptor {
public:
    std::vector<Quillmark::Configuration::RemoteConnUser>& GetUsers() { return m_users; }
    const std::vector<Quillmark::Configuration::RemoteConnUser>& GetUsers() const { return m_users; }
    // Leaves out an account whose name and password are there already, whatever their case.
    void AddUser(const Quillmark::Configuration::RemoteConnUser& user);
    void SetUsers(const std::vector<Quillmark::Configuration::RemoteConnUser>& users);

    // Everybody knows it, so it opens the console to everybody.
    bool HasDeliveredPassword() const;

    CONFIG_SETTING(int, GetPort, SetPortA, 7880);
    CONFIG_SETTING(bool, IsActivated, SetActivated, false);
    CONFIG_SETTING(int, GetEvtThreshold, SetEvtThreshold, 0);  // lowest severity in the console's event list
    CONFIG_SETTING(bool, IsRcEventsActivated, SetShowRcEvents, false);
    CONFIG_SETTING(int, GetInterfaceType, SetInterfaceType, 0);  // 1: extended command set

private:
    std::vector<Quillmark::Configuration::RemoteConnUser> m_users;
};
