#pragma once

#include "crypto/CertRecord.h"
#include "platform/Certificates.h"

#include <optional>
#include <string_view>

namespace CordelCrypto {

// Finds certificates, and opens their keys for signing.
class CCertHandler {
public:
    static std::optional<CCertRecord> GetEntry(std::string_view store, int position);
    static std::optional<CCertRecord> GetEntry(platform::ByteView certificate);
    // Of the first signer of a message: his own certificate from the message; one above it from the stores,
    // with 0 for his issuer. A level above the chain gives its last certificate.
    static std::optional<CCertRecord> GetCertFromPKCS7(platform::ByteView message);
    static std::optional<CCertRecord> GetCertFromPKCS7Chain(platform::ByteView message, int level);
    static int GetNumEntries(std::string_view store);  // -2: no such store
    // Position in "MY" by the SHA-1 that CCertInfo::getFingerprint gives; -1 when there is none.
    static int GetIndexByFingerprint(std::string_view fingerprint);

    // Signs with the entry of "MY". Without the key it is good for lengths, and nobody is asked for a PIN.
    static platform::Signer GetSigner(int position, bool openKey = true);

    // A sign session: the key is unlocked, asking for its PIN if it has one, and signs with its certificate
    // for all that follow, also when their file is replaced or removed. With `test` it makes a signature at
    // once. Null if the key cannot be used.
    static unsigned long* GetEntryPINHandle(std::string_view store, int position, bool test,
                                            int hashAlgorithm);
    static bool ReleaseHandle(unsigned long* session);  // false for anything but an open session
};

}
