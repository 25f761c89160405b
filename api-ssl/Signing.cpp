// Documents signed with the key of a session.

#include "api-ssl/CertificateHandle.h"
#include "crypto-ssl/Proxy.h"
#include "crypto-ssl/SignMessageSSLM.h"
#include "crypto-ssl/TimeStampSSL.h"
#include "crypto/PKCS7.h"
#include "flat/Border.h"
#include "flat/PdfSigning.h"
#include "flat/TiffSigning.h"
#include "flat/TimeStamps.h"
#include "pdf/PdfError.h"
#include "tiff/Tiff.h"

using CordelCryptoSSL::CSignMessage;

namespace {

// Set by setTsServerUrlSSL and read by the document signings after it. There is one value for the
// whole process, not one per session.
std::string timestampUrl;

// Pairs the certificate's bytes with the session. A null handle goes on as an empty view, so it is
// left to GetSigner to judge it.
platform::Signer signer(X509Handle certificate, SignSessionHandle session) {
    return CSignMessage::GetSigner(api::der(certificate), session);
}

// CSignMessage holds the level, the time stamp server and the proxy as class-wide settings, so
// they have to be in place before its sign functions run. Setting them before each signing lets a
// URL or proxy changed between two signings count for the second. PDF signing doesn't come through
// here: it puts server and proxy into its job.
void useSettings() {
    constexpr int allAttributes = 2;
    CSignMessage::setCAdES_Level(allAttributes);
    CSignMessage::setTSUrl(timestampUrl, CordelCryptoSSL::proxy().url());
}

// Shared by the detached and the enveloped form, which differ in sign alone. The decltype is a
// function type, which becomes a pointer as a parameter, so a function passed here must have the
// signature of SignDetached.
int signFile(const char* name, decltype(CSignMessage::SignDetached) sign, const char* inputPath,
             const char* outputPath, X509Handle certificate, SignSessionHandle session, int hashAlgorithm,
             const _ASN1_CERT_BLOB* chain, int chainLength) {
    return api::guarded(name, api::noMemory, [&] {
        useSettings();
        return sign(inputPath, outputPath, signer(certificate, session),
                    api::signOptions(hashAlgorithm, chain, chainLength));
    });
}

// Shared by SignHashRawSSL and SignDataRawSSL; isDigest tells whether data is already a hash. The
// signature goes into a local buffer first, so the caller's output stays untouched when signing
// fails.
int signRaw(const char* name, platform::ByteView data, bool isDigest, int hashAlgorithm,
            SignSessionHandle session, unsigned char* output, uint32_t* outputLength) {
    return api::guarded(name, CSignMessage::notSigned, [&] {
        constexpr int noBuffer = -301;
        // Checked before the data, so a call that lacks both gets -301.
        if (!output || !outputLength) return noBuffer;
        // Asks for the pointer, not the length: a view of 0 bytes with a valid pointer goes on to
        // SignBlobSSLRaw.
        if (!data.data()) return CSignMessage::notSigned;
        platform::Bytes signature;
        if (int error = CSignMessage::SignBlobSSLRaw(data, isDigest, hashAlgorithm, session, signature))
            return error;
        return api::copyBytes(signature, output, outputLength, cordelapi_room::rawSignature)
                   ? 0
                   : CSignMessage::notSigned;
    });
}

}

int setTsServerUrlSSL(const char* url) {
    return api::guarded(__func__, -1, [&] {
        // The URL is only stored; no server is contacted here.
        timestampUrl = api::textOf(url);
        return 0;
    });
}

// Builds a job from the arguments for the look, completes it with options, time stamp server,
// proxy and signer, and signs. The number after height is accepted and ignored. On success a time
// stamp found in the new signature is also handed out in token.
int SignPDFDocumentVisibleSSL2008(const char* inputPath, const char* outputPath, int page, int anchor, int x,
                                  int y, int width, int height, int, const char* reason, const char* location,
                                  const char* signerName, const char* date, X509Handle certificate,
                                  SignSessionHandle session, int showAdobeLayer, int background,
                                  const char* backgroundPath, const FormfieldInfo_tag* fields, int fieldCount,
                                  int hashAlgorithm, const _ASN1_CERT_BLOB* chain, int chainLength,
                                  unsigned char* token, uint32_t* tokenLength, int lockAction,
                                  bool ignoreTransparency, const char* contact) {
    return api::guarded("SignPDFSSL", PdfError::unreadable, [&] {
        auto job =
            api::visiblePdfSigning(inputPath, outputPath, page, anchor, x, y, width, height, reason, location,
                                   signerName, date, showAdobeLayer, background, backgroundPath, fields,
                                   fieldCount, lockAction, ignoreTransparency, contact);
        // These four have to be in the job before sign(), which takes no arguments.
        job.options = api::signOptions(hashAlgorithm, chain, chainLength);
        job.timestampUrl = timestampUrl;
        job.timestampProxy = CordelCryptoSSL::proxy().url();
        job.signer = signer(certificate, session);
        const int result = job.sign();
        // 0 tells the caller that no token came, whether signing failed or the signature holds
        // none.
        if (tokenLength) *tokenLength = 0;
        const auto embedded = CordelCrypto::CPKCS7::GetEmbeddedTimestamp(job.message);
        // The outcome of the copy doesn't change the result, as the document is signed by then.
        if (!result && !embedded.empty())
            api::copyBytes(embedded, token, tokenLength, cordelapi_room::timestampToken);
        return result;
    });
}

