// Operations on PDF documents beside signing.

#include "api/Settings.h"
#include "pdf/Flate.h"
#include "pdf/PdfConverter.h"
#include "pdf/PdfDss.h"

#include <algorithm>
#include <exception>
#include <span>

using api::textOf;

int Image2Pdf(const char* inputPath, const char* outputPath) {
    try {
        return convert_image_to_pdf(textOf(inputPath), textOf(outputPath));
    } catch (const std::exception& e) {
        api::logger.error("Image2Pdf: ", e.what());
        return -1;
    }
}
API_ALIAS(Image2Pdf);

int PDFAppendDSS(const char* inputPath, const char* outputPath, const pdf_dss_struct* entries, int count,
                 bool overwrite) {
    constexpr int noEntries = -1402;
    constexpr int failed = -1405;
    if (!entries) return noEntries;
    try {
        const std::span given(entries, static_cast<size_t>(std::max(count, 0)));
        return c_pdf_dss::append_dss(textOf(inputPath), textOf(outputPath), given, overwrite);
    } catch (const std::exception& e) {
        api::logger.error("PDFAppendDSS: ", e.what());
        return failed;
    }
}

/// Inflates, whatever its name says. A length of 0 means that the data are damaged or don't fit.
void M_Deflate(const unsigned char* data, uint32_t length, unsigned char* output, uint32_t* outputLength) {
    if (!outputLength) return;
    const auto inflated = flate::decode(platform::textOf(api::view(data, length)));
    if (!inflated || !api::copyBytes(platform::bytesOf(*inflated), output, outputLength, *outputLength))
        *outputLength = 0;
}

int DeleteSignature(const char*, const char*, int) {
    return 0;
}
API_ALIAS(DeleteSignature);
