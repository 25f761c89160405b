#pragma once
// Keys that lie in files. For the files of this folder only.

#include <string>

#include "platform/Ssl.h"

namespace platform {

// The private key of a PEM text that belongs to the certificate. Asks for the PINs of encrypted ones.
std::shared_ptr<PrivateKey> unlockKey(ByteView pem, const X509* cert, std::string label);

std::shared_ptr<PrivateKey> softwareKey(ssl::Key key);

void allowOldCiphers();  // before an encrypted key is opened

// OpenSSL's view of such a key, which lives as long as the key itself.
std::shared_ptr<EVP_PKEY> rawKey(const std::shared_ptr<PrivateKey>&);

}
