#include "api/Settings.h"
#include "crypto/CertHandler.h"
#include "crypto/CertInfo.h"
#include "flat/Border.h"
#include "platform/Files.h"

using api::signOptions;
using CordelCrypto::CCertHandler;
using CordelCrypto::CSignMessage;
using CordelCrypto::SignOptions;

namespace {

// Hands over the settings of this library, which the crypto library then keeps. The older entry points sign
// with whatever it holds.
enum class Settings { kept, level, levelAndTimestamp };

int signFile(const char* name, decltype(CSignMessage::SignDetached) sign, Settings settings,
             const char* inputPath, const char* outputPath, int certIndex, const SignOptions& options) {
    return api::guarded(name, api::noMemory, [&] {
        if (settings != Settings::kept) CSignMessage::setCAdES_Level(api::settings().cadesLevel);
        if (settings == Settings::levelAndTimestamp) CSignMessage::setTSUrl(api::settings().tsServerUrl);
        return sign(inputPath, outputPath, CCertHandler::GetSigner(certIndex), options);
    });
}

}

int SignDocumentDetached(const char* inputPath, const char* outputPath, int certIndex, SignSessionHandle) {
    return signFile("SignDocumentDetached", CSignMessage::SignDetached, Settings::kept, inputPath, outputPath,
                    certIndex, signOptions());
}
API_ALIAS(SignDocumentDetached);

int SignDocumentDetached2008(const char* inputPath, const char* outputPath, int certIndex, SignSessionHandle,
                             int hashAlgorithm, const _ASN1_CERT_BLOB* chain, int chainLength) {
    return signFile("SignDocumentDetached2008", CSignMessage::SignDetached, Settings::levelAndTimestamp,
                    inputPath, outputPath, certIndex, signOptions(hashAlgorithm, chain, chainLength));
}
API_ALIAS(SignDocumentDetached2008);

int SignDocumentDetachedExp(SignDocumentExpArgs* args) {
    if (!args) return CSignMessage::badPath;
    return signFile("SignDocumentDetachedExp", CSignMessage::SignDetached, Settings::level, args->inputPath,
                    args->outputPath, args->certIndex,
                    signOptions(args->hashAlgorithm, args->chain, args->chainLength));
}

int SignDocumentEnveloped(const char* inputPath, const char* outputPath, int certIndex, SignSessionHandle) {
    return signFile("SignDocumentEnveloped", CSignMessage::SignEnveloped, Settings::kept, inputPath,
                    outputPath, certIndex, signOptions());
}
API_ALIAS(SignDocumentEnveloped);

int SignDocumentEnveloped2008(const char* inputPath, const char* outputPath, int certIndex, SignSessionHandle,
                              int hashAlgorithm, const _ASN1_CERT_BLOB* chain, int chainLength) {
    return signFile("SignDocumentEnveloped2008", CSignMessage::SignEnveloped, Settings::levelAndTimestamp,
                    inputPath, outputPath, certIndex, signOptions(hashAlgorithm, chain, chainLength));
}
API_ALIAS(SignDocumentEnveloped2008);

int SignDocumentEnvelopedExp(SignDocumentExpArgs* args) {
    if (!args) return CSignMessage::badPath;
    return signFile("SignDocumentEnvelopedExp", CSignMessage::SignEnveloped, Settings::level, args->inputPath,
                    args->outputPath, args->certIndex,
                    signOptions(args->hashAlgorithm, args->chain, args->chainLength));
}

// Without a time stamp.
int SignHash(const char* inputPath, const char* signaturePath, int certIndex, int hashAlgorithm,
             SignSessionHandle) {
    return api::guarded("SignHash", api::noMemory, [&] {
        const auto content = platform::readFile(api::textOf(inputPath));
        if (!content) return CSignMessage::notReadable;
        platform::Bytes signature;
        if (int result = CSignMessage::SignBlob(*content, CCertHandler::GetSigner(certIndex),
                                                signOptions(hashAlgorithm), signature))
            return result;
        if (!signaturePath) return 0;
        return platform::writeFile(signaturePath, signature) ? 0 : CSignMessage::notWritten;
    });
}

int SignHashRaw(const unsigned char* hash, int hashLength, unsigned char* signature, int* signatureLength,
                int certIndex, int, SignSessionHandle) {
    return api::guarded("SignHashRaw", 0, [&] {
        if (hashLength < 0 || !signatureLength) return 0;
        const auto value = CSignMessage::SignHashRaw(api::view(hash, static_cast<size_t>(hashLength)),
                                                     CCertHandler::GetSigner(certIndex));
        uint32_t length = 0;
        if (!value || !api::copyBytes(*value, signature, &length, cordelapi_room::rawSignature)) return 0;
        *signatureLength = static_cast<int>(length);
        return 1;
    });
}
API_ALIAS(SignHashRaw);

int GetPKCS7Size(int certIndex, uint32_t* size, int hashAlgorithm) {
    constexpr int noEstimate = -29;
    return api::guarded("GetPKCS7Size", noEstimate, [&]() -> int {
        if (certIndex >= CordelCrypto::CCertInfo::GetNumCerts()) return CSignMessage::noCertificate;
        const platform::Bytes sample(128);
        size_t length = 0;
        if (!size || CSignMessage::SignBlobForLength(sample, CCertHandler::GetSigner(certIndex, false),
                                                     signOptions(hashAlgorithm), length))
            return noEstimate;
        *size = static_cast<uint32_t>(length);
        return 0;
    });
}
API_ALIAS(GetPKCS7Size);
