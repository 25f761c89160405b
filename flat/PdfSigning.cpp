/*
 * Signs a PDF in two passes over the file. Texts, date and signer name are settled first, then a
 * trial signature tells how much room to reserve. The PDF is prepared with that room, its bytes
 * are signed, a timestamp is added if there is a URL, and the value is saved into its place.
 * Without an output path the work ends after the preparation, and a result other than 0 ends it at
 * any step.
 */
#include "flat/PdfSigning.h"

#include <algorithm>

#include "crypto/CertRecord.h"
#include "flat/Border.h"
#include "pdf/PdfHelper.h"
#include "platform/Time.h"

using CordelCrypto::CSignMessage;

namespace api {

namespace {

std::string certificateName(platform::ByteView der) {
    const auto certificate = CordelCrypto::CCertRecord::of(der);
    return certificate ? certificate->GetDisplayName() : " ";
}

}

int PdfSigning::sign() {
    if (signature.reason.size() > maxText) return reasonTooLong;
    if (signature.location.size() > maxText || (signature.contact && signature.contact->size() > maxText))
        return locationTooLong;
    if (int result = complete()) return result;

    // In a PDF the dictionary names the time of signing, so the signature itself must not.
    CSignMessage::setCAdES_Level(1);
    // Set for each signing, even with an empty URL, so that the URL of an earlier one doesn't stay
    // in force.
    CSignMessage::setTSUrl(timestampUrl, timestampProxy);

    if (outputPath) {
        // The room must be fixed before the document's bytes can be signed, so ten zero bytes are
        // signed with the same signer and options to measure it.
        const platform::Bytes sample(10);
        if (int result = CSignMessage::SignBlobForLength(sample, signer, options, signature.reservedSize))
            return result;
        // The timestamp is added only after the signing, so its room comes on top.
        if (!timestampUrl.empty()) signature.reservedSize += CSignMessage::timestampRoom;
    }

    CPdfSign pdf;
    int result = pdf.SignPDFFile(textOf(inputPath), signature);
    if (result || !outputPath) return result;

    result = CSignMessage::SignBlob(platform::bytesOf(pdf.GetPreparedBytes()), signer, options, message);
    if (!result && !timestampUrl.empty())
        result = CSignMessage::addTimestamp(message, signature.reservedSize, options.hashAlgorithm);
    if (result) return result;
    // Viewers take nothing but zeros for unused room. With anything else behind the value they say that the
    // signature doesn't cover the whole document.
    platform::Bytes filled = message;
    // With 8000 bytes reserved, a value of 6000 gets 2000 zeros. A longer value is passed on
    // uncut.
    filled.resize(std::max(filled.size(), signature.reservedSize));
    return pdf.SaveSignature(outputPath, filled);
}

int PdfSigning::complete() {
    signature.date = textOf(date);
    if (signature.date.empty()) {
        options.signingTime = platform::now().time;
        signature.date = CPdfHelper::Time2AdobeDateString(*options.signingTime);
    } else {
        // A given date is read back into a time, so that the options and the dictionary name the
        // same moment.
        options.signingTime = CPdfHelper::AdobeDateString2Time(signature.date);
        if (!options.signingTime) return badDate;
    }
    // Only a null name is replaced by the one from the certificate; an empty one is kept.
    signature.signerName = signerName ? signerName : certificateName(signer.certificate);
    return 0;
}

PdfSigning visiblePdfSigning(const char* inputPath, const char* outputPath, int page, int anchor, int x,
                             int y, int width, int height, const char* reason, const char* location,
                             const char* signerName, const char* date, int showAdobeLayer, int background,
                             const char* backgroundPath, const FormfieldInfo_tag* fields, int fieldCount,
                             int lockAction, bool ignoreTransparency, const char* contact) {
    // The job keeps these pointers, so the caller's texts must live until sign() is done.
    PdfSigning job{.inputPath = inputPath, .outputPath = outputPath, .signerName = signerName, .date = date};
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

}
