#pragma once

// The flat signing API, for C++: plain functions that are bound by name at run time. The library and its
// callers include this header, so that both sides agree on every argument.
//
// - Result 0 is success and a negative number an error, unless a function says otherwise. Results of
//   checks have the form 0x8…: compare them as uint32_t.
// - Paths are the bytes of the file system. Other texts are ISO-8859-1 unless a function says otherwise.
// - "Two calls": without a buffer a function stores the length that is needed, with one it fills it.
// - A buffer that comes without its size has at least the room named in namespace cordelapi_room.
//   Texts are cut to it, longer binary data is refused with the function's error.
// - Returned pointers belong to the library and stay valid until the thread's next call of that function.
// - One caller at a time: time-stamp server and CAdES level are settings of the process.

#include "crypto/CertBlob.h"
#include "pdf/DssEntry.h"
#include "pdf/FormfieldInfo.h"
#include "pdf/SigPos.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>

#include <sys/timeb.h>

namespace cordelapi_room {
inline constexpr std::size_t certificateField = 2048;     // GetCertField and its relatives
inline constexpr std::size_t certificate = 10'000;        // CertStore_GetCert, CERT_getNextChainCert
inline constexpr std::size_t recipient = 10'000;          // PKCS7_GetCipherCert
inline constexpr std::size_t rawSignature = 10'000;       // SignHashRaw
inline constexpr std::size_t timestampResponse = 64'000;  // GetTimestampRFC3161, the whole answer
inline constexpr std::size_t timestampToken = 64'000;     // GetTimestampRFC3161, when no capacity is given
inline constexpr std::size_t crl = 20'000'000;            // CRL_loadCRL
inline constexpr std::size_t ocspResponse = 10'000'000;   // CRL_CheckOCSP
inline constexpr std::size_t ocspCertificate = 30'000;    // CRL_CheckOCSP, the responder's certificate
inline constexpr std::size_t productText = 150;           // GetCordelAPIVersion
inline constexpr std::size_t report = 1000;               // check functions, for each signature
inline constexpr std::size_t digest = 64;                 // GetNewPDFHashValue, GetPDFSignature
// Beyond the length of the certificates and the message, for each recipient:
inline constexpr std::size_t encryptionOverhead = 10'000;      // CertStore_EncryptMsg
inline constexpr std::size_t encryptionOverheadMulti = 2'000;  // CertStore_EncryptMsgMulti
inline constexpr std::size_t deMailVersion = 100;
inline constexpr std::size_t deMailText = 256;  // date, hash algorithm
inline constexpr std::size_t deMailHash = 256;
}  // namespace cordelapi_room

/// A sign session: the opened private key of a certificate. Only the library looks behind the pointer.
using SignSessionHandle = unsigned long*;

using CertificateReceiver = bool (*)(const unsigned char* der, uint32_t length);
using DeMailTexts = std::map<std::string, std::string>;

/// A form field as callers with two-byte characters describe it.
struct WideFormfieldInfo {
    int32_t kind;
    char16_t name[256];
    char16_t value[256];
    int32_t page;
    int32_t position;
    int32_t x;
    int32_t y;
    int32_t width;
    int32_t height;
};
static_assert(sizeof(WideFormfieldInfo) == 1052);

struct SignPDFDocumentExpArgs {
    const char* inputPath;
    const char* outputPath;
    int certIndex;
    const char* reason;
    const char* location;
    const char* signerName;
    const char* date;
    SignSessionHandle session;
    int hashAlgorithm;
    const _ASN1_CERT_BLOB* chain;
    int chainLength;
    unsigned char* spare;
    uint32_t spareLength;
    int lockAction;
};

struct SignPDFDocumentVisibleExpArgs {
    const char* inputPath;
    const char* outputPath;
    int page;
    int anchor;
    int x;
    int y;
    int width;
    int height;
    int certIndex;
    int appearance;
    const char* reason;
    const char* location;
    const char* signerName;
    const char* date;
    SignSessionHandle session;
    int showAdobeLayer;
    int background;
    const char* backgroundPath;
    const FormfieldInfo_tag* fields;
    int fieldCount;
    int hashAlgorithm;
    const _ASN1_CERT_BLOB* chain;
    int chainLength;
    unsigned char* spare;
    uint32_t spareLength;
    int lockAction;
    bool ignoreTransparency;
};

