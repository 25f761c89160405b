#include "core/src/config/RemoteConnDescriptor.h"

#include <algorithm>
#include <array>

#include "apiext/src/MessageDigest.h"
#include "apiext/src/Text.h"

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

bool CRemoteConnDescriptor::HasDeliveredPassword() const {
    // The SHA-256 digest of the password in resources/console.xml: that file may have been edited.
    static constexpr std::array<unsigned char, 32> delivered{
        0xe0, 0x5c, 0xe9, 0x3a, 0xcb, 0xd8, 0x63, 0x84, 0x65, 0x09, 0xe3, 0xc6, 0x20, 0x87, 0x3a, 0x4e,
        0x16, 0x35, 0x2a, 0x9b, 0xf3, 0x5e, 0xca, 0xc2, 0xbf, 0x6f, 0x4f, 0xc2, 0x2c, 0x84, 0x11, 0x3a};
    return std::ranges::any_of(m_users, [](const auto& user) {
        const std::string password = cordelapi::text::utf8(user.getPassword());
        if (password.empty()) return false;
        cordelapi::hash::CSHA sha256(1);
        sha256.AddData(reinterpret_cast<const unsigned char*>(password.data()), int(password.size()));
        std::array<unsigned char, 32> digest;
        sha256.FinalDigest(digest.data());
        return digest == delivered;
    });
}
