/*
 * Declares the C interface for signing with a key from a card or a PKCS#12 file and for checking
 * certificates, CMS messages and De-Mails. A caller gets a certificate as a handle and a key as a
 * session, passes both to a signing function, then closes the session and frees the handle. The
 * functions on DER certificates and CMS messages take bytes with a length and need neither. Time
 * stamp server, proxy, CA store and card settings are kept between calls, so they have to be set
 * before the work that depends on them.
 */
#pragma once

// The second flavour of the flat signing API: keys on smart cards and in PKCS#12 files, and certificate
// checks against a folder of trusted certificates. Conventions are those of api/cordelapi.h; a certificate
// is a handle here, and a reader is an index from 0.

#include "api/cordelapi.h"

namespace cordelapissl_room {
// GetCertX509 uses it for certId too, so both buffers need this many bytes.
inline constexpr std::size_t certificateField = 1024;  // GetCertFieldX509
}

/// A certificate, released with FreeCertX509. Only the library looks behind the pointer.
using X509Handle = void*;

/// What is known about the card in a reader.
struct FSmartCardInfos {
    int32_t reader;
    // Also 0 for a card without a profile. An empty reader shows in present, not here.
    int32_t profileType;  // 0 unknown
    // A byte holding 0 or 1 rather than a bool, whose size the language leaves to the platform.
    uint8_t present;
    // Written out so that paceType sits at offset 12 (4 + 4 + 1 + 3) without hidden padding.
    uint8_t padding[3];
    int32_t paceType;  // 0 none, 1 MRZ, 2 CAN, 3 PIN, 4 PUK, 5 RAW
    // Set to 6 whatever the card.
    int32_t pacePinLength;
    char readerName[256];    // UTF-8
    // Empty without a profile, since the whole structure is cleared first.
    char serialNumber[256];  // UTF-8
    // 0 as well when the configuration wants the PIN from the keyboard, even if the reader has a
    // pad.
    uint8_t hasPinPad;
    // Needs both a paceType other than 0 and a card that passes IsPACEReader.
    uint8_t takesPacePin;
    // Zero after SC_LoadSmartCardInfos. It brings the size from 534 to 540, a multiple of 4, so
    // the compiler adds nothing at the end.
    uint8_t reserved[6];
};
// Both sides of the C interface have to agree on this layout. 20 bytes up to pacePinLength, 2 *
// 256 of text and 8 at the end make 540; a new small field has to come out of reserved.
static_assert(sizeof(FSmartCardInfos) == 540);

/// Belongs to the library; a host that serves PIN dialogs hands it through.
namespace CordelCryptoSSL {
// Declared but not defined here, so a host can pass the pointer on without looking inside.
struct FPINDialogCallBackParams;
}
using CPINDialogCallbackParams = CordelCryptoSSL::FPINDialogCallBackParams;
using PINDialogCallback = bool (*)(CPINDialogCallbackParams*);

