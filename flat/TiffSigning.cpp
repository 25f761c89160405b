/*
 * Signs a TIFF file page by page and writes the result in one go. The signing time is settled
 * first, then the data to sign are gathered from the pages, and only after that does the signing
 * loop use the signer. An error in that loop returns before writeTo is reached.
 */
#include "flat/TiffSigning.h"

#include "flat/Border.h"
#include "pdf/PdfHelper.h"
#include "platform/Time.h"
#include "tiff/Tiff.h"

using CordelCrypto::CSignMessage;

int api::signTiff(const char* inputPath, const char* outputPath, const char* date,
                  const platform::Signer& signer, CordelCrypto::SignOptions options, bool isTimestamped) {
    const std::string time = textOf(date);
    // A time of 0 counts as a date that could not be read, and the call ends before the file is
    // opened.
    options.signingTime = time.empty() ? platform::now().time : CPdfHelper::AdobeDateString2Time(time);
    if (!options.signingTime) return badDate;

    CTiff tiff(textOf(inputPath));
    if (tiff.getLastError()) return tiff.getLastError();
    // No key is used before all pages have turned out to be sound.
    std::vector<CPieces> pages(tiff.GetPageCount());
    for (uint32_t i = 0; i < pages.size(); i++)
        if (int error = tiff.GetPage(i)->GetDataToSign(pages[i])) return error;
    for (uint32_t i = 0; i < pages.size(); i++) tiff.GetPage(i)->CheckWritable();

    for (uint32_t i = 0; i < pages.size(); i++) {
        const auto digest = pages[i].digest(CSignMessage::hashOf(options));
        if (digest.empty()) return CTiff::unreadable;
        platform::Bytes signature;
        if (int error = CSignMessage::SignDigest(digest, signer, options, signature)) return error;
        // Measured on the bare signature: one of 2000 bytes gets a room of 2000 plus
        // timestampRoom.
        const size_t room = signature.size() + CSignMessage::timestampRoom;
        if (int error =
                isTimestamped ? CSignMessage::addTimestamp(signature, room, options.hashAlgorithm) : 0)
            return error;
        tiff.addSignature(signature, i);
    }
    tiff.writeTo(textOf(outputPath));
    return 0;
}
