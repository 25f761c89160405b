#pragma once

#include "api/SignOptions.h"
#include "pdf/PdfSign.h"

namespace api {

/// Everything that may be asked for when a PDF is signed.
struct PdfSigning {
    const char* inputPath = nullptr;
    const char* outputPath = nullptr;  // null: only look whether the document can be signed
    const char* signerName = nullptr;  // null: the certificate's
    const char* date = nullptr;        // null or empty: now
    CordelCrypto::SignOptions options = {};
    CPdfSignature signature = {};

    static constexpr int reasonTooLong = -1051;
    static constexpr int locationTooLong = -1052;
    static constexpr size_t maxText = 1023;
    /// Fills in date and name. 0, badDate or one of these codes.
    int complete();
};

PdfSigning visiblePdfSigning(const char* inputPath, const char* outputPath, int page, int anchor, int x,
                             int y, int width, int height, int certIndex, const char* reason,
                             const char* location, const char* signerName, const char* date,
                             int showAdobeLayer, int background, const char* backgroundPath,
                             const FormfieldInfo_tag* fields, int fieldCount, int lockAction,
                             bool ignoreTransparency, const char* contact);

}
