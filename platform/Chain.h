#pragma once
// The state of a certificate's chain, built from the stores "CA" and "ROOT".

#include <optional>
#include <vector>

#include "platform/Bytes.h"
#include "platform/Time.h"

namespace platform {

enum ChainStatus : unsigned {
    chainNotTimeValid = 0x1,
    chainRevoked = 0x4,
    chainBadSignature = 0x8,
    chainUntrustedRoot = 0x20,
    chainRevocationUnknown = 0x40,  // no usable revocation list for some certificate below the root
    chainCyclic = 0x80,
    chainPartial = 0x10000,  // an issuer is in no store
};

// Status bits at a time, 0 if all is well. A revocation list, given or from the stores, counts only if its
// signature verifies; revoked means revoked at that time or before. Nothing if the certificate cannot be
// read.
std::optional<unsigned> chainStatus(ByteView cert, FileTime when, const std::vector<Bytes>& crls = {});

}