struct SignDocumentExpArgs {
    const char* inputPath;
    const char* outputPath;
    int certIndex;
    SignSessionHandle session;
    int hashAlgorithm;
    const _ASN1_CERT_BLOB* chain;
    int chainLength;
};

extern "C" {

// --- Frame -------------------------------------------------------------------------------------------

char* GetCordelAPIVersion(char* productText);  // returns the version text
char* GetCordelAPIVersionA(char* productText);
const char* getErrorCodeText();
void CordelApiFreeMem(void* block);

int setTsServerUrl(const char* url);  // null or empty: no time stamps
const char* getTsServerUrl();
char* getTsServerUrlA();  // a copy, released with CordelApiFreeMem
int SetCAdESLevel(int level);
int GetCAdESLevel();

bool SetProxy(const char* proxy);  // "host:port" or "http://user:password@host:port"
bool ResetProxy();

// --- Sign sessions -----------------------------------------------------------------------------------
// certIndex counts the certificates of the store "MY" from 0. Hash algorithms of everything that signs:
// 0 SHA-1, 1 SHA-256, 2 SHA-384, 3 SHA-512, 4 RIPEMD-160, 5 MD5.
//
// Only an encrypted key has a PIN. All of these ask for it where the program has set a prompt
// (platform/Prompt.h); without one there is no session. "WithPIN" makes a signature, too, as a test.

SignSessionHandle OpenSignSession(int certIndex);
SignSessionHandle OpenSignSessionWithPIN(int certIndex);
SignSessionHandle OpenSignSessionWithPINEx(int certIndex, int hashAlgorithm);
SignSessionHandle OpenSignSessionEx(int certIndex, int hashAlgorithm, bool requestPin);
int CloseSignSession(SignSessionHandle session);

// --- PDF signing -------------------------------------------------------------------------------------
// A null signer name means the certificate's; a null or empty date ("D:2024…") means now.

int SignPDFDocument(const char* inputPath, const char* outputPath, int certIndex, const char* reason,
                    const char* location, const char* signerName, const char* date,
                    SignSessionHandle session);
int SignPDFDocument2008(const char* inputPath, const char* outputPath, int certIndex, const char* reason,
                        const char* location, const char* signerName, const char* date,
                        SignSessionHandle session, int hashAlgorithm, const _ASN1_CERT_BLOB* chain,
                        int chainLength, unsigned char* spare, uint32_t* spareLength, int lockAction,
                        int ignoreTransparency);
int SignPDFDocumentExp(SignPDFDocumentExpArgs* args);
int SignPDFDocumentVisible(const char* inputPath, const char* outputPath, int page, int anchor, int x, int y,
                           int width, int height, int certIndex, int appearance, const char* reason,
                           const char* location, const char* signerName, const char* date,
                           SignSessionHandle session, int ignoreTransparency);
int SignPDFDocumentVisible2008(const char* inputPath, const char* outputPath, int page, int anchor, int x,
                               int y, int width, int height, int certIndex, int appearance,
                               const char* reason, const char* location, const char* signerName,
                               const char* date, SignSessionHandle session, int showAdobeLayer,
                               int background, const char* backgroundPath, const FormfieldInfo_tag* fields,
                               int fieldCount, int hashAlgorithm, const _ASN1_CERT_BLOB* chain,
                               int chainLength, unsigned char* spare, uint32_t* spareLength, int lockAction,
                               bool ignoreTransparency, const char* contact);
int SignPDFDocumentVisibleExp(SignPDFDocumentVisibleExpArgs* args);
int Is_PDFSignable(const char* path);  // 0 when it is

// In two steps, for a signature that is made elsewhere: the first writes the document without its
// signature value, the second puts that in.
int SignPDFDocument_FernSig_Step1(const char* inputPath, const char* outputPath, int page, int anchor, int x,
                                  int y, int width, int height, int certIndex, int appearance,
                                  const char* reason, const char* location, const char* signerName,
                                  const char* date, SignSessionHandle session, uint32_t reservedSize,
                                  uint32_t* insertionOffset, const FormfieldInfo_tag* fields, int fieldCount,
                                  int showAdobeLayer, int background, const char* backgroundPath,
                                  int lockAction, bool ignoreTransparency, const char* contact);
int SignPDFDocument_FernSig_Step2(const char* path, uint32_t insertionOffset, uint32_t reservedSize,
                                  uint32_t signatureLength, const unsigned char* signature);
int GetNewPDFHashValue(const char* path, const char* reason, const char* location, const char* signerName,
                       const char* date, int hashAlgorithm, unsigned char* digest, uint32_t reservedSize);
int GetPDFSignature(const char* path, int certIndex, const char* reason, const char* location,
                    const char* signerName, const char* date, unsigned char* signature, uint32_t reservedSize,
                    unsigned char* digest, int hashAlgorithm);
int MergeTimestamp(const char* inputPath, const char* outputPath, int certIndex, const char* reason,
                   const char* location, const char* signerName, const char* date, unsigned char* signature,
                   uint32_t reservedSize, const unsigned char* token, int tokenLength);

// --- CMS and hash signing ----------------------------------------------------------------------------

int SignDocumentDetached(const char* inputPath, const char* outputPath, int certIndex,
                         SignSessionHandle session);
int SignDocumentDetached2008(const char* inputPath, const char* outputPath, int certIndex,
                             SignSessionHandle session, int hashAlgorithm, const _ASN1_CERT_BLOB* chain,
                             int chainLength);
int SignDocumentDetachedExp(SignDocumentExpArgs* args);
int SignDocumentEnveloped(const char* inputPath, const char* outputPath, int certIndex,
                          SignSessionHandle session);
int SignDocumentEnveloped2008(const char* inputPath, const char* outputPath, int certIndex,
                              SignSessionHandle session, int hashAlgorithm, const _ASN1_CERT_BLOB* chain,
                              int chainLength);
int SignDocumentEnvelopedExp(SignDocumentExpArgs* args);
// A detached signature. With a null path nothing is written: it only tells whether the key signs.
int SignHash(const char* inputPath, const char* signaturePath, int certIndex, int hashAlgorithm,
             SignSessionHandle session);
// The bare RSA signature of a SHA-1 digest, the only one that it takes, with its least significant octet
// first. Here 1 means that it was signed, and 0 or an error that it wasn't.
int SignHashRaw(const unsigned char* hash, int hashLength, unsigned char* signature, int* signatureLength,
                int certIndex, int hashAlgorithm, SignSessionHandle session);
int GetPKCS7Size(int certIndex, uint32_t* size, int hashAlgorithm);

// --- Time stamps -------------------------------------------------------------------------------------
// The token length holds the capacity of the token buffer on entry, 0 for cordelapi_room::timestampToken.

int GetTimestampRFC3161(const unsigned char* data, uint32_t dataLength, const char* url, int hashAlgorithm,
                        unsigned char* token, uint32_t* tokenLength, unsigned char* response,
                        uint32_t* responseLength);
int GetTimestampRFC3161FromHash(const unsigned char* hash, uint32_t hashLength, const char* url,
                                int hashAlgorithm, unsigned char* token, uint32_t* tokenLength);

// --- Signature checks --------------------------------------------------------------------------------
// 0, or 0x80000000 with reason bits; the report is German text in Windows-1252.
//
// `checks` is a sum: 2 the signer's name that a PDF states, 4 the certificate's chain up to a trusted root, 8
// the periods of validity, 0x10 revocation. Whether the signature fits the document is checked in any case,
// and with 0 nothing else: neither who signed, nor dates, nor revocation.
//
// `revocation` says where to ask, for 0x10 above, and is a sum, too: 1 the lists in the certificate store, 2
// those that the certificates name, 4 those in the folder `revocationLocation`, 8 the OCSP responder of that
// address or else the certificate's, 0x10 and 0x20 the list at that LDAP or HTTP address. 8 switches 2 off.
// With 0 nobody is asked.
//
// `validityModel` 1: an issuer must have been valid when it issued; else when the signature was made.

int CheckSignature(const char* path, int signatureIndex, uint32_t checks, uint32_t revocation,
                   const char* revocationLocation, char* report);
int CheckSignatureExt(const char* path, int signatureIndex, uint32_t checks, uint32_t revocation,
                      const char* revocationLocation, char* report, int validityModel);
int CheckSignatures(const char* path, uint32_t checks, uint32_t revocation, const char* revocationLocation,
                    char* report);
int CheckDetachedSignature(const char* dataPath, const char* signaturePath, uint32_t checks,
                           uint32_t revocation, const char* revocationLocation, char* report);
int CheckDetachedSignatureExt(const char* dataPath, const char* signaturePath, uint32_t checks,
                              uint32_t revocation, const char* revocationLocation, char* report,
                              int validityModel);
int CheckEnvelopedSignatureExt(const char* signaturePath, uint32_t checks, uint32_t revocation,
                               const char* revocationLocation, char* report, int validityModel);
int CheckTsrExt(const char* dataPath, const char* responsePath, uint32_t checks, uint32_t revocation,
                const char* revocationLocation, char* report, int validityModel);

// --- Certificates of the user's stores ---------------------------------------------------------------

int GetNumCert();
int GetCertField(int certIndex, const char* field, char* text, int* length);
int GetCertKeyUsage(int certIndex);
const unsigned char* GetCertRaw(int certIndex);
int GetCertRawLength(int certIndex);
const char* GetCspName(int certIndex);
void* GetCertByIndex(void* pointer);
int CertStore_GetCert(const char* store, int index, unsigned char** buffer, uint32_t* length);
int CertStore_GetCertNum(const char* store);
int AddCertStoreCertsToSSLStore(bool systemStore, bool localMachine, CertificateReceiver receiver);
int CountCertStoreCertsToSSLStore(bool systemStore, bool localMachine);

// For one or several recipients; decrypted data is never longer than the message.
int CertStore_EncryptMsg(const unsigned char* certificate, uint32_t certificateLength,
                         const unsigned char* data, uint32_t dataLength, unsigned char* message,
                         uint32_t* messageLength);
int CertStore_EncryptMsgMulti(unsigned char** certificates, uint32_t* certificateLengths, int count,
                              const unsigned char* data, uint32_t dataLength, unsigned char* message,
                              uint32_t* messageLength);
int CertStore_DecryptMsg(const unsigned char* message, uint32_t messageLength, unsigned char* data,
                         uint32_t* dataLength);

// --- DER certificates --------------------------------------------------------------------------------
// Times are seconds since 1970. Texts are empty when the certificate lacks the value; signature and display
// name have never had one and are null. Names and values are written as the certificate has them, which is
// nearly always UTF-8.

const char* CERT_getVersion(const unsigned char* der, uint32_t length);
const char* CERT_getSerialNum(const unsigned char* der, uint32_t length);
const char* CERT_getSubject(const unsigned char* der, uint32_t length);
const char* CERT_getIssuer(const unsigned char* der, uint32_t length);
int64_t CERT_getNotBefore(const unsigned char* der, uint32_t length);
int64_t CERT_getNotAfter(const unsigned char* der, uint32_t length);
int CERT_getKeyUsage(const unsigned char* der, uint32_t length);
const char* CERT_getPkOID(const unsigned char* der, uint32_t length);
int CERT_getPkLen(const unsigned char* der, uint32_t length);  // bits
const char* CERT_getPkMod(const unsigned char* der, uint32_t length);
const char* CERT_getPkExp(const unsigned char* der, uint32_t length);
const char* CERT_getSignatur(const unsigned char* der, uint32_t length);
const char* CERT_getSignaturOID(const unsigned char* der, uint32_t length);
const char* CERT_getCertSigOID(const unsigned char* der, uint32_t length);
const char* CERT_getCertSigValue(const unsigned char* der, uint32_t length);
// Of the signed part only, with the numbers of GetHashFromPKCS1Signature: 1 is SHA-1.
const char* CERT_getFingerprint(const unsigned char* der, uint32_t length, int hashAlgorithm);
int CERT_getExtensionNum(const unsigned char* der, uint32_t length);
const char* CERT_getExtensionOID(const unsigned char* der, uint32_t length, int index);
const char* CERT_getExtensionValue(const unsigned char* der, uint32_t length, int index);
const char* CERT_getDisplayname(const unsigned char* der, uint32_t length);
int CERT_getChainSize(const unsigned char* der, uint32_t length);
// Of a renewed authority the certificate that is valid now, or was at a time in seconds since 1970.
int CERT_getNextChainCertAt(const unsigned char* der, uint32_t length, int64_t time, unsigned char** issuer,
                            uint32_t* issuerLength);
int CERT_getNextChainCert(const unsigned char* der, uint32_t length, unsigned char** issuer,
                          uint32_t* issuerLength);
int CERT_checkCertSignature(const unsigned char* der, uint32_t length, const unsigned char* issuer,
                            uint32_t issuerLength);

// Attribute certificates.
int CERT_A_getAttributeNum(const unsigned char* der, uint32_t length);
const char* CERT_A_getAttributeOID(const unsigned char* der, uint32_t length, int index);
const char* CERT_A_getAttributeValue(const unsigned char* der, uint32_t length, int index);
int CERT_A_getExtensionNum(const unsigned char* der, uint32_t length);
const char* CERT_A_getExtensionOID(const unsigned char* der, uint32_t length, int index);
const char* CERT_A_getExtensionValue(const unsigned char* der, uint32_t length, int index);
const char* CERT_A_getIssuer(const unsigned char* der, uint32_t length);
int64_t CERT_A_getNotAfter(const unsigned char* der, uint32_t length);
int64_t CERT_A_getNotBefore(const unsigned char* der, uint32_t length);
const char* CERT_A_getSerial(const unsigned char* der, uint32_t length);
const char* CERT_A_getSignatureOID(const unsigned char* der, uint32_t length);
const char* CERT_A_getSubject(const unsigned char* der, uint32_t length);
const char* CERT_A_getSubjectSerial(const unsigned char* der, uint32_t length);

// Signer and recipient entries, as PKCS7_GetSignerCert and PKCS7_GetCipherCert deliver them.
const char* CERT_S_getIssuerName(const unsigned char* entry, uint32_t length);
const char* CERT_S_getSerial(const unsigned char* entry, uint32_t length);
int CERT_S_getHash();
int CERT_S_getPublicKey();

const char* ASN1_getOIDDescr(const char* oid);

// --- Revocation --------------------------------------------------------------------------------------

int CRL_SetTimeOut(int milliseconds);
// The newest stored list of the authority whose own certificate this is. Two calls.
int CRL_getCRL(const unsigned char* der, uint32_t length, unsigned char* crl, uint32_t* crlLength);
int CRL_loadCRL(const char* url, unsigned char** crl, uint32_t* crlLength, const char* user,
                const char* password, const char* domain, const char* proxy);
int CRL_FindCertInCrl(const unsigned char* der, uint32_t length, const unsigned char* crl, uint32_t crlLength,
                      int64_t* revocationTime);
int CRL_CheckOCSP(const char* url, const unsigned char* der, uint32_t length, const unsigned char* issuer,
                  uint32_t issuerLength, unsigned char** response, uint32_t* responseLength,
                  int64_t* revocationTime, const char* proxy, unsigned char** responderCertificate,
                  uint32_t* responderCertificateLength);

// --- CMS structures ----------------------------------------------------------------------------------
// An item is copied into an array that is at least as long as the message.

uint32_t PKCS7_GetVersion(const unsigned char* message, uint32_t length);
int PKCS7_GetCertNum(const unsigned char* message, uint32_t length);
int PKCS7_GetCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                  uint32_t* itemLength);
int PKCS7_GetSignerCertNum(const unsigned char* message, uint32_t length);
int PKCS7_GetSignerCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                        uint32_t* itemLength);
int PKCS7_GetSignedAttrCertNum(const unsigned char* message, uint32_t length);
int PKCS7_GetSignedAttrCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                            uint32_t* itemLength);
int PKCS7_GetAttrCertNum(const unsigned char* message, uint32_t length);
int PKCS7_GetAttrCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                      uint32_t* itemLength);
int PKCS7_GetCRLNum(const unsigned char* message, uint32_t length);
int PKCS7_GetCRL(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                 uint32_t* itemLength);
int PKCS7_GetCipherCertNum(const unsigned char* message, uint32_t length);
int PKCS7_GetCipherCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                        uint32_t* itemLength);
int PKCS7_GetData(const unsigned char* message, uint32_t length, unsigned char* data,
                  uint32_t* dataLength);  // two calls