extern "C" {

// --- Sessions, certificates, readers -----------------------------------------------------------------

// A file and its password (UTF-8), or a card with the slot that GetCertX509 calls index. The certificate's id
// and the hash algorithm have no effect. The reason for a null session comes back in the last argument.
SignSessionHandle OpenSignSessionSSL(int reader, int slot, const char* certId, const char* p12Path,
                                     const char* p12Password, const char* pin, const char* pacePin,
                                     int hashAlgorithm, int* error);
// Forwards its arguments unchanged to OpenSignSessionSSL and behaves the same.
SignSessionHandle OpenSignSessionWithPINSSL(int reader, int slot, const char* certId, const char* p12Path,
                                            const char* p12Password, const char* pin, const char* pacePin,
                                            int hashAlgorithm, int* error);
// 0 when closed, otherwise -1. It comes after the last signing, as the signing functions take the
// handle.
int CloseSignSessionSSL(SignSessionHandle session);

// A fixed 16, whatever is attached; GetNumReadersSSL gives the count.
int GetMaxReadersSSL();
int GetNumReadersSSL();
// The text belongs to the library and isn't freed by the caller. The next call on the same thread
// replaces it, so copy it when two names are needed at once.
const char* GetReaderNameSSL(int reader);  // UTF-8
int GetNumCertSSL(int reader);
// Null when there is no certificate at that index. certId may be null. Its text isn't needed to
// open a session: the index itself goes to OpenSignSessionSSL as slot.
X509Handle GetCertX509(int reader, int index, char* certId);         // room for 1024 bytes
// Gives no access to the key: OpenSignSessionSSL needs the path and password once more.
X509Handle GetCertX509_P12(const char* path, const char* password);  // both UTF-8
X509Handle GetCertX509Dup(X509Handle certificate);
// 0 with the text, or -1 when the field has no value or text is null. text needs
// cordelapissl_room::certificateField bytes; length may be null.
int GetCertFieldX509(X509Handle certificate, const char* field, char* text, int* length);
// Comes without a length, which GetCertX509RawLength gives for the same handle. Null for a null or
// empty certificate, or when memory runs out.
unsigned char* GetCertX509Raw(X509Handle certificate);  // released with FreeOpenSSL
int GetCertX509RawLength(X509Handle certificate);
// For handles only. The blocks of GetCertX509Raw are allocated differently and go to FreeOpenSSL.
void FreeCertX509(X509Handle certificate);
void FreeOpenSSL(void* block);

// --- Signing -----------------------------------------------------------------------------------------

int SignPDFDocumentVisibleSSL2008(const char* inputPath, const char* outputPath, int page, int anchor, int x,
                                  int y, int width, int height, int appearance, const char* reason,
                                  const char* location, const char* signerName, const char* date,
                                  X509Handle certificate, SignSessionHandle session, int showAdobeLayer,
                                  int background, const char* backgroundPath, const FormfieldInfo_tag* fields,
                                  int fieldCount, int hashAlgorithm, const _ASN1_CERT_BLOB* chain,
                                  int chainLength, unsigned char* token, uint32_t* tokenLength,
                                  int lockAction, bool ignoreTransparency, const char* contact);
int SignPDFDocumentSSL2008(const char* inputPath, const char* outputPath, const char* reason,
                           const char* location, const char* signerName, const char* date,
                           X509Handle certificate, SignSessionHandle session, int hashAlgorithm,
                           const _ASN1_CERT_BLOB* chain, int chainLength, unsigned char* token,
                           uint32_t* tokenLength, int lockAction, const char* contact);
// Uses the URL of setTsServerUrlSSL and the proxy as they are at the time of the call.
int SignTIFFDocumentSSL(const char* inputPath, const char* outputPath, const char* date,
                        X509Handle certificate, SignSessionHandle session, int hashAlgorithm,
                        const _ASN1_CERT_BLOB* chain, int chainLength);
int SignDocumentDetachedSSL2008(const char* inputPath, const char* outputPath, X509Handle certificate,
                                SignSessionHandle session, int hashAlgorithm, const _ASN1_CERT_BLOB* chain,
                                int chainLength);
int SignDocumentEnvelopedSSL2008(const char* inputPath, const char* outputPath, X509Handle certificate,
                                 SignSessionHandle session, int hashAlgorithm, const _ASN1_CERT_BLOB* chain,
                                 int chainLength);
// The output has room for cordelapi_room::rawSignature bytes. The key decides on the padding, not the
// argument.
int SignHashRawSSL(const unsigned char* hash, uint32_t hashLength, unsigned char* output,
                   uint32_t* outputLength, X509Handle certificate, SignSessionHandle session,
                   int hashAlgorithm, int padding);
// For the content itself; a hash made beforehand goes to SignHashRawSSL. Both return -301 when
// output or outputLength is null.
int SignDataRawSSL(const unsigned char* data, uint32_t dataLength, unsigned char* output,
                   uint32_t* outputLength, X509Handle certificate, SignSessionHandle session,
                   int hashAlgorithm, int padding);
// Decrypts with the session; the certificate is ignored. The output needs room for
// cordelapi_room::rawSignature bytes.
int RSADecryptBlobSSL(const unsigned char* data, uint32_t dataLength, unsigned char* output,
                      uint32_t* outputLength, X509Handle certificate, SignSessionHandle session);

// Holds for later document signings until the next call. GetTimestampRFC3161SSL takes a URL of its
// own instead.
int setTsServerUrlSSL(const char* url);
int GetTimestampRFC3161SSL(const unsigned char* data, uint32_t dataLength, const char* url, int hashAlgorithm,
                           unsigned char* token, uint32_t* tokenLength, unsigned char* response,
                           uint32_t* responseLength);
// The proxy as "host:port". The options had a say in how it is asked; now they are accepted and do nothing.
bool SetProxySSL(bool activated, const char* proxy, const char* user, const char* password,
                 const char* userAgent, int options);
// Puts the whole setting back to its default, so user, password and user agent go as well.
bool ResetProxySSL();

// --- Trusted certificates ----------------------------------------------------------------------------

int sslInitCAStore(const char* folder);
int sslCountCAStoreCerts(const char* folder);
void sslCleanUpCAStore();
bool AddCertToSSLStore(const unsigned char* der, uint32_t length);

// --- DER certificates --------------------------------------------------------------------------------

const char* sslCERT_getVersion(const unsigned char* der, uint32_t length);
const char* sslCERT_getSerialNum(const unsigned char* der, uint32_t length);
const char* sslCERT_getSubject(const unsigned char* der, uint32_t length);
const char* sslCERT_getIssuer(const unsigned char* der, uint32_t length);
int64_t sslCERT_getNotBefore(const unsigned char* der, uint32_t length);
int64_t sslCERT_getNotAfter(const unsigned char* der, uint32_t length);
const char* sslCERT_getPkOID(const unsigned char* der, uint32_t length);
int sslCERT_getPkLen(const unsigned char* der, uint32_t length);
const char* sslCERT_getPkMod(const unsigned char* der, uint32_t length);
const char* sslCERT_getPkExp(const unsigned char* der, uint32_t length);
const char* sslCERT_getSignaturOID(const unsigned char* der, uint32_t length);
const char* sslCERT_getCertSigOID(const unsigned char* der, uint32_t length);
const char* sslCERT_getCertSigValue(const unsigned char* der, uint32_t length);
int sslCERT_getExtensionNum(const unsigned char* der, uint32_t length);
const char* sslCERT_getExtensionOID(const unsigned char* der, uint32_t length, int index);
const char* sslCERT_getExtensionValue(const unsigned char* der, uint32_t length, int index);
int sslCERT_getChainSize(const unsigned char* der, uint32_t length, const char* caFolder);
// As of a time, in seconds since 1970: a renewed authority has several certificates.
int sslCERT_getNextChainCertAt(const unsigned char* der, uint32_t length, int64_t time,
                               unsigned char** issuer, uint32_t* issuerLength, const char* caFolder);
// Asks sslCERT_getNextChainCertAt as of now. For an old signature the variant with a time fits
// better, as the authority may have been renewed since.
int sslCERT_getNextChainCert(const unsigned char* der, uint32_t length, unsigned char** issuer,
                             uint32_t* issuerLength, const char* caFolder);
// 0 means that the signature fits and 1 that it doesn't, the reverse of a bool. Only the issuer
// given is used; caFolder has no effect.
int sslCERT_checkCertSignature(const unsigned char* der, uint32_t length, const unsigned char* issuer,
                               uint32_t issuerLength, const char* caFolder);  // folder as UTF-8

// Of a signer's certificate or of an entry that PKCS7_GetSignerCert delivers.
const char* sslCERT_S_getIssuerName(const unsigned char* entry, uint32_t length);
const char* sslCERT_S_getSerial(const unsigned char* entry, uint32_t length);

int sslCERT_A_getAttributeNum(const unsigned char* der, uint32_t length);
const char* sslCERT_A_getAttributeOID(const unsigned char* der, uint32_t length, int index);
const char* sslCERT_A_getAttributeValue(const unsigned char* der, uint32_t length, int index);
int sslCERT_A_getExtensionNum(const unsigned char* der, uint32_t length);
const char* sslCERT_A_getExtensionOID(const unsigned char* der, uint32_t length, int index);
const char* sslCERT_A_getExtensionValue(const unsigned char* der, uint32_t length, int index);
const char* sslCERT_A_getIssuer(const unsigned char* der, uint32_t length);
int64_t sslCERT_A_getNotAfter(const unsigned char* der, uint32_t length);
int64_t sslCERT_A_getNotBefore(const unsigned char* der, uint32_t length);
const char* sslCERT_A_getSerial(const unsigned char* der, uint32_t length);
const char* sslCERT_A_getSignatureOID(const unsigned char* der, uint32_t length);
const char* sslCERT_A_getSubject(const unsigned char* der, uint32_t length);
const char* sslCERT_A_getSubjectSerial(const unsigned char* der, uint32_t length);

// --- Revocation --------------------------------------------------------------------------------------

int CRL_SetTimeOutSSL(int milliseconds);
int sslCRL_getCRL(const unsigned char* der, uint32_t length, unsigned char** crl, uint32_t* crlLength,
                  const char* caFolder);  // two calls, or a length of 0 for cordelapi_room::crl
// Works on a list already at hand, such as one from sslCRL_getCRL. Only the result 1 comes with a
// revocationTime, which may be null.
int sslCRL_FindCertInCrl(const unsigned char* der, uint32_t length, const unsigned char* crl,
                         uint32_t crlLength, int64_t* revocationTime, const char* caFolder);
// The issuer is needed because an OCSP request names a certificate by hashes of its issuer's name
// and key together with the serial number.
int sslCRL_CheckOCSP(const char* url, const unsigned char* der, uint32_t length, const unsigned char* issuer,
                     uint32_t issuerLength, unsigned char** response, uint32_t* responseLength,
                     int64_t* revocationTime, unsigned char** responderCertificate,
                     uint32_t* responderCertificateLength);

// --- CMS structures ----------------------------------------------------------------------------------

int sslCMS_Verify(const unsigned char* message, uint32_t length, const unsigned char* data,
                  uint32_t dataLength);
uint32_t sslPKCS7_GetVersion(const unsigned char* message, uint32_t length);
bool sslPKCS7_IsTimestamp(const unsigned char* message, uint32_t length);
int sslPKCS7_GetCertNum(const unsigned char* message, uint32_t length);
int sslPKCS7_GetCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                     uint32_t* itemLength);
int sslPKCS7_GetSignerCertNum(const unsigned char* message, uint32_t length);
// His certificate; -22 when the message doesn't hold it.
int sslPKCS7_GetSignerCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                           uint32_t* itemLength);
int sslPKCS7_GetSignedAttrCertNum(const unsigned char* message, uint32_t length);
int sslPKCS7_GetSignedAttrCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                               uint32_t* itemLength);
int sslPKCS7_GetAttrCertNum(const unsigned char* message, uint32_t length);
int sslPKCS7_GetAttrCert(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                         uint32_t* itemLength);
int sslPKCS7_GetCRLNum(const unsigned char* message, uint32_t length);
int sslPKCS7_GetCRL(const unsigned char* message, uint32_t length, int index, unsigned char** item,
                    uint32_t* itemLength);
