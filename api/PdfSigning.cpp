#include <utility>

#include "api/Border.h"
#include "api/PdfSigning.h"
#include "api/Settings.h"
#include "crypto/CertHandler.h"
#include "pdf/PdfHelper.h"
#include "platform/Time.h"

using api::logger;
using api::textOf;
using CordelCrypto::CSignMessage;

namespace {

std::string certificateName(int certIndex) {
    auto certificate = CordelCrypto::CCertHandler::GetEntry("MY", certIndex);
    return certificate ? certificate->GetDisplayName() : " ";
}

/// Reserves room in the document, signs what is around the room, adds a time stamp and fills the room.
int signPdf(const char* name, api::PdfSigning job) {
    platform::LogScope scope(logger, name);
    if (int result = job.complete()) return scope.result(result);
    auto& signature = job.signature;

    // In a PDF the dictionary names the time of signing, so the signature itself must not.
    CSignMessage::setCAdES_Level(1);
    const auto& tsServer = api::settings().tsServerUrl;
    CSignMessage::setTSUrl(tsServer);

    if (job.outputPath) {
        const platform::Bytes sample(10);
        int result = CSignMessage::SignBlobForLength(sample, job.options, signature.reservedSize);
        if (result) return scope.result(result);
        if (!tsServer.empty()) signature.reservedSize += CSignMessage::timestampRoom;
    }

    CPdfSign signer;
    int result = signer.SignPDFFile(textOf(job.inputPath), signature);
    if (result || !job.outputPath) return scope.result(result);

    auto prepared = signer.GetPreparedBytes();
    platform::Bytes value;
    result = CSignMessage::SignBlob({reinterpret_cast<const uint8_t*>(prepared.data()), prepared.size()},
                                    job.options, value);
    if (!result && !tsServer.empty())
        result = CSignMessage::addTimestamp(value, signature.reservedSize, job.options.hashAlgorithm);
    if (!result) result = signer.SaveSignature(job.outputPath, value);
    return scope.result(result);
}

}

int api::PdfSigning::complete() {
    if (signature.reason.size() > maxText) return reasonTooLong;
    if (signature.location.size() > maxText || (signature.contact && signature.contact->size() > maxText))
        return locationTooLong;

    signature.date = textOf(date);
    if (signature.date.empty()) {
        options.signingTime = platform::now().time;
        signature.date = CPdfHelper::Time2AdobeDateString(*options.signingTime);
    } else {
        options.signingTime = CPdfHelper::AdobeDateString2Time(signature.date);
        if (!options.signingTime) return badDate;
    }
    signature.signerName = signerName ? signerName : certificateName(options.certIndex);
    return 0;
}

api::PdfSigning api::visiblePdfSigning(const char* inputPath, const char* outputPath, int page, int anchor,
                                       int x, int y, int width, int height, int certIndex, const char* reason,
                                       const char* location, const char* signerName, const char* date,
                                       int showAdobeLayer, int background, const char* backgroundPath,
                                       const FormfieldInfo_tag* fields, int fieldCount, int lockAction,
                                       bool ignoreTransparency, const char* contact) {
    PdfSigning job{.inputPath = inputPath,
                   .outputPath = outputPath,
                   .signerName = signerName,
                   .date = date,
                   .options = signOptions(certIndex)};
    auto& signature = job.signature;
    signature.page = page;
    signature.positionCode = anchor;
    signature.x = x;
    signature.y = y;
    signature.width = width;
    signature.height = height;
    signature.reason = textOf(reason);
    signature.location = textOf(location);
    signature.adobeLayers = showAdobeLayer != 0;
    signature.background = background != 0;
    signature.backgroundPath = textOf(backgroundPath);
    if (fields && fieldCount > 0) signature.lines = {fields, static_cast<size_t>(fieldCount)};
    if (lockAction > 0) signature.lock.emplace();
    signature.ignoreTransparency = ignoreTransparency;
    if (contact) signature.contact = contact;
    return job;
}