const char* PKCS7_GetHashAlgo(const unsigned char* message, uint32_t length, int signer,
                              uint32_t* textLength);
const unsigned char* PKCS7_GetHashValue(const unsigned char* message, uint32_t length, uint32_t* hashLength);
int64_t PKCS7_GetSigningTime(const unsigned char* message, uint32_t length);
int PKCS7_GetTimestampBlob(const unsigned char* message, uint32_t length, unsigned char** item,
                           uint32_t* itemLength);  // 1 when the message is a time stamp
int64_t PKCS7_GetTimestampDateTime(const unsigned char* tstInfo, uint32_t length);
const unsigned char* PKCS7_GetTimestampHashValue(const unsigned char* tstInfo, uint32_t length,
                                                 uint32_t* hashLength);
bool PKCS7_IsTimestamp(const unsigned char* message, uint32_t length);
bool PKCS7_IsRSASSA_PSS_Signature(const unsigned char* message, uint32_t length);
int PKCS7_Verify(const unsigned char* message, uint32_t length);
int PKCS7_isPkcs7mFile(const char* path);
int PKCS7_isTimestampFile(const char* path);
// Algorithm: 1 SHA-1, 2 RIPEMD-160, 3 MD5, 4 SHA-256, 5 SHA-384, 6 SHA-512.
const unsigned char* GetHashFromPKCS1Signature(const unsigned char* signature, uint32_t signatureLength,
                                               const unsigned char* certificate, uint32_t certificateLength,
                                               uint32_t* hashLength, int* hashAlgorithm);

