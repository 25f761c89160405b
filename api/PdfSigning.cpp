/*
 * Signs PDF documents in one call. The entry points differ only in how much the caller may choose:
 * the simpler ones fill the rest with zeros and nulls and hand over until
 * SignPDFDocumentVisible2008 is reached. That one describes the job, and signPdf adds the signer
 * and the time stamp server from the settings and runs it. The test for signability takes the same
 * last step, but with a job that has no output.
 */
#include "flat/PdfSigning.h"

#include "api/Settings.h"
#include "crypto/CertHandler.h"
#include "flat/Border.h"
#include "pdf/PdfError.h"

namespace {

// Takes a function instead of a finished job so that building the job also runs inside guarded,
// and a failure there is handled like one while signing.
template <class MakeJob>
int signPdf(int certIndex, MakeJob makeJob) {
    return api::guarded("SignPDF", PdfError::unreadable, [&] {
        api::PdfSigning job = makeJob();
        // Set after makeJob, so these two replace whatever the job brought along. The address is
        // read anew for each job, and a changed setting counts from the next one.
        job.timestampUrl = api::settings().tsServerUrl;
        job.signer = CordelCrypto::CCertHandler::GetSigner(certIndex);
        return job.sign();
    });
}

}

// The shortest form: default hash algorithm 0, no additional chain and no lock.
int SignPDFDocument(const char* inputPath, const char* outputPath, int certIndex, const char* reason,
                    const char* location, const char* signerName, const char* date,
                    SignSessionHandle session) {
    return SignPDFDocument2008(inputPath, outputPath, certIndex, reason, location, signerName, date, session,
                               0, nullptr, 0, nullptr, nullptr, 0, 0);
}
API_ALIAS(SignPDFDocument);

// Page, anchor, position and size are passed as six zeros, which stands for a signature without a
// visible field. The two spare arguments are handed on, but the function that receives them does
// not use them.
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

// A missing record is answered like a missing path. The record has no say about transparency, so 0
// is passed; spareLength goes by address but is not written.
int SignPDFDocumentExp(SignPDFDocumentExpArgs* args) {
    if (!args) return CordelCrypto::CSignMessage::badPath;
    return SignPDFDocument2008(args->inputPath, args->outputPath, args->certIndex, args->reason,
                               args->location, args->signerName, args->date, args->session,
                               args->hashAlgorithm, args->chain, args->chainLength, args->spare,
                               &args->spareLength, args->lockAction, 0);
}

// Adds place and size to the short form, while hash algorithm, chain, lock and background keep
// their defaults. Any ignoreTransparency other than 0 counts as true.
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

// The other signing calls end here. The parameters without names, which are appearance, session
// and the two spare ones, are accepted for the callers' sake and have no effect.
int SignPDFDocumentVisible2008(const char* inputPath, const char* outputPath, int page, int anchor, int x,
                               int y, int width, int height, int certIndex, int, const char* reason,
                               const char* location, const char* signerName, const char* date,
                               SignSessionHandle, int showAdobeLayer, int background,
                               const char* backgroundPath, const FormfieldInfo_tag* fields, int fieldCount,
                               int hashAlgorithm, const _ASN1_CERT_BLOB* chain, int chainLength,
                               unsigned char*, uint32_t*, int lockAction, bool ignoreTransparency,
                               const char* contact) {
    // The lambda holds references to the arguments, which is enough because signPdf runs it before
    // returning.
    return signPdf(certIndex, [&] {
        auto job =
            api::visiblePdfSigning(inputPath, outputPath, page, anchor, x, y, width, height, reason, location,
                                   signerName, date, showAdobeLayer, background, backgroundPath, fields,
                                   fieldCount, lockAction, ignoreTransparency, contact);
        // Algorithm and chain belong to the options of the message, not to the look of the field,
        // so visiblePdfSigning does not take them.
        job.options = api::signOptions(hashAlgorithm, chain, chainLength);
        return job;
    });
}
API_ALIAS(SignPDFDocumentVisible2008);

// Here the record does carry ignoreTransparency. It has no contact, so null is passed for it.
int SignPDFDocumentVisibleExp(SignPDFDocumentVisibleExpArgs* args) {
    if (!args) return CordelCrypto::CSignMessage::badPath;
    return SignPDFDocumentVisible2008(
        args->inputPath, args->outputPath, args->page, args->anchor, args->x, args->y, args->width,
        args->height, args->certIndex, args->appearance, args->reason, args->location, args->signerName,
        args->date, args->session, args->showAdobeLayer, args->background, args->backgroundPath, args->fields,
        args->fieldCount, args->hashAlgorithm, args->chain, args->chainLength, args->spare,
        &args->spareLength, args->lockAction, args->ignoreTransparency, nullptr);
}

int Is_PDFSignable(const char* path) {
    if (!path) return 1;
    // With outputPath left null the job only looks whether signing is possible. The name is empty
    // and not null, because null would ask for the certificate's name, and index -1 names no
    // certificate.
    return signPdf(-1, [&] { return api::PdfSigning{.inputPath = path, .signerName = ""}; });
}
