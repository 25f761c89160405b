/*
 * Encrypts and decrypts messages with certificates of the certificate store. GetCryptCerts fills
 * m_certs, from which EncryptMessage takes its recipients and DecryptMessage the counterparts of a
 * message's recipients, so it has to run first. The message is kept plain in m_message and
 * encrypted in m_encrypted, and holdEncrypted reads the recipients whenever a new encrypted one
 * arrives.
 */
#include "apiext/src/CryptProvider.h"

#include <algorithm>

#include "apiext/src/FlatApi.h"

namespace cordelapi::core {

// Reads both stores, but only for an empty store name; any other returns 0 without loading. What
// is found is added to the certificates already held.
int CCryptProvider::GetCryptCerts(const wxString& store) {
    int result = 0;
    if (!store.empty()) return result;
    for (const char* name : {"MY", "ADDRESSBOOK"}) {
        for (int i = 0, count = callOr(0, api().CertStore_GetCertNum, name); i < count; ++i) {
            platform::Bytes buffer(cordelapi_room::certificate);
            unsigned char* der = buffer.data();
            uint32_t length = 0;
            result = callOr(-1, api().CertStore_GetCert, name, i, &der, &length);
            // The buffer has a fixed size, so only the reported length may be passed on.
            if (result == 0) m_certs.emplace_back(std::span(buffer).first(length), CCertRaw::CERT, false, "");
        }
    }
    return result;
}

// The pointer leads into the list and is no longer valid once the list grows or is cleared.
const CCertRaw* CCryptProvider::at(const std::vector<CCertRaw>& list, int index) {
    return index >= 0 && size_t(index) < list.size() ? &list[size_t(index)] : nullptr;
}

const CCertRaw* CCryptProvider::find(const std::vector<CCertRaw>& list, const wxString& serialNumber) {
    const auto found = std::find_if(list.begin(), list.end(), [&](const CCertRaw& certificate) {
        return certificate.getSerialNum().IsSameAs(serialNumber, false);
    });
    return found == list.end() ? nullptr : &*found;
}

// An empty message is refused and leaves everything as it was.
int CCryptProvider::setMessage(platform::ByteView message) {
    if (message.empty()) return -1;
    m_message.assign(message.begin(), message.end());
    m_encrypted.clear();
    return 0;
}

int CCryptProvider::setEncryptedMessage(platform::ByteView message) {
    if (message.empty()) return -1;
    m_message.clear();
    holdEncrypted(message);
    return 0;
}

// Leaves m_message alone, so after EncryptMessage both forms are held; setEncryptedMessage clears
// the plain one itself.
void CCryptProvider::holdEncrypted(platform::ByteView message) {
    m_encrypted.assign(message.begin(), message.end());
    m_recipients.clear();
    const auto length = uint32_t(m_encrypted.size());
    for (int i = 0, count = callOr(0, api().PKCS7_GetCipherCertNum, m_encrypted.data(), length); i < count;
         ++i) {
        // An entry is part of the message, so a buffer of the message's size has room for it.
        platform::Bytes buffer(std::max(cordelapi_room::recipient, m_encrypted.size()));
        unsigned char* entry = buffer.data();
        uint32_t entryLength = 0;
        if (callOr(-1, api().PKCS7_GetCipherCert, m_encrypted.data(), length, i, &entry, &entryLength) == 0) {
            m_recipients.emplace_back(std::span(buffer).first(entryLength), CCertRaw::CIPHER, false, "");
        }
    }
}

int CCryptProvider::EncryptMessage(std::span<const int> recipients) {
    std::vector<unsigned char*> certificates;
    std::vector<uint32_t> lengths;
    size_t longest = 0;
    for (const int index : recipients) {
        const CCertRaw* certificate = getCert(index);
        // One unknown index stops everything before any encryption, and the held messages stay
        // unchanged.
        if (!certificate) return NO_RECIPIENT;
        certificates.push_back(const_cast<unsigned char*>(certificate->getCertblob()));
        lengths.push_back(uint32_t(certificate->getCertsize()));
        longest = std::max(longest, certificate->der().size());
    }
    if (certificates.empty()) return NO_RECIPIENT;
    if (m_message.empty()) return NO_MESSAGE;
    // Room for the message plus, for each recipient, the longest certificate and a fixed
    // surcharge. With two recipients of 800 and 1000 bytes, 1000 is counted twice.
    platform::Bytes output(certificates.size() * (longest + cordelapi_room::encryptionOverheadMulti) +
                           m_message.size());
    uint32_t length = 0;
    const int result = callOr(-1, api().CertStore_EncryptMsgMulti, certificates.data(), lengths.data(),
                              int(certificates.size()), m_message.data(), uint32_t(m_message.size()),
                              output.data(), &length);
    if (result == 0) holdEncrypted(std::span(output).first(length));
    return result;
}

int CCryptProvider::DecryptMessage() {
    // Remains the result if none of the recipients has a matching certificate here.
    int result = NO_KEY;
    for (const CCertRaw& recipient : m_recipients) {
        const CCertRaw* certificate = getCert(recipient.getSerialNum());
        // Serial numbers are unique only within one issuer, so the issuer has to match too.
        if (!certificate || !certificate->getIssuer().IsSameAs(recipient.getIssuer(), false)) continue;
        platform::Bytes output(m_encrypted.size());
        uint32_t length = 0;
        result = callOr(-1, api().CertStore_DecryptMsg, m_encrypted.data(), uint32_t(m_encrypted.size()),
                        output.data(), &length);
        // A failure moves on to the next recipient. Success stores the plain text through
        // setMessage, which drops the encrypted form, so the loop must end here.
        if (result == 0) {
            setMessage(std::span(output).first(length));
            break;
        }
    }
    return result;
}

}