// --- Signatures of a PDF -----------------------------------------------------------------------------
// Functions with a 64-bit length take two calls. Signature index -1: the path names a CMS file.

int GetNumSignature(const char* path);
// Two calls. The second takes *length as the room for the text, as the first has left it; with less it cuts.
int GetSignatureField(const char* path, int signatureIndex, const char* field, char* text, int* length);
int GetSignatureBlob(const char* path, int signatureIndex, unsigned char* data, uint64_t* length);
int GetSignaturePKCS7(const char* path, int signatureIndex, unsigned char* data, uint64_t* length);
int GetSignaturePKCS1(const char* path, int signatureIndex, unsigned char* data, uint64_t* length);
int GetSignaturePKCS1CertNum(const char* path, int signatureIndex);
int GetSignaturePKCS1Cert(const char* path, int signatureIndex, int certIndex, unsigned char* data,
                          uint64_t* length);
int GetSignatureCertField(const char* path, int signatureIndex, const char* field, char* text, int* length);
int GetSignatureCertChainField(const char* path, int signatureIndex, const char* field, char* text,
                               int* length, int chainIndex);
int GetSignatureCertChainFieldA(const char* path, int signatureIndex, const char* field, char* text,
                                int* length, int chainIndex);  // of the signer, whatever the index
