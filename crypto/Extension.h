#pragma once

#include <string>

#include "der/Asn1.h"

namespace CordelCrypto {

// Extensions of certificates as text for display. The cursor stands on what follows the extension's
// identifier. A value of another shape than expected gives an empty or a partial text.
class CExtension {
public:
    // On the identifier of this extension in a certificate; on no element if there is none.
    static CASN1::Cursor find(std::span<const uint8_t> certificate, std::string_view oid);

    static std::string getAuthorityInfoAccess(CASN1::Cursor value);
    static std::string getAuthorityKeyIdent(CASN1::Cursor value);
    static std::string getSubjectKeyIdent(CASN1::Cursor value);
    static std::string getKeyUsage(CASN1::Cursor value);
    static std::string getCRLDistrbutionPoints(CASN1::Cursor value);
    static std::string getCertPolicies(CASN1::Cursor value);
    static std::string getFirstPolicy(CASN1::Cursor value);  // its identifier
    static std::string getExtendedKeyUsage(CASN1::Cursor value);
    static std::string getQCStatements(CASN1::Cursor value, bool withNames);
    static std::string getRestriction(CASN1::Cursor value);
    static std::string getSubjectAltName(CASN1::Cursor value);
    static std::string getIssuerAltName(CASN1::Cursor value);
    static std::string getCertBaseURL(CASN1::Cursor value);
    static std::string getCAPolicyURL(CASN1::Cursor value);
    static std::string getIdIsismmtAtAsmission(CASN1::Cursor value);
    static std::string getIdIsismmtAtIccsn(CASN1::Cursor value);
};

}
