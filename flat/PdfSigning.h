#pragma once

#include "crypto/SignMessage.h"
#include "pdf/PdfSign.h"

namespace api {

/// A signature in a PDF, with everything that may be asked for.
struct PdfSigning {
    const char* inputPath = nullptr;
    const char* outputPath = nullptr;  // null: only look whether the document can be signed
    const char* signerName = nullptr;  // null: the certificate's
    const char* date = nullptr;        // null or empty: now
    std::string timestampUrl = {};     // empty: no time stamp
    std::string timestampProxy = {};
    platform::Signer signer = {};
    CordelCrypto::SignOptions options = {};
    CPdfSignature signature = {};
    platform::Bytes message = {};  // the finished signature, when it was made

    static constexpr int reasonTooLong = -1051;
    static constexpr int locationTooLong = -1052;
    static constexpr size_t maxText = 1023;
    /// Fills in date and name. 0 or badDate.
    int complete();
    /// Reserves room in the document, signs what is around the room, adds the time stamp and fills the room.
    int sign();
};

/// A job with an appearance on a page; a box without extent makes an invisible signature.
PdfSigning visiblePdfSigning(const char* inputPath, const char* outputPath, int page, int anchor, int x,
                             int y, int width, int height, const char* reason, const char* location,
                             const char* signerName, const char* date, int showAdobeLayer, int background,
                             const char* backgroundPath, const FormfieldInfo_tag* fields, int fieldCount,
                             int lockAction, bool ignoreTransparency, const char* contact);

}