int GetSignatureCertChainSize(const char* path, int signatureIndex);
int GetTsrCertField(const char* path, int signatureIndex, const char* field, char* text, int* length);
int IsQualified(const char* path, int signatureIndex);
int Is_PDFVerifiable(const char* path);  // 0 when it is
int convertPDFTime(const char* date, timeb* time);

// --- PDF tools ---------------------------------------------------------------------------------------

int AddFormFields(const char* path, const FormfieldInfo_tag* fields, int count, int anchor, int x, int y,
                  int width, int height);
int AddFormFieldsA(const char* path, const WideFormfieldInfo* fields, int count, int anchor, int x, int y,
                   int width, int height);
int AttachFileToPDF(const char* pdfPath, const char* filePath, int flag);
int CreatePdfCollection(const char* outputPath, const char* coverPath, const char* documentPath,
                        const char* signaturePath, const char* xmlPath, const char* secondPdfPath,
                        const char* xmlTimestampPath, const char* secondPdfTimestampPath, int unused,
                        bool coverActive);
int Image2Pdf(const char* inputPath, const char* outputPath);
int PDFAppendDSS(const char* inputPath, const char* outputPath, const pdf_dss_struct* entries, int count,
                 bool overwrite);
// On entry the count holds the room of the array.
int SearchSigPos_PDFDocument(const char* path, int* count, SigPosStruct* hits, const char* text);
// Inflates, whatever its name says. *outputLength is the room on entry; 0 afterwards: damaged, or too long.
void M_Deflate(const unsigned char* data, uint32_t length, unsigned char* output, uint32_t* outputLength);
int DeleteSignature(const char* inputPath, const char* outputPath, int signatureIndex);  // does nothing
int PdfTest();

