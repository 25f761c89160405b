#pragma once

#include <functional>

#include "crypto/OCSPClient.h"

namespace api {

/// Where the answer of a responder goes, with the rooms of cordelapi_room. Nothing is required, and what did
/// not come stays as it is.
struct OcspFindings {
    unsigned char** response;
    uint32_t* responseLength;
    int64_t* revocationTime;
    unsigned char** responderCertificate;
    uint32_t* responderCertificateLength;
};

/// Asks the responder that `makeClient` is for.
int checkOcsp(const std::function<CordelCrypto::COCSPClient()>& makeClient, platform::ByteView certificate,
              platform::ByteView issuer, const OcspFindings& findings);

}