// The seven zeros are page, anchor, x, y, width, height and the ignored number; layer, background
// and form fields are empty too. Both forms thus share one path and return the same codes.
int SignPDFDocumentSSL2008(const char* inputPath, const char* outputPath, const char* reason,
                           const char* location, const char* signerName, const char* date,
                           X509Handle certificate, SignSessionHandle session, int hashAlgorithm,
                           const _ASN1_CERT_BLOB* chain, int chainLength, unsigned char* token,
                           uint32_t* tokenLength, int lockAction, const char* contact) {
    return SignPDFDocumentVisibleSSL2008(inputPath, outputPath, 0, 0, 0, 0, 0, 0, 0, reason, location,
                                         signerName, date, certificate, session, 0, 0, nullptr, nullptr, 0,
                                         hashAlgorithm, chain, chainLength, token, tokenLength, lockAction,
                                         false, contact);
}

int SignTIFFDocumentSSL(const char* inputPath, const char* outputPath, const char* date,
                        X509Handle certificate, SignSessionHandle session, int hashAlgorithm,
                        const _ASN1_CERT_BLOB* chain, int chainLength) {
    return api::guarded("SignTIFFDocumentSSL", CTiff::unreadable, [&] {
        useSettings();
        // The last argument tells whether a server is set, as the URL itself went to CSignMessage
        // in useSettings.
        return api::signTiff(inputPath, outputPath, date, signer(certificate, session),
                             api::signOptions(hashAlgorithm, chain, chainLength), !timestampUrl.empty());
    });
}

int SignDocumentDetachedSSL2008(const char* inputPath, const char* outputPath, X509Handle certificate,
                                SignSessionHandle session, int hashAlgorithm, const _ASN1_CERT_BLOB* chain,
                                int chainLength) {
    return signFile("SignDocumentDetachedSSL2008", CSignMessage::SignDetached, inputPath, outputPath,
                    certificate, session, hashAlgorithm, chain, chainLength);
}

int SignDocumentEnvelopedSSL2008(const char* inputPath, const char* outputPath, X509Handle certificate,
                                 SignSessionHandle session, int hashAlgorithm, const _ASN1_CERT_BLOB* chain,
                                 int chainLength) {
    return signFile("SignDocumentEnvelopedSSL2008", CSignMessage::SignEnveloped, inputPath, outputPath,
                    certificate, session, hashAlgorithm, chain, chainLength);
}

// Signs with the session alone; the certificate and the last number are ignored. The bytes are
// taken as a finished hash, so hashAlgorithm has to name the one that made them.
int SignHashRawSSL(const unsigned char* hash, uint32_t hashLength, unsigned char* output,
                   uint32_t* outputLength, X509Handle, SignSessionHandle session, int hashAlgorithm, int) {
    return signRaw("SignHashRawSSL", api::view(hash, hashLength), true, hashAlgorithm, session, output,
                   outputLength);
}

// Passes false for isDigest, as data is the content and not its hash.
int SignDataRawSSL(const unsigned char* data, uint32_t dataLength, unsigned char* output,
                   uint32_t* outputLength, X509Handle, SignSessionHandle session, int hashAlgorithm, int) {
    return signRaw("SignDataRawSSL", api::view(data, dataLength), false, hashAlgorithm, session, output,
                   outputLength);
}

int RSADecryptBlobSSL(const unsigned char* data, uint32_t dataLength, unsigned char* output,
                      uint32_t* outputLength, X509Handle, SignSessionHandle session) {
    return api::guarded("RSADecryptBlobSSL", CSignMessage::notSigned, [&] {
        platform::Bytes plain;
        if (int error = CSignMessage::RSADecryptBlobSSL(api::view(data, dataLength), session, plain))
            return error;
        // Neither an RSA signature nor RSA plain text is longer than the key's modulus, so the
        // room for raw signatures serves here too.
        return api::copyBytes(plain, output, outputLength, cordelapi_room::rawSignature)
                   ? 0
                   : CSignMessage::notSigned;
    });
}

int GetTimestampRFC3161SSL(const unsigned char* data, uint32_t dataLength, const char* url, int hashAlgorithm,
                           unsigned char* token, uint32_t* tokenLength, unsigned char* response,
                           uint32_t* responseLength) {
    return api::guarded("GetTimestampRFC3161SSL", CordelCryptoSSL::CTimeStampSSL::notSent, [&] {
        // The server is the one in url, not that of setTsServerUrlSSL; the proxy is the common
        // one.
        return api::timestampData(data, dataLength, url, hashAlgorithm, token, tokenLength, response,
                                  responseLength, CordelCryptoSSL::proxy().url());
    });
}