// --- TIFF --------------------------------------------------------------------------------------------

// The file that was last asked about stays in memory until cleanupTiff, or until another is.

int SignTIFFDocument(const char* inputPath, const char* outputPath, int certIndex, const char* date,
                     SignSessionHandle session, int hashAlgorithm, const _ASN1_CERT_BLOB* chain,
                     int chainLength);
int CheckTiffSignature(const char* path, int signatureIndex, uint32_t checks, uint32_t revocation,
                       const char* revocationLocation, char* report, int validityModel);
int GetTiffCertField(const char* path, int signatureIndex, const char* field, char* text, int* length);
int GetTiffPageCount(const char* path);
int GetTiffSignatureCount(const char* path);
int getTiffSignature(const char* path, int signatureIndex, unsigned char* data,
                     uint32_t* length);                                                     // two calls
int getTiffSignedData(const char* path, int signatureIndex, char* data, uint32_t* length);  // two calls
bool isValidTiff(const char* path);
int testTiff();
void cleanupTiff(const char* path);

// --- De-Mail -----------------------------------------------------------------------------------------
// Maps belong to the caller, who deletes them. One length serves all hashes. Begin and end are offsets in
// a mailbox file.

int checkDeMailWithInfos(const char* path, int unused1, int unused2, const char* unused3, char* version,
                         bool* mustBeSigned, char* date, char* hashAlgorithm, unsigned char* bodyHash,
                         unsigned char* calculatedBodyHash, unsigned char* headerHash,
                         unsigned char* calculatedHeaderHash, uint32_t* hashLength, char* unused4,
                         int* certificateResult);
