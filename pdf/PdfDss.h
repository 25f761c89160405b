#pragma once

#include <span>
#include <string>

#include "pdf/DssEntry.h"

// The Document Security Store: certificates, OCSP responses and revocation lists that a signed document
// carries, so that its signatures can be checked when their authorities are gone.
class c_pdf_dss {
public:
    // Adds the material of the entries to the document's store, or to a new one. Input and output may be the
    // same file. 0 or a code of PdfError.h.
    static int append_dss(const std::string& inputPath, const std::string& outputPath,
                          std::span<const pdf_dss_struct> entries, bool overwrite);
};
