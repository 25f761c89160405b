#pragma once
// Who issued a certificate, and the state of its chain, by the stores "CA" and "ROOT".

#include <initializer_list>
#include <optional>
#include <vector>

#include "platform/Bytes.h"
#include "platform/RevocationList.h"
#include "platform/Time.h"

namespace platform {

struct FoundIssuer {
    Bytes cert;
    bool hasSigned = false;  // its key verifies the certificate's signature
};

// An authority can have several certificates: it was renewed, or others certify it as well. The one is taken
// whose key fits, that may issue it, whose own issuer is known, and that is valid at this time; of several
// such the one that the certificate names, else a root, else the newest: older ones may be revoked. Nothing
// for a self-signed certificate.
std::optional<FoundIssuer> chooseIssuer(ByteView cert, FileTime when, const Authorities& authorities);

// The same from the stores. A self-signed one counts only in "ROOT", since anybody can make one. Certificates
// in `except` don't count, so that a walk through authorities that certify each other ends.
std::optional<FoundIssuer> findIssuer(ByteView cert, FileTime when,
                                      std::initializer_list<const char*> stores = {"ROOT", "CA"},
                                      const std::vector<Bytes>& except = {});

// What "ROOT" and "CA" hold, a self-signed certificate only from "ROOT".
Authorities storedAuthorities();

// From the certificate to its root. Nothing if none of these authorities is a root that vouches for it.
// Periods of validity are for the caller to judge; of a renewed authority the certificate is taken that is
// valid at this time, or in the chain model when it issued the next one.
std::optional<std::vector<Bytes>> trustedChain(ByteView cert, FileTime when, const Authorities& authorities,
                                               bool chainModel = false);
// Whether there is such a chain whose certificates are all valid at this time, or in the chain model when
// they issued the next one.
bool isTrusted(ByteView cert, FileTime when, const Authorities& authorities, bool chainModel = false);

// Whether every authority of a chain may have issued what stands below it: by the length of the path, by the
// names that it is for, and by what its certificate says that nobody here understands. The signer comes
// first, whom all trust last. Periods of validity don't matter.
bool isPermitted(const std::vector<Bytes>& chain);

enum ChainStatus : unsigned {
    chainNotTimeValid = 0x1,
    chainRevoked = 0x4,
    chainBadSignature = 0x8,
    chainUntrustedRoot = 0x20,
    chainRevocationUnknown = 0x40,  // no usable revocation list for some certificate below the root
    chainCyclic = 0x80,
    chainForgedList = 0x100,  // none, and one that was given is signed by somebody else
    chainPartial = 0x10000,   // an issuer is in no store
};

// Status bits at a time, 0 if all is well. Revocation lists are given or from the stores (revocationOf says
// which one decides); revoked means revoked at that time or before.
// Nothing if the certificate cannot be read.
std::optional<unsigned> chainStatus(ByteView cert, FileTime when, const std::vector<Bytes>& crls = {});

// The revocation list in the stores that decides about a certificate, if any. They needn't hold its issuer.
std::optional<Bytes> storedList(ByteView cert, ByteView issuer);

}