int checkDeMailInBoxWithInfos(const char* path, int64_t begin, int64_t end, int unused1, int unused2,
                              const char* unused3, char* version, bool* mustBeSigned, char* date,
                              char* hashAlgorithm, unsigned char* bodyHash, unsigned char* calculatedBodyHash,
                              unsigned char* headerHash, unsigned char* calculatedHeaderHash,
                              uint32_t* hashLength, char* unused4, int* certificateResult);
DeMailTexts* getDeMailHeaderMap(const char* path);
DeMailTexts* getDeMailInBoxHeaderMap(const char* path, int64_t begin, int64_t end);
int getDeMailSignatureData(const char* path, unsigned char* signature, uint32_t* signatureLength,
                           unsigned char* certificate, uint32_t* certificateLength, unsigned char* headerData,
                           uint32_t* headerDataLength);  // two calls
int getDeMailInBoxSignatureData(const char* path, int64_t begin, int64_t end, unsigned char* signature,
                                uint32_t* signatureLength, unsigned char* certificate,
                                uint32_t* certificateLength, unsigned char* headerData,
                                uint32_t* headerDataLength);  // two calls
int getDeMailVersion(const char* path, char* version);
int getMailBoxItemCount(const char* path);
DeMailTexts* getMailBoxItems(const char* path);
int saveDeMailFromMailBox(const char* mailboxPath, const char* outputPath, int64_t begin, int64_t end);

}  // extern "C"
