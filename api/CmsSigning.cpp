#include "api/Border.h"
#include "api/Settings.h"
#include "api/SignOptions.h"
#include "crypto/CertInfo.h"
#include "platform/Files.h"

using api::logger;
using api::signOptions;
using CordelCrypto::CSignMessage;
using CordelCrypto::SignOptions;

namespace {

using SignFile = int (*)(const char* inputPath, const char* outputPath, SignOptions options);

// Hands over the settings of this library, which the crypto library then keeps. The older entry points sign
// with whatever it holds.
enum class Use { level, levelAndTimestamp };

void pushSettings(Use use) {
    CSignMessage::setCAdES_Level(api::settings().cadesLevel);
    if (use == Use::levelAndTimestamp) CSignMessage::setTSUrl(api::settings().tsServerUrl);
}

int signFile(SignFile sign, const char* name, const char* inputPath, const char* outputPath,
             const SignOptions& options) {
    platform::LogScope scope(logger, name);
    return scope.result(sign(inputPath, outputPath, options));
}

}

int SignDocumentDetached(const char* inputPath, const char* outputPath, int certIndex, SignSessionHandle) {
    return signFile(CSignMessage::SignDetached, "SignDocumentDetached", inputPath, outputPath,
                    signOptions(certIndex));
}
API_ALIAS(SignDocumentDetached);

int SignDocumentDetached2008(const char* inputPath, const char* outputPath, int certIndex, SignSessionHandle,
                             int hashAlgorithm, const _ASN1_CERT_BLOB* chain, int chainLength) {
    pushSettings(Use::levelAndTimestamp);
    return signFile(CSignMessage::SignDetached, "SignDocumentDetached2008", inputPath, outputPath,
                    signOptions(certIndex, hashAlgorithm, chain, chainLength));
}
API_ALIAS(SignDocumentDetached2008);

int SignDocumentDetachedExp(SignDocumentExpArgs* args) {
    pushSettings(Use::level);
    return signFile(CSignMessage::SignDetached, "SignDocumentDetachedExp", args->inputPath, args->outputPath,
                    signOptions(args->certIndex, args->hashAlgorithm, args->chain, args->chainLength));
}

int SignDocumentEnveloped(const char* inputPath, const char* outputPath, int certIndex, SignSessionHandle) {
    return signFile(CSignMessage::SignEnveloped, "SignDocumentEnveloped", inputPath, outputPath,
                    signOptions(certIndex));
}
API_ALIAS(SignDocumentEnveloped);

int SignDocumentEnveloped2008(const char* inputPath, const char* outputPath, int certIndex, SignSessionHandle,
                              int hashAlgorithm, const _ASN1_CERT_BLOB* chain, int chainLength) {
    pushSettings(Use::levelAndTimestamp);
    return signFile(CSignMessage::SignEnveloped, "SignDocumentEnveloped2008", inputPath, outputPath,
                    signOptions(certIndex, hashAlgorithm, chain, chainLength));
}
API_ALIAS(SignDocumentEnveloped2008);

int SignDocumentEnvelopedExp(SignDocumentExpArgs* args) {
    pushSettings(Use::level);
    return signFile(CSignMessage::SignEnveloped, "SignDocumentEnvelopedExp", args->inputPath,
                    args->outputPath,
                    signOptions(args->certIndex, args->hashAlgorithm, args->chain, args->chainLength));
}

// A detached signature over the file's digest, without a time stamp.
int SignHash(const char* inputPath, const char* signaturePath, int certIndex, int hashAlgorithm,
             SignSessionHandle) {
    platform::LogScope scope(logger, "SignHash");
    auto content = platform::readFile(api::textOf(inputPath));
    if (!content) return scope.result(CSignMessage::notReadable);
    platform::Bytes signature;
    int result = CSignMessage::SignBlob(*content, signOptions(certIndex, hashAlgorithm), signature);
    if (result == 0 && !platform::writeFile(api::textOf(signaturePath), signature))
        result = CSignMessage::notWritten;
    return scope.result(result);
}

int SignHashRaw(const unsigned char* hash, int hashLength, unsigned char* signature, int* signatureLength,
                int certIndex, int, SignSessionHandle) {
    platform::LogScope scope(logger, "SignHashRaw");
    if (hashLength < 0 || !signatureLength) return scope.result(0);
    auto value = CSignMessage::SignHashRaw(api::view(hash, static_cast<size_t>(hashLength)), certIndex);
    uint32_t length = 0;
    if (!value || !api::copyBytes(*value, signature, &length, cordelapi_room::rawSignature))
        return scope.result(0);
    *signatureLength = static_cast<int>(length);
    return scope.result(1);
}
API_ALIAS(SignHashRaw);

int GetPKCS7Size(int certIndex, uint32_t* size, int hashAlgorithm) {
    if (certIndex >= CordelCrypto::CCertInfo::GetNumCerts()) return CSignMessage::noCertificate;
    constexpr int noEstimate = -29;
    const platform::Bytes sample(128);
    size_t length = 0;
    if (!size || CSignMessage::SignBlobForLength(sample, signOptions(certIndex, hashAlgorithm), length))
        return noEstimate;
    *size = static_cast<uint32_t>(length);
    return 0;
}
API_ALIAS(GetPKCS7Size);