int SignPDFDocument(const char* inputPath, const char* outputPath, int certIndex, const char* reason,
                    const char* location, const char* signerName, const char* date,
                    SignSessionHandle session) {
    return SignPDFDocument2008(inputPath, outputPath, certIndex, reason, location, signerName, date, session,
                               0, nullptr, 0, nullptr, nullptr, 0, 0);
}
API_ALIAS(SignPDFDocument);

int SignPDFDocument2008(const char* inputPath, const char* outputPath, int certIndex, const char* reason,
                        const char* location, const char* signerName, const char* date,
                        SignSessionHandle session, int hashAlgorithm, const _ASN1_CERT_BLOB* chain,
                        int chainLength, unsigned char* spare, uint32_t* spareLength, int lockAction,
                        int ignoreTransparency) {
    return SignPDFDocumentVisible2008(inputPath, outputPath, 0, 0, 0, 0, 0, 0, certIndex, 0, reason, location,
                                      signerName, date, session, 0, 0, nullptr, nullptr, 0, hashAlgorithm,
                                      chain, chainLength, spare, spareLength, lockAction,
                                      ignoreTransparency != 0, nullptr);
}
API_ALIAS(SignPDFDocument2008);

int SignPDFDocumentExp(SignPDFDocumentExpArgs* args) {
    return SignPDFDocument2008(args->inputPath, args->outputPath, args->certIndex, args->reason,
                               args->location, args->signerName, args->date, args->session,
                               args->hashAlgorithm, args->chain, args->chainLength, args->spare,
                               &args->spareLength, args->lockAction, 0);
}

int SignPDFDocumentVisible(const char* inputPath, const char* outputPath, int page, int anchor, int x, int y,
                           int width, int height, int certIndex, int appearance, const char* reason,
                           const char* location, const char* signerName, const char* date,
                           SignSessionHandle session, int ignoreTransparency) {
    return SignPDFDocumentVisible2008(inputPath, outputPath, page, anchor, x, y, width, height, certIndex,
                                      appearance, reason, location, signerName, date, session, 0, 0, nullptr,
                                      nullptr, 0, 0, nullptr, 0, nullptr, nullptr, 0, ignoreTransparency != 0,
                                      nullptr);
}
API_ALIAS(SignPDFDocumentVisible);

int SignPDFDocumentVisible2008(const char* inputPath, const char* outputPath, int page, int anchor, int x,
                               int y, int width, int height, int certIndex, int, const char* reason,
                               const char* location, const char* signerName, const char* date,
                               SignSessionHandle, int showAdobeLayer, int background,
                               const char* backgroundPath, const FormfieldInfo_tag* fields, int fieldCount,
                               int hashAlgorithm, const _ASN1_CERT_BLOB* chain, int chainLength,
                               unsigned char*, uint32_t*, int lockAction, bool ignoreTransparency,
                               const char* contact) {
    auto job =
        api::visiblePdfSigning(inputPath, outputPath, page, anchor, x, y, width, height, certIndex, reason,
                               location, signerName, date, showAdobeLayer, background, backgroundPath, fields,
                               fieldCount, lockAction, ignoreTransparency, contact);
    job.options = api::signOptions(certIndex, hashAlgorithm, chain, chainLength);
    return signPdf("SignPDF", std::move(job));
}
API_ALIAS(SignPDFDocumentVisible2008);

int SignPDFDocumentVisibleExp(SignPDFDocumentVisibleExpArgs* args) {
    return SignPDFDocumentVisible2008(
        args->inputPath, args->outputPath, args->page, args->anchor, args->x, args->y, args->width,
        args->height, args->certIndex, args->appearance, args->reason, args->location, args->signerName,
        args->date, args->session, args->showAdobeLayer, args->background, args->backgroundPath, args->fields,
        args->fieldCount, args->hashAlgorithm, args->chain, args->chainLength, args->spare,
        &args->spareLength, args->lockAction, args->ignoreTransparency, nullptr);
}

int Is_PDFSignable(const char* path) {
    if (!path) return 1;
    return signPdf("Is_PDFSignable", {.inputPath = path, .signerName = ""});
}
