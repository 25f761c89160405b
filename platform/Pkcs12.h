#pragma once
// Keys that come as one file with their certificate and a password (PKCS#12), as trust centres hand them out.

#include <string>

#include "platform/Certificates.h"
#include "platform/Files.h"

namespace platform {

struct Pkcs12 {
    enum How {
        opened,
        unreadable,  // or no such file at all
        locked       // with another password, or it holds no key
    } how = unreadable;
    Signer signer = {};  // without a certificate if the file has none for its key
};

// The password is UTF-8. Takes a while: files are made slow to guess.
Pkcs12 openPkcs12(const Path& file, const std::string& password);

}
