#include "core/src/config/RemoteConnDescriptor.h"

#include <algorithm>

void CRemoteConnDescriptor::AddUser(const Quillmark::Configuration::RemoteConnUser& user) {
    const bool known = std::any_of(m_users.begin(), m_users.end(), [&](const auto& other) {
        return other.getName().IsSameAs(user.getName(), false) &&
               other.getPassword().IsSameAs(user.getPassword(), false);
    });
    if (!known) m_users.push_back(user);
}

void CRemoteConnDescriptor::SetUsers(const std::vector<Quillmark::Configuration::RemoteConnUser>& users) {
    CRemoteConnDescriptor replaced;
    for (const auto& user : users) replaced.AddUser(user);
    m_users = std::move(replaced.m_users);
}
