// Fields of certificates, one function for each: thin faces over CCertInfo.

#include "crypto/CertInfo.h"
#include "der/Asn1.h"
#include "flat/Border.h"

using CordelCrypto::CCertInfo;

// A text stays valid until the thread's next call of the same function. Null says that there is none.
#define TEXT(Name, Getter)                                        \
    const char* Name(const unsigned char* der, uint32_t length) { \
        thread_local std::string text;                            \
        text = CCertInfo::Getter(api::view(der, length));         \
        return text.empty() ? nullptr : text.c_str();             \
    }
#define TEXT_AT(Name, Getter)                                                \
    const char* Name(const unsigned char* der, uint32_t length, int index) { \
        thread_local std::string text;                                       \
        text = CCertInfo::Getter(api::view(der, length), index);             \
        return text.empty() ? nullptr : text.c_str();                        \
    }
#define NUMBER(Type, Name, Getter)                         \
    Type Name(const unsigned char* der, uint32_t length) { \
        return CCertInfo::Getter(api::view(der, length));  \
    }

TEXT(CERT_getVersion, getVersion)
TEXT(CERT_getSerialNum, getSerialNum)
TEXT(CERT_getSubject, getSubject)
TEXT(CERT_getIssuer, getIssuer)
NUMBER(int64_t, CERT_getNotBefore, getNotBefore)
NUMBER(int64_t, CERT_getNotAfter, getNotAfter)
NUMBER(int, CERT_getKeyUsage, getKeyUsage)
TEXT(CERT_getPkOID, getPkOID)
NUMBER(int, CERT_getPkLen, getPkLen)
TEXT(CERT_getPkMod, getPkMod)
TEXT(CERT_getPkExp, getPkExp)
TEXT(CERT_getSignaturOID, getSignaturOID)
TEXT(CERT_getCertSigOID, getCertSigOID)
TEXT(CERT_getCertSigValue, getCertSigValue)
TEXT_AT(CERT_getFingerprint, getFingerprint)
NUMBER(int, CERT_getExtensionNum, getExtensionNum)
TEXT_AT(CERT_getExtensionOID, getExtensionOID)
TEXT_AT(CERT_getExtensionValue, getExtensionValue)

NUMBER(int, CERT_A_getAttributeNum, A_getAttributeNum)
TEXT_AT(CERT_A_getAttributeOID, A_getAttributeOID)
TEXT_AT(CERT_A_getAttributeValue, A_getAttributeValue)
NUMBER(int, CERT_A_getExtensionNum, A_getExtensionNum)
TEXT_AT(CERT_A_getExtensionOID, A_getExtensionOID)
TEXT_AT(CERT_A_getExtensionValue, A_getExtensionValue)
TEXT(CERT_A_getIssuer, A_getIssuer)
NUMBER(int64_t, CERT_A_getNotAfter, A_getNotAfter)
NUMBER(int64_t, CERT_A_getNotBefore, A_getNotBefore)
TEXT(CERT_A_getSerial, A_getSerial)
TEXT(CERT_A_getSignatureOID, A_getSignatureOID)
TEXT(CERT_A_getSubject, A_getSubject)
TEXT(CERT_A_getSubjectSerial, A_getSubjectSerial)

TEXT(CERT_S_getIssuerName, S_getIssuerName)
TEXT(CERT_S_getSerial, S_getSerial)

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
    name = oid ? CASN1::getOIDDescr(oid) : "";
    return name.empty() ? nullptr : name.c_str();
}