// -1 for a detached signature.
int sslPKCS7_GetData(const unsigned char* message, uint32_t length, unsigned char* data,
                     uint32_t* dataLength);  // two calls
const char* sslPKCS7_GetHashAlgo(const unsigned char* message, uint32_t length, int signer,
                                 uint32_t* textLength);
const unsigned char* sslPKCS7_GetHashValue(const unsigned char* message, uint32_t length,
                                           uint32_t* hashLength);
// Time stamps count whose authority is among those of sslInitCAStore.
int64_t sslPKCS7_GetSigningTime(const unsigned char* message, uint32_t length, bool* fromTimestamp);

// --- De-Mail -----------------------------------------------------------------------------------------

int checkDeMailWithInfosSSL(const char* path, int unused1, int unused2, const char* unused3, char* version,
                            bool* mustBeSigned, char* date, char* hashAlgorithm, unsigned char* bodyHash,
                            unsigned char* calculatedBodyHash, unsigned char* headerHash,
                            unsigned char* calculatedHeaderHash, uint32_t* hashLength, char* unused4,
                            int* certificateResult, const char* caFile, const char* caFolder);
// begin and end bound the message within the file; checkDeMailWithInfosSSL passes -1 for both.
// caFile and caFolder are ignored in either function.
int checkDeMailInBoxWithInfosSSL(const char* path, int64_t begin, int64_t end, int unused1, int unused2,
                                 const char* unused3, char* version, bool* mustBeSigned, char* date,
                                 char* hashAlgorithm, unsigned char* bodyHash,
                                 unsigned char* calculatedBodyHash, unsigned char* headerHash,
                                 unsigned char* calculatedHeaderHash, uint32_t* hashLength, char* unused4,
                                 int* certificateResult, const char* caFile, const char* caFolder);

