#pragma once

#include <wx/string.h>

#include <span>
#include <vector>

#include "apiext/src/CertRaw.h"
#include "platform/Bytes.h"

namespace cordelapi::core {

// Encrypts messages for certificates of the stores "MY" and "ADDRESSBOOK", and decrypts them with a key of
// "MY". Holds one message, plain or encrypted. Results are 0 or an error code.
class CCryptProvider {
public:
    enum Error : int { NO_RECIPIENT = -200, NO_MESSAGE = -201, NO_KEY = -204 };

    CCryptProvider() { GetCryptCerts(""); }

    int GetCryptCerts(const wxString& store);  // only the empty name loads: it adds both stores
    int getCertNum() const { return int(m_certs.size()); }
    const CCertRaw* getCert(int index) const { return at(m_certs, index); }
    const CCertRaw* getCert(const wxString& serialNumber) const { return find(m_certs, serialNumber); }

    // Whom the encrypted message is for.
    int getCipherCertNum() const { return int(m_recipients.size()); }
    const CCertRaw* getCipherCert(int index) const { return at(m_recipients, index); }
    const CCertRaw* getCipherCert(const wxString& serialNumber) const {
        return find(m_recipients, serialNumber);
    }

    int setMessage(platform::ByteView message);
    const platform::Bytes& getMessage() const { return m_message; }
    int setEncryptedMessage(platform::ByteView message);
    const platform::Bytes& getEncryptedMessage() const { return m_encrypted; }

    // The plain message stays, so that it can be encrypted for others too.
    int EncryptMessage(int recipient) { return EncryptMessage(std::span(&recipient, 1)); }
    int EncryptMessage(std::span<const int> recipients);
    int DecryptMessage();

private:
    void holdEncrypted(platform::ByteView message);
    static const CCertRaw* at(const std::vector<CCertRaw>& list, int index);
    static const CCertRaw* find(const std::vector<CCertRaw>& list, const wxString& serialNumber);

    std::vector<CCertRaw> m_certs;
    std::vector<CCertRaw> m_recipients;
    platform::Bytes m_message;
    platform::Bytes m_encrypted;
};

}
