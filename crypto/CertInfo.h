#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "platform/Algorithms.h"
#include "platform/Bytes.h"
#include "platform/Certificates.h"

namespace CordelCrypto {

// Answers questions about certificates. The static members take DER bytes and give an empty text, or 0, for
// what a certificate lacks.
class CCertInfo {
public:
    // --- CertInfoFields.cpp: fields of a certificate. Names are rendered as "countryName=DE, commonName=…",
    // numbers in hexadecimal, times are seconds since 1970. Extensions and attributes count from 0; only
    // the first thousand are counted, since each is looked up from the beginning.

    // What an unreadable time gives: the year 1601, far before any certificate.
    static constexpr int64_t noTime = -11644473600;
    // Policies and admissions are worded in another way where certificates are judged by a folder.
    enum class Wording { store, folder };

    static std::string getVersion(platform::ByteView certificate);  // "2" for version 3
    static std::string getSerialNum(platform::ByteView certificate);
    static std::string getSubject(platform::ByteView certificate);
    static std::string getIssuer(platform::ByteView certificate);
    static int64_t getNotBefore(platform::ByteView certificate);
    static int64_t getNotAfter(platform::ByteView certificate);
    static platform::FileTime getIssued(platform::ByteView certificate);  // the begin of its validity
    static std::string getSignaturOID(platform::ByteView certificate);    // from the signed part
    static std::string getCertSigOID(platform::ByteView certificate);     // from the outer part
    static std::string getCertSigValue(platform::ByteView certificate);
    static std::string getPkOID(platform::ByteView certificate);
    static int getPkLen(platform::ByteView certificate);          // bits
    static std::string getPkExp(platform::ByteView certificate);  // exponent, or OID of the curve
    static std::string getPkMod(platform::ByteView certificate);  // modulus, or public point
    // The key itself, inside the certificate: an RSAPublicKey, or the BIT STRING with an EC point.
    static platform::ByteView getPublicKey(platform::ByteView certificate);
    static int getPublicKeySize(platform::ByteView certificate);  // its octets; -1 without a key
    static int getPublicKeyBits(platform::ByteView certificate);  // of RSA the octets of the modulus
    static int getKeyUsage(platform::ByteView certificate);  // 0x80 digitalSignature, 0x40 nonRepudiation …
    // Of the signed part, by HashNumber.
    static std::string getFingerprint(platform::ByteView certificate, int hashAlgorithm);
    static int getExtensionNum(platform::ByteView certificate);
    static std::string getExtensionOID(platform::ByteView certificate, int n);
    static std::string getExtensionValue(platform::ByteView certificate, int n,
                                         Wording wording = Wording::store);
    static std::string getExtensionByOid(platform::ByteView certificate, std::string_view oid);  // the first
    static std::string getAltSubjectName(platform::ByteView certificate);
    static std::string GetCertAuthorityKeyIndentifier(platform::ByteView certificate);
    static std::string GetCertSubjectKeyIndentifier(platform::ByteView certificate);

    // Of a signer or recipient entry: the DER of IssuerAndSerialNumber.
    static std::string S_getIssuerName(platform::ByteView entry);
    static std::string S_getSerial(platform::ByteView entry);

    // The same for attribute certificates.
    static std::string A_getSubject(platform::ByteView certificate);
    static std::string A_getSubjectSerial(platform::ByteView certificate);
    static std::string A_getIssuer(platform::ByteView certificate);
    static std::string A_getSerial(platform::ByteView certificate);
    static std::string A_getSignatureOID(platform::ByteView certificate);
    static int64_t A_getNotBefore(platform::ByteView certificate);
    static int64_t A_getNotAfter(platform::ByteView certificate);
    static int A_getAttributeNum(platform::ByteView certificate);
    static std::string A_getAttributeOID(platform::ByteView certificate, int n);
    static std::string A_getAttributeValue(platform::ByteView certificate, int n,
                                           Wording wording = Wording::store);
    static int A_getExtensionNum(platform::ByteView certificate);
    static std::string A_getExtensionOID(platform::ByteView certificate, int n);
    static std::string A_getExtensionValue(platform::ByteView certificate, int n,
                                           Wording wording = Wording::store);

    // --- CertInfoStore.cpp: the certificates of the store "MY" by position.

    static int GetNumCerts();
    static std::optional<platform::Bytes> GetCertRaw(int position);

    // --- CertInfoChain.cpp: issuers in the stores.

    // Of a renewed authority the certificate that is valid at this time.
    static std::optional<platform::Bytes> GetNextChainCert(platform::ByteView certificate,
                                                           platform::FileTime when = platform::fileTimeNow());
    static int GetChainSize(platform::ByteView certificate);  // issuers above it
    static bool CheckCertSignature(platform::ByteView certificate, platform::ByteView issuer);
    static bool isSelfsigned(platform::ByteView certificate);
    static bool isTimeNested(platform::ByteView certificate, platform::FileTime time);  // within its validity

    // Hands over all certificates of both stores and counts those that were taken.
    static int AddCertStoreCertsToSSLStore(platform::CertStore::Place place,
                                           const std::function<bool(platform::ByteView)>& receiver);

    // Opens the certificate with the desktop's program for it; false if that fails.
    static bool DisplayCert(platform::ByteView certificate);
};

}
