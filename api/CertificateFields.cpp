#define FLAVOUR(Name) Name
#define FIELDS CordelCrypto::CCertInfo
#include "crypto/CertInfo.h"

#include "flat/CertificateFields.inc"

#include "der/Asn1.h"

NUMBER(int, CERT_getKeyUsage, getKeyUsage)
TEXT_AT(CERT_getFingerprint, getFingerprint)

// Callers ask for these too, but certificates never had an answer.

const char* CERT_getSignatur(const unsigned char*, uint32_t) {
    return nullptr;
}

const char* CERT_getDisplayname(const unsigned char*, uint32_t) {
    return nullptr;
}

int CERT_S_getHash() {
    return 0;
}

int CERT_S_getPublicKey() {
    return 0;
}

const char* ASN1_getOIDDescr(const char* oid) {
    thread_local std::string name;
    return api::guarded(__func__, nullptr, [&]() -> const char* {
        name = oid ? CASN1::getOIDDescr(oid) : "";
        return name.empty() ? nullptr : name.c_str();
    });
}
