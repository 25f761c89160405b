#pragma once

#include "der/Certificate.h"

// Names a certificate by its issuer and serial number; the issuer is a directory name among GeneralNames.
class CAsn1_IssuerSerial : public CAsn1Base {
public:
    explicit CAsn1_IssuerSerial(const CAsn1_Cert& certificate);
};

// The value of the attribute signing-certificate-v2 (RFC 5035), which ties a signature to one certificate by
// its digest.
class CAsn1_EssCertIdV2 : public CAsn1Base {
public:
    explicit CAsn1_EssCertIdV2(const CAsn1_Cert& certificate);  // by its SHA-256
    CAsn1_EssCertIdV2(const CAsn1_AlgoIdent& hashAlgorithm, const CAsn1_OctetString& hash,
                      const CAsn1_IssuerSerial& issuerSerial);
};