// --- Smart cards -------------------------------------------------------------------------------------

int SC_GetCardType(int reader);
bool SC_IsSmartCardPresent(int reader);
bool SC_IsSmartCardSupported(int reader);
// False as well for a card without a profile.
bool SC_IsSmartCardHashAlgoSupported(int reader, int hashAlgorithm);
// -1 without a card, 0 for a card without a profile, otherwise the profile's cardSubType.
int SC_GetSmartCardProfileType(int reader);
// Uses the codes listed at FSmartCardInfos::paceType; 0 also stands for a missing profile.
int SC_GetSmartCardPACEType(int reader);
// Empty without a profile. The pointer holds until the next call on the same thread, even one for
// another reader.
const char* SC_GetSmartCardSerialNum(int reader);  // UTF-8
int SC_GetReaderPINPADSupport(int reader);
// False doesn't mean an untouched structure: unless reader is negative or infos null, the reader's
// part can be filled although no usable profile was found. Look at present and profileType then.
bool SC_LoadSmartCardInfos(int reader, FSmartCardInfos* infos);
// Compares this terminal's modulus with a record on the card. False can mean another key, but also
// a missing modulus, profile or record.
bool SC_CheckTCOSIFDPubkey(int reader);
// 0 only when the result is CSCUtils::accepted. The other outcomes share -1, so a caller can't
// tell them apart.
int SC_ChangePIN(int reader, const char* oldPin, const char* newPin);
void SC_SetCallerIsService(bool service);
bool SC_InitLogging(const char* path, int level);
void SC_SetLogLevel(int level);
int SC_GetLogLevel();
bool SC_SetLanguage(int language);
int SC_GetLanguage();
void SC_SetUsePINDialogCallback(bool use);
bool SC_GetUsePINDialogCallback();
// Handing over the function and switching its use on are two calls; the switch is
// SC_SetUsePINDialogCallback.
void SC_SetPINDialogCallbackFunc(PINDialogCallback callback);
PINDialogCallback SC_GetPINDialogCallbackFunc();

}  // extern "C"
